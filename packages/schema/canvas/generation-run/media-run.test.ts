import { expect, test } from 'vitest'
import { sampleVideoModel } from '../../generation/sample-cloud-models'
import { createSampleDocument, createSampleWindow } from '../sample-canvas'
import { findMissingPredecessor, readMediaRun, type VideoRun } from './media-run'
import { planVideoRun } from './video-plan'

test.each([
  { status: 'idle', names: 'Shot 1' },
  { status: 'queued', names: undefined },
  { status: 'generating', names: undefined },
  // Its successor begins, and fails with it.
  { status: 'failed', names: undefined },
  { status: 'complete', names: undefined },
])('a queued shot whose earlier one is $status waits for $names', ({ status, names }) => {
  const earlier = createSampleWindow({ id: 'first', type: 'video-generation', title: 'Shot 1', data: { status } })
  const shot = { status: 'queued', continuityPredecessorWindowId: 'first' } as const
  expect(findMissingPredecessor(shot, createSampleDocument([earlier]))?.title).toBe(names)
})

test('a clip is ordered in the cloud with the length that its model can make, for which it was priced', () => {
  const data = { prompt: 'Rain', generationMode: 'cloud', generationCloudModelId: 'model', generationDurationSeconds: 20 }
  const run = readMediaRun(createSampleWindow({ id: 'clip', type: 'video-generation', data })) as VideoRun
  const surroundings = {
    document: createSampleDocument([]),
    mode: 'cloud',
    locale: 'en',
    activeWorldId: null,
    defaultCloudModelId: null,
  } as const
  expect(planVideoRun(run, { ...surroundings, cloudModels: [sampleVideoModel('model')] }).durationSeconds).toBe(15)
})
