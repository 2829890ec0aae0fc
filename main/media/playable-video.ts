import { join } from 'node:path'
import { inTemporaryFolder } from '../platform/temporary-folder'
import { type IncomingFile, readChunks } from '../store'
import { runFfmpeg } from './run-ffmpeg'

/** Chromium on Linux doesn't play it, and other systems only with the right graphics card. */
const UNPLAYABLE = /Stream #\S+.*Video: (?:hevc|h265)/u
const H264 = '-map 0:v:0 -map 0:a? -c:v libx264 -preset fast -crf 16 -pix_fmt yuv420p -c:a copy -movflags +faststart'.split(' ')

/**
 * Hands on a video that has arrived, or what was made of one that the interface can't play. Which ones those are depends on
 * service, model and size, so the file itself is asked. One that can't be converted stays as it is, since it is paid for.
 */
export async function withPlayableVideo<Stored>(
  file: IncomingFile,
  store: (content: IncomingFile | AsyncIterable<Uint8Array>) => Promise<Stored>,
): Promise<Stored> {
  // Without an output, ffmpeg describes the file and ends with an error.
  const described = await runFfmpeg(['-i', file.path]).catch(() => undefined)
  if (!described || !UNPLAYABLE.test(described.text)) return store(file)
  return inTemporaryFolder('tovan-playable-', async (folder) => {
    const converted = join(folder, 'video.mp4')
    const { code, text } = await runFfmpeg(['-i', file.path, ...H264, converted])
    if (code === 0) return store(readChunks(converted))
    console.warn(JSON.stringify({ event: 'video_conversion_failed', message: text.slice(-500) }))
    return store(file)
  })
}
