import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

/** Gives windows of this process a screen of their own on Linux, so that nobody has to watch them or to have one. */
export async function openTestDisplay(): Promise<() => void> {
  if (process.platform !== 'linux') return () => {}
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const failure = once(server, 'exit').then(() => Promise.reject(new Error('Xvfb did not start.')))
  const [number] = await Promise.race([once(server.stdio[3] as Readable, 'data'), failure])
  failure.catch(() => {})
  process.env.DISPLAY = `:${String(number).trim()}`
  delete process.env.WAYLAND_DISPLAY
  return () => server.kill()
}
