import type { ServerResponse } from 'node:http'

const INTERVAL_MS = 15_000

/** Most clients give an answer up of which they hear nothing for five minutes, and an export or a wait for clips takes longer. */
export function keepStreamAlive(response: ServerResponse): void {
  const timer = setInterval(() => {
    const isStreaming = response.headersSent && response.statusCode === 200 && response.writable && !response.writableEnded
    if (isStreaming && !response.writableNeedDrain) response.write(': keepalive\n\n')
  }, INTERVAL_MS).unref()
  response.once('close', () => clearInterval(timer))
}
