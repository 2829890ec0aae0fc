// Journeys run side by side, and windows on one display would take the focus and the clipboard from each other.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { beforeAll } from 'vitest'

beforeAll(async () => {
  if (process.platform !== 'linux') return
  const display = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [number] = await once(display.stdout, 'data')
  process.env.DISPLAY = `:${String(number).trim()}`
  return () => void display.kill()
})
