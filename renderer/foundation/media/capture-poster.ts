/*
 * Loads a stored video into an element that is never put on the page, moves it to a chosen time
 * and draws that frame as a WebP picture. The steps wait for each other: data, seek, presented
 * frame, drawing. One signal limits the download and the waits for data and seek to 15 seconds
 * together. The object URL of the result belongs to the caller, who has to revoke it.
 */
import { assetBytesUrl } from '../asset-bytes'
import { drawSmaller, fitWithin } from './draw-smaller'
import type { Picture } from './picture-cache'

/** "poster" is a frame that tells what the video is about. */
export type PosterFrame = 'poster' | 'first'

const posterMaxDimension = 640
const posterGenerationTimeoutMs = 15_000
const WEBP_QUALITY = 0.82

/** Some drivers present a frame only when the page is drawn again. */
const FRAME_TIMEOUT_MS = 120

/** Takes a picture of a stored video in the page, where the main process can't. */
export async function capturePoster(source: string, frame: PosterFrame): Promise<Picture> {
  const stopped = AbortSignal.timeout(posterGenerationTimeoutMs)
  const response = await fetch(assetBytesUrl(source), { cache: 'no-store', signal: stopped })
  if (!response.ok) throw new Error(`Unable to load local media (${response.status}).`)
  const videoUrl = URL.createObjectURL(await response.blob())
  const video = Object.assign(document.createElement('video'), { muted: true, playsInline: true, preload: 'auto', src: videoUrl })
  try {
    await once(video, 'loadeddata', stopped)
    const time = posterTime(video.duration, frame)
    // A loaded video already stands at its beginning, so there is no seek to wait for.
    if (time > 0.01) {
      video.currentTime = time
      await once(video, 'seeked', stopped)
    }
    await framePresented(video)
    const size = { width: video.videoWidth, height: video.videoHeight }
    const picture = await drawSmaller(video, size, posterMaxDimension, WEBP_QUALITY)
    if (!picture) throw new Error('The video frame could not be drawn.')
    const { width, height } = fitWithin(size, posterMaxDimension)
    // Counts four bytes for each drawn pixel and not the smaller WebP file: 640 × 360 gives
    // 921,600.
    return { objectUrl: URL.createObjectURL(picture), bytes: width * height * 4 }
  } finally {
    // Without a source, `load` makes the element let go of the video, also after a failure.
    video.removeAttribute('src')
    video.load()
    URL.revokeObjectURL(videoUrl)
  }
}

/** In seconds. Many films begin with black. */
export function posterTime(duration: number, frame: PosterFrame): number {
  if (frame === 'first' || !Number.isFinite(duration) || duration <= 0) return 0
  // The end of the video wins over the lower bound: 0.2 s gives 0.19 and not 0.25.
  return Math.min(1, Math.max(0.25, 0.08 * duration), Math.max(0, duration - 0.01))
}

function once(video: HTMLVideoElement, event: string, stopped: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    video.addEventListener(event, () => resolve(), { once: true })
    video.addEventListener('error', () => reject(video.error), { once: true })
    stopped.addEventListener('abort', () => reject(stopped.reason), { once: true })
  })
}

function framePresented(video: HTMLVideoElement): Promise<unknown> {
  return new Promise((resolve) => {
    video.requestVideoFrameCallback(resolve)
    setTimeout(resolve, FRAME_TIMEOUT_MS)
  })
}
