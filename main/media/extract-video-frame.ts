import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { VideoFrameMetadata } from '#bridge/local-store/media'
import { probeCanvasExternalMedia, probeVideoFrameMetadata, resolveVideoFrameSelection } from './probe-media'
import { runFfmpeg } from './run-ffmpeg'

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

const FIT_POSTER = "scale=w='min(640,iw)':h='min(640,ih)':force_original_aspect_ratio=decrease"

/** The last frame stands for all that would follow it. */
export async function extractVideoFrameAtIndex(filePath: string, requestedFrameIndex: number): Promise<ExtractedVideoFrame> {
  const metadata = await probeVideoFrameMetadata(filePath)
  const selection = resolveVideoFrameSelection(metadata, requestedFrameIndex)
  // Behind the input, the time is counted in decoded frames, which is exact.
  const args = ['-i', filePath, '-ss', selection.captureTimeSeconds.toFixed(6)]
  return { data: await extractPicture(args, ['-compression_level', '4'], 'video frame'), metadata, ...selection }
}

/** A small picture that tells the video from others: a moment after the start, which is often black. */
export async function extractRepresentativeVideoPosterFrame(filePath: string, frame: 'poster' | 'first' = 'poster'): Promise<PosterFrame> {
  const probe = await probeCanvasExternalMedia(filePath, 'video')
  if (!probe) throw new Error('Poster source is not a readable video.')
  const captureTimeSeconds = frame === 'first' ? 0 : posterTime(probe.durationSeconds)
  const args = ['-ss', captureTimeSeconds.toFixed(3), '-i', filePath]
  const data = await extractPicture(args, ['-vf', FIT_POSTER, '-compression_level', '5'], 'video poster')
  return { data, ...readPngSize(data), sourceDurationSeconds: probe.durationSeconds, captureTimeSeconds }
}

export function posterTime(durationSeconds: number | null): number {
  return durationSeconds ? Math.min(1, Math.max(0.25, 0.08 * durationSeconds), Math.max(0, durationSeconds - 0.05)) : 0.25
}

async function extractPicture(input: readonly string[], output: readonly string[], purpose: string): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'tovan-video-frame-'))
  try {
    const path = join(folder, 'frame.png')
    const { code, text } = await runFfmpeg(['-loglevel', 'error', ...input, '-map', '0:v:0', '-frames:v', '1', ...output, '-y', path])
    if (code !== 0) throw new Error(`Failed to extract ${purpose}: ${text.trim() || `ffmpeg exited with code ${code}`}`)
    return await readFile(path)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Where the first chunk of every PNG tells them. */
const readPngSize = (png: Buffer) => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) })
