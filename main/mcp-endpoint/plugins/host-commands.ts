import { access, constants, stat } from 'node:fs/promises'
import { delimiter, dirname, join } from 'node:path'
import type { AssistantHost } from '#bridge/assistant-connections'
import { agentSearchPaths, endProgram, startProgram } from '../../platform/programs'

export interface CommandResult {
  ok: boolean
  /** Empty when the command could not run to its end. */
  output: string
}

const ASSISTANT_EXECUTABLES: Record<AssistantHost, string> = { codex: 'codex', 'claude-code': 'claude', workbuddy: 'codebuddy' }
const COMMAND_LIMIT_MS = 30_000
const MAX_OUTPUT_CHARACTERS = 1024 * 1024

export async function findExecutable(host: AssistantHost, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const name = ASSISTANT_EXECUTABLES[host] + (process.platform === 'win32' ? '.exe' : '')
  for (const folder of await agentSearchPaths({ env })) {
    const path = join(folder, name)
    const found = await access(path, constants.X_OK).then(
      () => stat(path),
      () => undefined,
    )
    if (found?.isFile()) return path
  }
  return undefined
}

export function runCommand(executable: string, args: string[], env: NodeJS.ProcessEnv): Promise<CommandResult> {
  // Such tools are often scripts, whose interpreter lies beside them.
  const child = startProgram(executable, args, { env: { ...env, PATH: dirname(executable) + delimiter + (env.PATH ?? ''), NO_COLOR: '1' } })
  child.stdin.end()
  child.stderr.resume()
  return new Promise((resolve) => {
    let output = ''
    const giveUp = () => {
      clearTimeout(timer)
      resolve({ ok: false, output: '' })
      void endProgram(child).catch(() => {})
    }
    const timer = setTimeout(giveUp, COMMAND_LIMIT_MS)
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
      output += chunk
      if (output.length <= MAX_OUTPUT_CHARACTERS) return
      child.stdout.destroy()
      giveUp()
    })
    child.once('error', giveUp).once('close', (code) => {
      clearTimeout(timer)
      resolve({ ok: code === 0, output })
    })
  })
}
