/*
 * Exchanges newline-delimited JSON with a child process and pairs answers with requests by number.
 * A request is noted as pending before it is written; output is gathered into lines, and each
 * message either settles its request or goes to onMessage. Every failure of the streams or the
 * format ends in close, which rejects what is pending, terminates the child and then calls
 * onClose, once.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import { terminateAgent } from './agent-process'

interface PendingRequest {
  method: string
  timer: NodeJS.Timeout
  resolve(result: JsonRecord): void
  reject(error: Error): void
}

/**
 * Running out of time rejects that request alone. The connection stays open, and an answer that
 * comes later finds nothing pending and is dropped.
 */
const REQUEST_TIMEOUT_MS = 30_000
const MAX_LINE_CHARACTERS = 4 * 1024 * 1024

/** One JSON message a line over a child's standard streams. Whatever breaks that form ends the child. */
export class JsonRpcProcess {
  /** Gets all but the answers to requests. When it throws, the connection closes. */
  onMessage: (message: JsonRecord) => void = () => {}
  onClose: () => void = () => {}
  readonly #child: ChildProcessWithoutNullStreams
  readonly #pending = new Map<number, PendingRequest>()
  #lastId = 0
  #unfinished = ''
  /**
   * Length of the longest line sent so far. After one of 6,000,000 characters, 10,194,304 may be
   * buffered instead of 4,194,304.
   */
  #longestEcho = 0
  #closed = false

  constructor(child: ChildProcessWithoutNullStreams) {
    this.#child = child
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => this.#read(chunk))
    child.stdin.on('error', this.close)
    child.on('error', this.close).on('exit', this.close)
  }

  request(method: string, params: object): Promise<JsonRecord> {
    if (this.#closed) return Promise.reject(new Error('AGENT_DISCONNECTED'))
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.#take(id)?.reject(new Error('AGENT_TIMEOUT')), REQUEST_TIMEOUT_MS)
      this.#pending.set(id, { method, timer, resolve, reject })
      this.send({ id, method, params })
    })
  }

  send(message: object): void {
    if (this.#closed) return
    const line = `${JSON.stringify(message)}\n`
    // An agent reports the user's message back, with every picture in it.
    this.#longestEcho = Math.max(this.#longestEcho, line.length)
    this.#child.stdin.write(line)
  }

  /**
   * An arrow function, since it is handed over as a listener and would lose its this otherwise.
   * Several events may call it for one ending, so all but the first call return at once.
   */
  readonly close = (): void => {
    if (this.#closed) return
    this.#closed = true
    for (const id of this.#pending.keys()) this.#take(id)?.reject(new Error('AGENT_DISCONNECTED'))
    terminateAgent(this.#child)
    this.onClose()
  }

  #read(chunk: string): void {
    if (this.#closed) return
    this.#unfinished += chunk
    if (this.#unfinished.length > MAX_LINE_CHARACTERS + this.#longestEcho) return this.close()
    if (!chunk.includes('\n')) return
    const lines = this.#unfinished.split('\n')
    // The last piece has no newline yet: "a\nb" leaves "b" for the next chunk, and "a\n" leaves
    // nothing.
    this.#unfinished = lines.pop() ?? ''
    try {
      // Asks again before each line, because onMessage may have closed the connection on the line
      // before.
      for (const line of lines) if (line.trim() && !this.#closed) this.#receive(toRecord(JSON.parse(line)))
    } catch {
      this.close()
    }
  }

  #receive(message: JsonRecord): void {
    const { id, method, result, error } = message
    // A message with a method comes from the agent's own side, even if its id equals one of ours,
    // so it must not settle a request.
    if (method !== undefined || typeof id !== 'number') return this.onMessage(message)
    const request = this.#take(id)
    if (!error) request?.resolve(toRecord(result))
    else request?.reject(Object.assign(new Error('AGENT_REQUEST_FAILED'), { method: request.method, code: toRecord(error).code }))
  }

  #take(id: number): PendingRequest | undefined {
    const request = this.#pending.get(id)
    clearTimeout(request?.timer)
    this.#pending.delete(id)
    return request
  }
}
