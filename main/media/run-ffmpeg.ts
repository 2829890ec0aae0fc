import { endProgram, findFfmpeg, startProgram } from '../platform/programs'

/** Runs can write without end about a damaged file. The last of it tells the most. */
const KEPT_TEXT = 32_768

/** Long enough to read what it has written last. */
const OUTPUT_GRACE_MS = 5_000

export interface FfmpegRun {
  /** Null when a signal ended the program. */
  code: number | null
  /** The end of what it wrote about its work. */
  text: string
}

/** Runs ffmpeg to its end, or until the signal stops it. `onOutput` gets what it writes besides. */
export async function runFfmpeg(args: readonly string[], signal?: AbortSignal, onOutput?: (text: string) => void): Promise<FfmpegRun> {
  signal?.throwIfAborted()
  const child = startProgram(findFfmpeg(), ['-nostdin', '-hide_banner', ...args])
  const stop = () => void endProgram(child)
  signal?.addEventListener('abort', stop)
  try {
    let text = ''
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => onOutput?.(chunk))
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => (text = (text + chunk).slice(-KEPT_TEXT)))
    const code = await new Promise<number | null>((resolve, reject) => {
      child.once('error', reject)
      child.once('close', resolve)
      // That doesn't come while another program holds its output open.
      child.once('exit', (ended) => setTimeout(() => resolve(ended), OUTPUT_GRACE_MS).unref())
    })
    signal?.throwIfAborted()
    return { code, text }
  } finally {
    signal?.removeEventListener('abort', stop)
  }
}
