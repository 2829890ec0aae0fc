import { once } from 'node:events'
import { endProgram, startProgram } from '../programs'

/** Gives the windows of this process a screen of their own on Linux, so that nobody has to watch them or to have one. */
export async function openTestDisplay(): Promise<() => void> {
  if (process.platform !== 'linux') return () => {}
  const server = startProgram('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'])
  server.stderr.resume()
  const [number] = await Promise.race([
    once(server.stdout, 'data'),
    once(server, 'exit').then(([code]) => Promise.reject(new Error(`Xvfb ended with code ${code}.`))),
  ])
  process.env.DISPLAY = `:${String(number).trim()}`
  delete process.env.WAYLAND_DISPLAY
  return () => void endProgram(server)
}
