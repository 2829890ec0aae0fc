/*
 * Runs a table of node data through withoutExecutableGeneration and compares each result with its
 * settled form, then checks what isGenerating counts as under way. The data sits inside `windows`,
 * as in a canvas document, so the descent through arrays and records is tested along with the
 * fields.
 */
import { expect, test } from 'vitest'
import { ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import { isGenerating, withoutExecutableGeneration } from './executable-generation'

/**
 * Beside a status that is queued, generating or failed these ids are dropped; beside 'complete'
 * they stay, as the last case shows.
 */
const run = { generationRunId: 'run', generationTaskId: 'task' }

/**
 * What an active status becomes depends on the media: 'complete' if the record has an image or
 * video hash, otherwise 'idle'.
 */
const cases = [
  { name: 'a waiting node', data: { status: 'queued', prompt: 'rain', ...run }, settled: { status: 'idle', prompt: 'rain' } },
  {
    name: 'a node that makes its next image',
    data: { status: 'generating', imageBlobHash: 'sha256:1', ...run },
    settled: { status: 'complete', imageBlobHash: 'sha256:1' },
  },
  { name: 'a world asset', data: { imageGeneration: { status: 'queued', ...run } }, settled: { imageGeneration: { status: 'idle' } } },
  {
    name: 'a failed run that would be taken up again',
    data: { status: 'failed', generationError: 'No network', generationRetryable: true, ...run },
    settled: { status: 'failed', generationError: 'No network' },
  },
  {
    name: 'what another device is generating',
    data: { ...ORDERED_ELSEWHERE, videoBlobHash: 'sha256:1' },
    settled: { status: 'complete', videoBlobHash: 'sha256:1' },
  },
  {
    name: 'the assets and jobs of a script',
    data: { status: 'succeeded', spreadsheetImportJob: { status: 'processing' }, script: { props: [{ generationStatus: 'queued' }] } },
    settled: { status: 'succeeded', script: { props: [{ generationStatus: 'idle' }] } },
  },
  {
    name: 'nothing of finished work',
    data: { status: 'complete', imageBlobHash: 'sha256:1', ...run, generationSource: { runId: 'run' } },
    settled: { status: 'complete', imageBlobHash: 'sha256:1', ...run, generationSource: { runId: 'run' } },
  },
]
for (const { name, data, settled } of cases) {
  test(`settles ${name}`, () => {
    expect(withoutExecutableGeneration({ windows: [{ id: 'node', data }] })).toEqual({ windows: [{ id: 'node', data: settled }] })
  })
}

test('a storyboard that an agent replaced while its assets were drawn is not under way for ever', () => {
  const script = { props: [{ generationStatus: 'generating' }] }
  // The same script counts in the data itself, but not below agentWork.replaced, where
  // isGenerating doesn't descend.
  expect([{ script }, { agentWork: { replaced: { data: { script } } } }].map(isGenerating)).toEqual([true, false])
})
