import { expect, test } from 'vitest'
import { compareGenerationStateOrder } from './generation-state-order'

const run = { generationRunId: 'run_1', queuedAt: '2026-01-01', startedAt: '2026-01-02', status: 'generating' }

/** Each time the first state is the newer one. */
const newerFirst = [
  {
    name: 'a later run, even when it only waits',
    newer: { generationRunId: 'run_0', queuedAt: '2026-02-01', status: 'queued' },
    older: { ...run, status: 'complete' },
  },
  { name: 'a later run without ids', newer: { startedAt: '2026-01-02' }, older: { startedAt: '2026-01-01', status: 'complete' } },
  {
    name: 'a finished run over its late progress',
    newer: { ...run, status: 'complete' },
    older: { ...run, generationPollAttempt: 99, startedAt: '2026-03-01' },
  },
  {
    name: 'the later end',
    newer: { ...run, status: 'complete', completedAt: '2026-01-04', failedAt: '2026-01-01' },
    older: { ...run, status: 'failed', failedAt: '2026-01-03' },
  },
  { name: 'a restarted run', newer: { ...run, startedAt: '2026-01-03' }, older: { ...run, generationPollAttempt: 5 } },
  { name: 'a run queued for recovery', newer: { ...run, status: 'queued', generationProviderStatus: 'recovering' }, older: run },
  { name: 'a started run over a queued one', newer: run, older: { ...run, status: 'queued' } },
  {
    name: 'more polls',
    newer: { ...run, generationPollAttempt: 10 },
    older: { ...run, generationPollAttempt: 9, generationStage: 'storing' },
  },
  {
    name: 'a later stage',
    newer: { ...run, generationStage: 'storing' },
    older: { ...run, generationStage: 'polling', generationTaskId: 't' },
  },
  { name: 'a known stage', newer: { ...run, generationStage: 'uploading_references' }, older: { ...run, generationStage: 'daydreaming' } },
  { name: 'a known task', newer: { ...run, generationTaskId: 't' }, older: run },
]
test.each(newerFirst)('newer: $name', ({ newer, older }) => {
  expect([compareGenerationStateOrder(newer, older), compareGenerationStateOrder(older, newer)]).toEqual([1, -1])
})

test('states that nothing tells apart are equal', () => {
  expect(compareGenerationStateOrder(run, { ...run, prompt: 'x' })).toBe(0)
  expect(compareGenerationStateOrder({}, { status: 'complete' })).toBe(0)
})
