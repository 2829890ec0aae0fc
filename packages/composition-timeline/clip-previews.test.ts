/*
 * Checks that ClipPreviews retries a failed filmstrip and settles for an empty one when the
 * attempts run out, with the captures mocked.
 */
import { expect, test, vi } from 'vitest'
import { captureVideoFrames } from './capture-clip-media'
import { ClipPreviews } from './clip-previews'

vi.mock('./capture-clip-media', () => ({ captureVideoFrames: vi.fn(), captureAudioPeaks: vi.fn() }))

test('a filmstrip that could not be read in time is read again, and one of a broken file is given up', async () => {
  const frames = [{} as HTMLCanvasElement]
  // Makes just the first capture fail, which is that of slow because it is asked for first.
  let isSlow = true
  vi.mocked(captureVideoFrames).mockImplementation(async (url) => {
    if (url === 'broken' || isSlow) {
      isSlow = false
      throw new Error('Timed out waiting for video loadeddata.')
    }
    return frames
  })
  const onLoaded = vi.fn()
  const previews = new ClipPreviews((blobHash) => blobHash, onLoaded)
  for (const blobHash of ['slow', 'broken']) expect(previews.getFrames(blobHash)).toBeUndefined()

  // One call per blob: failed attempts in between do not report.
  await expect.poll(() => onLoaded.mock.calls.length).toBe(2)
  expect(previews.getFrames('slow')).toBe(frames)
  expect(previews.getFrames('broken')).toEqual([])
})
