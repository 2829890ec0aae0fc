import { expect, test } from 'vitest'
import { readMediaRun, type VideoRun, withVideoResult } from '#schema/canvas/generation-run/index'
import { canceledVideoGenerationPatch } from '#schema/canvas/generation-state/index'
import { asNode, type VideoGenerationData } from '#schema/canvas/node-data'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import { planVideoOrder } from '#schema/canvas/video-order/planned-order'
import { createVideoUpscalePatch } from './video-upscale-order'

const clip = (id: string, data: VideoGenerationData) =>
  createSampleWindow({ id, type: 'video-generation', data: { status: 'complete', generationMode: 'local_byok', prompt: 'Rain', ...data } })

test('enhancing a clip in its node, or stopping that, makes neither it nor the clip that continues it due again', () => {
  const windows = [clip('first', { videoBlobHash: 'original' }), clip('next', { continuityPredecessorWindowId: 'first' })]
  const canvas = { document: createSampleDocument(windows), world: null }
  const [first, next] = windows.map((window) => {
    const node = asNode(window, 'video-generation')!
    return { ...node, data: { ...node.data, generatedOrder: planVideoOrder(node, canvas)! } }
  })
  const video = { width: 1280, height: 720, durationSeconds: 5, frameRate: 24, frameRateSource: 'stream' } as const
  const order = { video, credits: 5, runId: 'run', queuedAt: '2026-01-01T10:00:00.000Z' }
  const queued = { ...first!, data: { ...first!.data, ...createVideoUpscalePatch(first!, order) } }
  const { generationSource = {} } = queued.data
  const ends = [
    withVideoResult(readMediaRun(queued) as VideoRun, { blobHash: 'enhanced', videoUrl: '', generationSource }),
    { ...queued.data, ...canceledVideoGenerationPatch(queued.data, 'run') },
  ]
  expect(ends.map(({ videoBlobHash }) => videoBlobHash)).toEqual(['enhanced', 'original'])
  for (const data of ends) {
    const now = { document: createSampleDocument([{ ...first!, data }, next!]), world: null }
    expect(now.document.windows.map((window) => isOutdatedVideo(window, now))).toEqual([false, false])
  }
})
