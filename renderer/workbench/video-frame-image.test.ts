/*
 * Checks the text made from a time in seconds and the image node request made from a captured
 * video frame. Both are computed from plain values, so no video is opened.
 */
import { expect, test } from 'vitest'
import { formatVideoFrameTimestamp } from './format-video-frame-timestamp'
import { createVideoFrameImageRequest } from './video-frame-image'

/**
 * Rounding to milliseconds comes before the split into units: 59.9996 becomes 60.000 and carries
 * into the minutes. Hours grow past two digits, as 360,000 / 3600 = 100. Negative, NaN and
 * undefined times read as zero.
 */
const times: [seconds: number | undefined, text: string][] = [
  [0, '00:00:00.000'],
  [3723.4567, '01:02:03.457'],
  [59.9996, '00:01:00.000'],
  [-5, '00:00:00.000'],
  [360_000, '100:00:00.000'],
  [Number.NaN, '00:00:00.000'],
  [undefined, '00:00:00.000'],
]
for (const [seconds, text] of times) test(`${seconds} seconds read ${text}`, () => expect(formatVideoFrameTimestamp(seconds)).toBe(text))

test('a captured frame becomes a finished image in the nearest shape', () => {
  const stored = {
    ...{ blobHash: 'sha256:1', kind: 'image', mimeType: 'image/png', sizeBytes: 9, fileName: 'frame.png' },
    ...{ filePath: '/blobs/1.png', previewUrl: null, createdAt: '2024-05-01T10:00:00.000Z' },
  }
  const metadata = { width: 720, height: 1280, durationSeconds: 4, frameRate: 24, frameRateSource: 'stream' as const, frameCount: 96 }
  const capture = { ...stored, metadata, frameIndex: 12, captureTimeSeconds: 0.5 }
  // Replaces single metadata fields and leaves the rest of the capture as it is.
  const create = (fields: Partial<typeof metadata> | { width: null; height: null }) =>
    createVideoFrameImageRequest({
      capture: { ...capture, metadata: { ...metadata, ...fields } },
      sourceVideoBlobHash: 'sha256:2',
      sourceWindowId: 'video',
      title: 'Frame 13',
    })
  // 720 / 1280 = 0.5625, which is exactly 9:16. Fields that aren't listed here are not compared.
  expect(create({})).toMatchObject({
    type: 'image-generation',
    title: 'Frame 13',
    data: {
      ...{ status: 'complete', imageBlobHash: 'sha256:1', imageWidth: 720, imageHeight: 1280, renderedAspectRatioId: '9:16' },
      generationSource: { source: 'canvas_video_frame', sourceWindowId: 'video', frameIndex: 12, frameRate: 24 },
    },
  })
  const unmeasured = create({ width: null, height: null })
  expect(unmeasured.data).toMatchObject({ renderedAspectRatioId: '16:9' })
  // An unknown size leaves the key out altogether instead of storing null.
  expect(unmeasured.data).not.toHaveProperty('imageWidth')
})
