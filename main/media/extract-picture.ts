import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeHdrFilter } from './hdr-colours'
import { probeStreams } from './probe-media'
import { runFfmpeg } from './run-ffmpeg'
import { inTemporaryFolder } from '../platform/temporary-folder'

/** DVDs and some cameras store pixels that aren't square; a PNG has none such. */
export const SQUARE_PIXELS = "scale=w='round(iw*sar)':h=ih,setsar=1"

export interface PictureAttempt {
  input: readonly string[]
  /** The last picture that the input gives, instead of the first. */
  takesLast?: boolean
}

/**
 * Sound that outlasts the picture, and durations that are rounded up, put a time behind the last frame. ffmpeg then succeeds
 * without writing anything. These find that frame: near the end first, since every picture on the way is encoded.
 */
export const lastFrameOf = (filePath: string): PictureAttempt[] =>
  [['-sseof', '-0.5'], ['-sseof', '-3'], []].map((seek) => ({ input: [...seek, '-i', filePath], takesLast: true }))

/** The PNG of the first attempt that gives one. */
export function extractPicture(
  filePath: string,
  attempts: readonly PictureAttempt[],
  { purpose, filter, compression = 4, signal }: PictureOptions,
): Promise<Buffer> {
  return inTemporaryFolder('tovan-video-frame-', async (folder) => {
    const path = join(folder, 'frame.png')
    const { hdrTransfer } = await probeStreams(filePath, signal)
    const colourFilter = hdrTransfer && `${await writeHdrFilter(hdrTransfer, folder)},format=rgb24`
    const output = [
      '-vf',
      [SQUARE_PIXELS, filter, colourFilter].filter(Boolean).join(','),
      '-compression_level',
      `${compression}`,
      '-update',
      '1',
      '-y',
      path,
    ]
    for (const { input, takesLast } of attempts) {
      const { code, text } = await runFfmpeg(
        ['-loglevel', 'error', ...input, '-map', '0:v:0', ...(takesLast ? [] : ['-frames:v', '1']), ...output],
        signal,
      )
      if (code !== 0) throw new Error(`Failed to extract ${purpose}: ${text.trim() || `ffmpeg exited with code ${code}`}`)
      if (existsSync(path)) return readFile(path)
    }
    throw new Error(`Failed to extract ${purpose}: the video has no frame.`)
  })
}

interface PictureOptions {
  purpose: string
  filter?: string
  compression?: number
  signal?: AbortSignal
}

/** Never enlarges. */
export const fitInto = (pixels: number) => `scale=w='min(${pixels},iw)':h='min(${pixels},ih)':force_original_aspect_ratio=decrease`

/** Where the first chunk of every PNG tells them. */
export const readPngSize = (png: Buffer) => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) })
