import { expect, test } from 'vitest'
import { asNode, type MediaGenerationState } from '../../canvas/node-data'
import { createSampleWindow } from '../../canvas/sample-canvas'
import { readCanvasVideoUpscaleDerivedSource } from '../../canvas/video-upscale'
import { readImageEdit } from '../../generation/image-edits'
import { isVideoUpscaleSource } from '../../generation/upscale-models'
import { createImageEditSource, createUpscaleRecoveryPatch } from './edit-runs'
import { createVideoUpscaleCopyData, findVideoUpscaleIssue } from './video-upscale-order'

const untitled = asNode(createSampleWindow({ id: 'n', type: 'image-generation', title: ' ' }), 'image-generation')!
const upscale = { ...createImageEditSource(untitled, 'a', { width: 8, height: 8 }, 'run'), operation: 'upscale', upscaleResolution: '2K' }

test('the edit of a node without a title is still read as an edit', () => {
  expect(readImageEdit(upscale)).not.toBeNull()
})

const lostOnTheWay = { generationTaskId: 'task', generationErrorCode: 'CLOUD_ASSET_DOWNLOAD_FAILED' }

test.each<[string, MediaGenerationState, boolean]>([
  ['in the cloud', { generationMode: 'cloud' }, true],
  ['with a task of its own', { generationTaskId: 'task' }, true],
  ['that would have to be sent anew', {}, false],
  ['whose result could not be downloaded', { ...lostOnTheWay, generationMode: 'cloud' }, true],
  ['that was refused', { generationMode: 'cloud', generationErrorCode: 'INVALID_INPUT' }, false],
])('a failed upscale %s', (_name, fields, isTakenUp) => {
  const failed = { status: 'failed', generationRunId: 'run', generationErrorCode: 'PROVIDER_TIMEOUT', generationSource: upscale } as const
  const patch = createUpscaleRecoveryPatch('n', { ...failed, generationMode: 'local_byok', ...fields })
  expect(patch && [patch.generationRunId, patch.generationProviderStatus]).toEqual(isTakenUp ? ['run', 'recovering'] : undefined)
})

const video = { width: 640, height: 360, durationSeconds: 45, frameRate: 30, frameRateSource: 'stream' } as const

test.each([
  [{ width: 1080, height: 1920 }, undefined],
  [{ durationSeconds: 0.5 }, 'videoDurationInvalid'],
  [{ durationSeconds: 61 }, 'videoDurationInvalid'],
  [{ frameRateSource: 'fallback' }, 'videoFrameRateInvalid'],
  [{ width: 3840, height: 2160 }, 'videoDimensionsInvalid'],
] as const)('a video with %o has the issue %s', (fields, issue) => expect(findVideoUpscaleIssue({ ...video, ...fields })).toBe(issue))

test('the runner and the panel recognise the upscaled copy of a video', () => {
  const node = asNode(createSampleWindow({ id: 'v', type: 'video-generation', data: { videoBlobHash: 'a' } }), 'video-generation')!
  const copy = createVideoUpscaleCopyData(node, { video, credits: 45, runId: 'run', queuedAt: '' })
  expect(isVideoUpscaleSource(copy.generationSource, copy.generationRunId)).toBe(true)
  expect(readCanvasVideoUpscaleDerivedSource(copy)).toMatchObject({ sourceWindowId: 'v', sourceBlobHash: 'a', maxCredits: 45 })
})
