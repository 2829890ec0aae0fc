import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

export type AcceptUpgrade = (request: IncomingMessage, socket: Duplex, head: Buffer) => void

/** The server's side that the script bridge needs. */
export interface PageServer {
  readonly port: number
  /**
   * Takes the WebSocket upgrades of one path, such as `/bridge`. Only those arrive here that came from the interface's
   * origin and carry the key of `socketUrl`; the server has turned away the others.
   */
  handleUpgrade(path: string, accept: AcceptUpgrade): void
  /** The address, key included, under which the interface's page opens a WebSocket to `path`. Never log it. */
  socketUrl(path: string): string
  close(): Promise<void>
}

/** Closes the connection for good, also when the other side keeps its half open. */
export function refuseUpgrade(socket: Duplex): void {
  socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => socket.destroy())
}
