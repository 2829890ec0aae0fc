/*
 * Brings stored media into a form for models. Pictures are decoded, shrunk and encoded again with
 * sharp, while a stretch of sound is cut by ffmpeg into a temporary file and read back.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { AssistantInputRange } from '#schema/records/assistant-inputs'
import { runFfmpeg } from '../../media'
import { inTemporaryFolder } from '../../platform/temporary-folder'

/** Models shrink what is larger. */
export const IMAGE_SIDE_PIXELS = 1568
const MAX_PIXELS = 100_000_000
const CLIP_LIMIT_MS = 60_000

/** An upright JPEG on white, from the path of a file or from bytes. */
export async function imageForAssistant(image: string | Uint8Array): Promise<{ data: Buffer; width: number; height: number }> {
  const { default: sharp } = await import('sharp')
  // Switches off sharp's own pixel limit, which the check on MAX_PIXELS below replaces.
  const source = sharp(image, { limitInputPixels: false, autoOrient: true })
  const { width, height } = await source.metadata()
  if (!width || !height || width * height > MAX_PIXELS) throw new Error('AGENT_INPUT_TOO_LARGE')
  // A picture of 4000 by 3000 becomes 1568 by 1176; a smaller one keeps its size.
  const { data, info } = await source
    .resize(IMAGE_SIDE_PIXELS, IMAGE_SIDE_PIXELS, { fit: 'inside', withoutEnlargement: true })
    .flatten({ background: 'white' })
    .jpeg({ quality: 85 })
    .toBuffer({ resolveWithObject: true })
  return { data, width: info.width, height: info.height }
}

/** The interval's sound as a mono WAV of 16 kHz. */
export function audioClip(filePath: string, { start, end }: AssistantInputRange, signal: AbortSignal): Promise<Buffer> {
  return inTemporaryFolder('tovan-assistant-audio-', async (folder) => {
    const output = join(folder, 'clip.wav')
    const timeout = AbortSignal.timeout(CLIP_LIMIT_MS)
    // `-t` takes a length, not an end: seconds 30 to 50 give `-ss 30` and `-t 20`.
    const input = ['-loglevel', 'error', '-ss', `${start}`, '-i', filePath, '-t', `${end - start}`]
    const args = [...input, '-vn', '-ac', '1', '-ar', '16000', '-y', output]
    // Only the time limit's own abort is swallowed. It leaves `run` undefined and ends in the
    // parse error below, while the caller's abort is thrown on.
    const run = await runFfmpeg(args, AbortSignal.any([signal, timeout])).catch((error: unknown) => {
      if (!timeout.aborted) throw error
    })
    if (run?.code !== 0) throw new Error('AGENT_INPUT_PARSE')
    return readFile(output)
  })
}
