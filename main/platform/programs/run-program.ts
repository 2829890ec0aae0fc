import { text } from 'node:stream/consumers'
import { endProgram, startProgram } from './child-program'

export interface ProgramResult {
  /** Null when a signal ended the program. */
  code: number | null
  stdout: string
  stderr: string
}

/** Runs a program to its end. Rejects when it can't be started or takes longer than the limit. */
export async function runProgram(
  file: string,
  args: readonly string[],
  options: { env?: NodeJS.ProcessEnv; limitMs?: number } = {},
): Promise<ProgramResult> {
  const child = startProgram(file, args, { env: options.env })
  child.stdin.end()
  const output = Promise.all([text(child.stdout), text(child.stderr)])
  let timer: NodeJS.Timeout | undefined
  try {
    const code = await new Promise<number | null>((resolve, reject) => {
      child.once('error', reject)
      child.once('close', resolve)
      if (options.limitMs) {
        timer = setTimeout(() => {
          void endProgram(child)
          reject(new Error(`${file} didn't answer within ${options.limitMs} ms.`))
        }, options.limitMs)
      }
    })
    const [stdout, stderr] = await output
    return { code, stdout, stderr }
  } finally {
    clearTimeout(timer)
  }
}
