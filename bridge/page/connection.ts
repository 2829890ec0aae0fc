import type { EventName, EventPayload } from '../contract'
import { Link } from '../link'
import type { MainMessage, RequestMessage } from '../message'

const LONGEST_PAUSE_MS = 1000

/** The part of a WebSocket that the connection uses. */
export interface PageSocket {
  binaryType: string
  onopen: (() => void) | null
  onmessage: ((event: { data: ArrayBuffer }) => void) | null
  onclose: (() => void) | null
  send(bytes: Uint8Array<ArrayBuffer>): void
}

interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** The page's end of the script bridge. It lives as long as the page, over any number of sockets. */
export class Connection {
  readonly #openSocket: () => PageSocket
  readonly #link = new Link<RequestMessage, MainMessage>((message) => this.#receive(message))
  readonly #waiting = new Map<number, Waiting>()
  readonly #listeners = new Map<string, Set<{ hear(payload: unknown): void }>>()
  #lastId = 0
  #failures = 0

  constructor(openSocket: () => PageSocket) {
    this.#openSocket = openSocket
    this.#connect()
  }

  /** There is no time limit: an answer may wait for a dialog or a sign-in. */
  request(request: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId
      this.#link.send({ id, request, args })
      this.#waiting.set(id, { resolve, reject })
    })
  }

  /** Events that nobody listens to are dropped: subscribe first, then ask for the current state. */
  subscribe<Name extends EventName>(event: Name, hear: (payload: EventPayload<Name>) => void): () => void {
    const listener = { hear }
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener as { hear(payload: unknown): void }))
    return () => void listeners.delete(listener as { hear(payload: unknown): void })
  }

  #connect() {
    const socket = this.#openSocket()
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => {
      this.#failures = 0
      this.#link.attach(socket)
    }
    socket.onmessage = ({ data }) => this.#link.take(new Uint8Array(data))
    socket.onclose = () => {
      this.#link.detach(socket)
      setTimeout(() => this.#connect(), Math.min(LONGEST_PAUSE_MS, 10 * 2 ** this.#failures++))
    }
  }

  #receive(message: MainMessage) {
    if ('event' in message) {
      const listeners = this.#listeners.get(message.event) ?? new Set()
      for (const listener of listeners) {
        // On its own, so that a listener that throws keeps neither the others nor the connection from working.
        queueMicrotask(() => listeners.has(listener) && listener.hear(message.payload))
      }
      return
    }
    const waiting = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if ('error' in message) waiting?.reject(new Error(message.error))
    else waiting?.resolve(message.result)
  }
}
