import { createReadStream, createWriteStream } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { makeTemporaryFolder } from '../platform/temporary-folder'
import { runFfmpeg } from './run-ffmpeg'

/** Chromium on Linux doesn't play it, and other systems only with the right graphics card. */
const UNPLAYABLE = /Stream #\S+.*Video: (?:hevc|h265)/u
const H264 = '-map 0:v:0 -map 0:a? -c:v libx264 -preset fast -crf 16 -pix_fmt yuv420p -c:a copy -movflags +faststart'.split(' ')

/** Turns an arriving video that the interface can't play into one that it can. */
export async function* makePlayable(content: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  const folder = await makeTemporaryFolder('tovan-playable-')
  try {
    const filePath = join(folder, 'video.mp4')
    await pipeline(content, createWriteStream(filePath))
    await makeFilePlayable(filePath)
    yield* createReadStream(filePath)
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }).catch(() => {})
  }
}

/** In its place. One that can't be converted stays. */
async function makeFilePlayable(filePath: string): Promise<void> {
  // Without an output, ffmpeg describes the file and ends with an error.
  if (!UNPLAYABLE.test((await runFfmpeg(['-i', filePath])).text)) return
  const converted = `${filePath}.h264.mp4`
  const { code, text } = await runFfmpeg(['-i', filePath, ...H264, converted])
  if (code === 0) return rename(converted, filePath)
  console.warn(JSON.stringify({ event: 'video_conversion_failed', message: text.slice(-500) }))
  await rm(converted, { force: true })
}
