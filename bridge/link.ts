import { decode, encode } from './message'

/** How many bytes may arrive before the other end is told, so that it need not keep them any longer. */
const ACKNOWLEDGE_AFTER_BYTES = 64 * 1024

export interface LinkSocket {
  send(bytes: Uint8Array<ArrayBuffer>): void
}

/**
 * One end of a connection that outlives its sockets. Messages are numbered and kept until the other end has them;
 * a new socket gets those again that may have been lost with the last one, and the receiver drops what it already has.
 * So each message arrives once and in order, and no request runs twice.
 */
export class Link<Outgoing, Incoming> {
  readonly #receive: (message: Incoming) => void
  readonly #kept = new Map<number, Uint8Array<ArrayBuffer>>()
  #socket: LinkSocket | undefined
  #sent = 0
  #received = 0
  #unacknowledgedBytes = 0

  constructor(receive: (message: Incoming) => void) {
    this.#receive = receive
  }

  get isAttached(): boolean {
    return this.#socket !== undefined
  }

  /** Throws when the message can't be sent as plain data. */
  send(message: Outgoing) {
    const bytes = encode([this.#sent + 1, this.#received, message])
    this.#sent++
    this.#kept.set(this.#sent, bytes)
    this.#unacknowledgedBytes = 0
    this.#socket?.send(bytes)
  }

  attach(socket: LinkSocket) {
    this.#socket = socket
    for (const bytes of this.#kept.values()) socket.send(bytes)
  }

  detach(socket: LinkSocket) {
    if (this.#socket === socket) this.#socket = undefined
  }

  take(bytes: Uint8Array) {
    const [number, acknowledged, message] = decode(bytes) as [number, number, Incoming]
    for (const kept of this.#kept.keys()) {
      if (kept > acknowledged) break
      this.#kept.delete(kept)
    }
    if (number <= this.#received) return
    this.#received = number
    this.#unacknowledgedBytes += bytes.byteLength
    if (this.#unacknowledgedBytes > ACKNOWLEDGE_AFTER_BYTES) this.#acknowledge()
    this.#receive(message)
  }

  #acknowledge() {
    this.#unacknowledgedBytes = 0
    this.#socket?.send(encode([0, this.#received]))
  }
}
