import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { clamp } from '#schema/record-reading'
import { probeCanvasExternalMedia, runFfmpeg } from '../../media'
import { awakeTimeLimit } from '../../platform/awake-time-limit'
import { inTemporaryFolder } from '../../platform/temporary-folder'

/** Providers take 15 seconds, and an MP3 is up to 0.06 s longer than the sound in it. */
const KIE_REFERENCE_AUDIO_MAX_DURATION_SECONDS = 14.9

const FFMPEG_TIMEOUT_MS = 60_000

export interface CutAudio {
  /** An MP3. */
  data: Buffer
  /** Null when the source doesn't tell. */
  sourceSeconds: number | null
}

/** The beginning of a clip that is too long, or of unknown length. Null for one that can go as it is. */
export async function prepareKieReferenceAudio(
  filePath: string,
  maxDurationSeconds = KIE_REFERENCE_AUDIO_MAX_DURATION_SECONDS,
): Promise<CutAudio | null> {
  const limit = clamp(maxDurationSeconds, 1, KIE_REFERENCE_AUDIO_MAX_DURATION_SECONDS)
  const probe = await probeCanvasExternalMedia(filePath, 'audio', { timeoutMs: FFMPEG_TIMEOUT_MS })
  const sourceSeconds = probe?.durationSeconds ?? null
  if (sourceSeconds !== null && sourceSeconds <= limit) return null
  return { data: await trimAudioReference(filePath, limit), sourceSeconds }
}

function trimAudioReference(filePath: string, seconds: number): Promise<Buffer> {
  return inTemporaryFolder('tovan-voice-', async (folder) => {
    const output = join(folder, 'cut.mp3')
    const input = ['-loglevel', 'error', '-i', filePath, '-map', '0:a:0', '-vn', '-t', String(seconds)]
    const encoding = ['-ac', '1', '-ar', '44100', '-c:a', 'libmp3lame', '-b:a', '128k', '-f', 'mp3']
    const { code, text } = await runFfmpeg([...input, ...encoding, output], awakeTimeLimit(FFMPEG_TIMEOUT_MS))
    const data = code === 0 ? await readFile(output) : undefined
    if (data && data.length >= 1000) return data
    throw new Error(`Failed to normalize KIE reference audio: ${text.slice(-8192).trim() || `ffmpeg exited with code ${code}`}`)
  })
}
