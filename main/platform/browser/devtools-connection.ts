import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { BrowserError } from './browser-error'
import type { PageSession } from './page-session'

interface Message {
  id?: number
  method?: string
  params?: any
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

interface Pending {
  method: string
  sessionId: string | undefined
  resolve: (result: any) => void
  reject: (error: Error) => void
}

const BROWSER = ''
/** What the browser says about a page that no longer is what it was asked about. */
const PAGE_ENDED = /^(Session with given id not found|Target crashed|Inspected target navigated or closed)/

/** The line to the browser itself, and through it to its pages: JSON messages over two pipes, each ended by a zero byte. */
export class DevToolsConnection implements PageSession {
  readonly #input: Writable
  readonly #pending = new Map<number, Pending>()
  readonly #listeners = new Map<string, EventEmitter>()
  readonly #arrived: Buffer[] = []
  #unfinished: Buffer[] = []
  #lastId = 0
  #closed = false

  constructor(input: Writable, output: Readable) {
    this.#input = input
    // The browser may end while a message is on its way; the closing of `output` tells it.
    input.on('error', () => {})
    output.on('error', () => {})
    output.on('data', (chunk: Buffer) => this.#receive(chunk))
    output.on('close', () => this.#close())
  }

  send<T>(method: string, params?: object): Promise<T> {
    return this.#request(undefined, method, params)
  }

  on(event: string, listener: (params: any) => void): () => void {
    return this.#listen(BROWSER, event, listener)
  }

  session(sessionId: string): PageSession {
    return {
      send: (method, params) => this.#request(sessionId, method, params),
      on: (event, listener) => this.#listen(sessionId, event, listener),
    }
  }

  #request<T>(sessionId: string | undefined, method: string, params: object = {}): Promise<T> {
    if (this.#closed) return Promise.reject(gone(method))
    const id = ++this.#lastId
    return new Promise<T>((resolve, reject) => {
      this.#pending.set(id, { method, sessionId, resolve, reject })
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  #listen(sessionId: string, event: string, listener: (params: any) => void): () => void {
    let emitter = this.#listeners.get(sessionId)
    if (!emitter) this.#listeners.set(sessionId, (emitter = new EventEmitter().setMaxListeners(0)))
    emitter.on(event, listener)
    return () => emitter.off(event, listener)
  }

  #receive(chunk: Buffer) {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      this.#arrived.push(Buffer.concat([...this.#unfinished, chunk.subarray(start, end)]))
      this.#unfinished = []
      start = end + 1
    }
    if (start < chunk.length) this.#unfinished.push(chunk.subarray(start))
    this.#handleNext()
  }

  /** One message a turn, so that whoever waits for an answer goes on before the events that follow it. */
  #handleNext() {
    const next = this.#arrived.shift()
    if (!next) return
    if (this.#arrived.length > 0) setImmediate(() => this.#handleNext())
    this.#handle(JSON.parse(next.toString()))
  }

  #handle({ id, method, params, result, error, sessionId }: Message) {
    if (id === undefined) {
      if (method === 'Target.detachedFromTarget') this.#endSession(params.sessionId)
      this.#listeners.get(sessionId ?? BROWSER)?.emit(method!, params)
      return
    }
    const pending = this.#pending.get(id)
    this.#pending.delete(id)
    if (error && PAGE_ENDED.test(error.message)) pending?.reject(gone(pending.method))
    else if (error) pending?.reject(new BrowserError('refused', `${pending.method}: ${error.message}`))
    else pending?.resolve(result)
  }

  #endSession(sessionId: string) {
    this.#listeners.delete(sessionId)
    for (const [id, pending] of this.#pending) {
      if (pending.sessionId !== sessionId) continue
      this.#pending.delete(id)
      pending.reject(gone(pending.method))
    }
  }

  #close() {
    while (this.#arrived.length > 0) this.#handleNext()
    this.#closed = true
    for (const pending of this.#pending.values()) pending.reject(gone(pending.method))
    this.#pending.clear()
    this.#listeners.clear()
  }
}

const gone = (method: string) => new BrowserError('gone', `The page or its browser ended before it answered ${method}.`)
