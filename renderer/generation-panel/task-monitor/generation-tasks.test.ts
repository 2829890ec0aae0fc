import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { JsonRecord } from '#schema/record-reading'
import { collectGenerationTasks, countGenerationTasks } from './generation-tasks'
import { getGenerationErrorNextStepKey } from './task-wording'

const tasksOf = (type: string, data: JsonRecord) => collectGenerationTasks([createSampleWindow({ id: 'node', type, data })])
const RESUMABLE = { status: 'failed', generationMode: 'cloud', generationTaskId: 'task', generationRetryable: true }

test.each([
  ['an idle picture', 'image-generation', { status: 'idle' }, []],
  ['an asset that never generated', 'world-asset', {}, []],
  [
    'a cancelled video',
    'video-generation',
    { status: 'complete', generationRunId: 'canceled-1', generationCanceledAt: 'noon', completedAt: 'dawn' },
    [{ status: 'canceled', time: 'noon' }],
  ],
  [
    'an assistant’s picture',
    'image-generation',
    { status: 'queued', generationOwner: 'desktop_ui', generationSource: { mcpTaskId: 'a' } },
    [{ canStop: false }],
  ],
  [
    'a video whose cost of stopping is unknown',
    'video-generation',
    { status: 'generating', generationStage: 'uploading_references' },
    [{ canStop: false }],
  ],
  ['a failure without a prompt', 'video-generation', { status: 'failed', prompt: ' ' }, [{ canRetry: false }]],
  ['a task that the cloud has kept', 'video-generation', RESUMABLE, [{ canRetry: true, recoveryPhase: 'available' }]],
  [
    'a script being written',
    'script',
    { status: 'processing', generationStartedAt: 'noon' },
    [{ status: 'running', time: 'noon', canStop: true }],
  ],
])('the task of %s', (_, type, data, expected) => expect(tasksOf(type, data)).toMatchObject(expected))

test('what can be fetched does not count as failed', () => {
  const tasks = [RESUMABLE, { status: 'failed' }, { status: 'queued' }].flatMap((data) => tasksOf('image-generation', data))
  expect(countGenerationTasks(tasks)).toEqual({ active: 1, failed: 1, total: 3 })
})

test('a video that was left in the queue counts as running only once it is queued anew', () => {
  const tasks = tasksOf('video-generation', { status: 'queued', queuedAt: '2026-01-02T00:00:00.000Z' })
  const countActive = (leftAt: string) => countGenerationTasks(tasks, new Map([[tasks[0]!.windowId, leftAt]])).active
  expect([countActive('2026-01-02T00:00:00.000Z'), countActive('2026-01-01T00:00:00.000Z')]).toEqual([0, 1])
})

test.each([
  ['GENERATION_IMAGE_CONTENT_SAFETY_REJECTED', 'reviewContent'],
  ['auth_session_cache_unavailable', 'resolveAccount'],
  ['KIE_REFERENCE_UNAVAILABLE', 'retryLater'],
  ['PROVIDER_SUBMISSION_UNKNOWN', 'checkProvider'],
  [undefined, 'retryOrReport'],
])('after %s the advice is %s', (code, step) =>
  expect(getGenerationErrorNextStepKey(code)).toBe(`canvas.generationTasks.nextSteps.${step}`),
)
