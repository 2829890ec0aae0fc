import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'

const LAUNCH = ['npm', 'run', 'dev']
const CHECKOUT_MARKER = 'package-lock.json'

/** Starts the program of this checkout again on another user-data folder, and ends this process as it stands. */
export async function restartDevelopmentDesktop(userDataFolder: string): Promise<void> {
  const env: NodeJS.ProcessEnv = { ...process.env, TOVAN_DESKTOP_USER_DATA_DIR: userDataFolder }
  delete env.TOVAN_INTERFACE_URL
  const { command, args } = resolveDevelopmentRestartCommand(process.platform)
  const child = spawn(command, args, { cwd: resolveDevelopmentWorkspaceRoot(process.cwd()), env, detached: true, stdio: 'ignore' })
  await once(child, 'spawn')
  child.unref()
  process.exit(0)
}

export function resolveDevelopmentRestartCommand(platform: NodeJS.Platform, interpreter = process.env.ComSpec) {
  const [command = '', ...args] = LAUNCH
  if (platform !== 'win32') return { command, args }
  return { command: interpreter?.trim() || 'cmd.exe', args: ['/d', '/s', '/c', LAUNCH.join(' ')] }
}

/** The nearest folder upwards that holds the checkout's lock file, or the given folder when there is none. */
export function resolveDevelopmentWorkspaceRoot(folder: string): string {
  const start = resolve(folder)
  for (let path = start; ; path = dirname(path)) {
    if (existsSync(join(path, CHECKOUT_MARKER))) return path
    if (path === dirname(path)) return start
  }
}
