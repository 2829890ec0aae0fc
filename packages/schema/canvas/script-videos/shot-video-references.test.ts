import { expect, test } from 'vitest'
import type { VideoGenerationData } from '../node-data'
import { createSampleDocument, createSampleWindow } from '../sample-canvas'
import { sampleWorld } from '../world-assets/sample-world'
import { createSampleScript, createSampleShot } from '../../scripts/sample-scripts'
import type { ShotVideoBatch } from './shot-video-batch'
import { resolveShotVideoReferences } from './shot-video-references'

const shot = createSampleShot({ index: 1 })
const script = createSampleScript([shot])
const scriptWindow = createSampleWindow({ id: 'script', type: 'script', data: { script } })
const styled = (styleProfileId?: string, data: VideoGenerationData = {}): VideoGenerationData => ({
  sourceScriptWindowId: 'script',
  referencePolicy: { characterRefs: [], propRefs: [], ...(styleProfileId && { styleProfileId }) },
  ...data,
})

function styleAfterRun(videos: VideoGenerationData[]) {
  const windows = [scriptWindow, ...videos.map((data, at) => createSampleWindow({ id: `clip-${at}`, type: 'video-generation', data }))]
  const batch = { document: createSampleDocument(windows), scriptWindow, script, world: sampleWorld(), worldId: 'world' }
  const video = { shot, production: { referencePolicy: {} } as never }
  return resolveShotVideoReferences(batch as unknown as ShotVideoBatch, video, videos[0]!, []).referencePolicy.styleProfileId
}

const earlier = { inputSignature: 'signed' }
test.each([
  { name: 'a new clip follows its World', videos: [styled()], style: undefined },
  { name: 'a clip keeps the style that was chosen for it', videos: [styled('noir'), styled('noir')], style: 'noir' },
  {
    name: 'the default that earlier versions wrote is no choice',
    videos: [styled('ink', earlier), styled('ink', earlier)],
    style: undefined,
  },
  {
    name: 'what differs from the other clips of an earlier version is one',
    videos: [styled('noir', earlier), styled('ink', earlier), styled('ink', earlier)],
    style: 'noir',
  },
])('$name', ({ videos, style }) => expect(styleAfterRun(videos)).toBe(style))
