import type { VideoFrameMetadata } from '#bridge/local-store/media'
import { probeCanvasExternalMedia, probeVideoFrameMetadata, resolveVideoFrameSelection } from './probe-media'
import { extractPicture, fitInto, lastFrameOf, readPngSize } from './extract-picture'

export interface ExtractedVideoFrame {
  /** A PNG of the video's own size. */
  data: Buffer
  metadata: VideoFrameMetadata
  frameIndex: number
  captureTimeSeconds: number
}

export interface PosterFrame {
  /** A PNG. */
  data: Buffer
  width: number
  height: number
  sourceDurationSeconds: number | null
  captureTimeSeconds: number
}

/** The last frame stands for all that would follow it. */
export async function extractVideoFrameAtIndex(
  filePath: string,
  requestedFrameIndex: number,
  signal?: AbortSignal,
): Promise<ExtractedVideoFrame> {
  const metadata = await probeVideoFrameMetadata(filePath)
  const selection = resolveVideoFrameSelection(metadata, requestedFrameIndex)
  // Behind the input, the time is counted in decoded frames, which is exact.
  const input = ['-i', filePath, '-ss', selection.captureTimeSeconds.toFixed(6)]
  return {
    data: await extractPicture(filePath, [{ input }, ...lastFrameOf(filePath)], { purpose: 'video frame', signal }),
    metadata,
    ...selection,
  }
}

/** A small picture that tells the video from others: a moment after the start, which is often black. */
export async function extractRepresentativeVideoPosterFrame(filePath: string, frame: 'poster' | 'first' = 'poster'): Promise<PosterFrame> {
  const probe = await probeCanvasExternalMedia(filePath, 'video')
  if (!probe) throw new Error('Poster source is not a readable video.')
  const captureTimeSeconds = frame === 'first' ? 0 : posterTime(probe.durationSeconds)
  // The picture may have ended by then.
  const attempts = [{ input: ['-ss', captureTimeSeconds.toFixed(3), '-i', filePath] }, { input: ['-i', filePath] }]
  const data = await extractPicture(filePath, attempts, { purpose: 'video poster', filter: fitInto(640), compression: 5 })
  return { data, ...readPngSize(data), sourceDurationSeconds: probe.durationSeconds, captureTimeSeconds }
}

export function posterTime(durationSeconds: number | null): number {
  return durationSeconds ? Math.min(1, Math.max(0.25, 0.08 * durationSeconds), Math.max(0, durationSeconds - 0.05)) : 0.25
}
