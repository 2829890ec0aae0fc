import { expect, test } from 'vitest'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { queueShotVideos } from './queue-shot-videos'

test('a batch fetches a clip whose order was taken, in the mode that it was ordered in, and orders the others', () => {
  const failed = { status: 'failed', generationMode: 'local_byok', generationRunId: 'run', generationTaskId: 'task' }
  const clips = [
    { ...failed, generationProvider: 'cloud', generationErrorCode: 'GENERATION_TASK_TIMEOUT' },
    { ...failed, generationProvider: 'kie', generationProviderStatus: 'fail' },
  ]
  const windows = clips.map((data, index) => createSampleWindow({ id: `clip-${index}`, type: 'video-generation', data }))
  const queued = queueShotVideos(createSampleDocument(windows), ['clip-0', 'clip-1'], undefined).windows.map(({ data }) => data)
  expect(queued).toMatchObject([
    { status: 'queued', generationMode: 'cloud', generationRunId: 'run', generationTaskId: 'task', generationProviderStatus: 'recovering' },
    { status: 'queued', generationMode: 'local_byok' },
  ])
  expect(queued[1]).not.toHaveProperty('generationTaskId')
})
