import { randomUUID } from 'node:crypto'
import { appendFileSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { JsonRecord } from '#schema/record-reading'
import { captureConsoleEntry } from './captured-console-entry'
import { LogRedaction, thrownError } from './log-redaction'

const LEVELS = ['debug', 'info', 'warn', 'error'] as const
type Level = (typeof LEVELS)[number]

const FILE = 'runtime.jsonl'
const MAX_BYTES = 8 * 1024 * 1024
/** Beside the current file. */
const OLD_FILES = 4

/** The log of this run of the main process: its console, and the errors that nobody caught. Nothing private gets into it. */
export class RuntimeDiagnostics {
  readonly #folder: string
  readonly #path: string
  readonly #redaction: LogRedaction
  readonly #sessionId = randomUUID()
  /** The log's own failures go here, past the capture. */
  readonly #console = { debug: console.debug, info: console.info, warn: console.warn, error: console.error }
  #capturing = false

  constructor(userDataFolder: string) {
    this.#folder = join(userDataFolder, 'logs', 'runtime')
    this.#path = join(this.#folder, FILE)
    this.#redaction = new LogRedaction(userDataFolder)
  }

  info(event: string, details: JsonRecord = {}): void {
    this.#write('info', event, details)
  }

  warn(event: string, details: JsonRecord = {}): void {
    this.#write('warn', event, details)
  }

  error(event: string, error: unknown, details: JsonRecord = {}): void {
    this.#write('error', event, { ...details, error: thrownError(error) })
  }

  /** From here on the process also outlives errors that nobody caught. */
  installConsoleCapture(): void {
    if (this.#capturing) return
    this.#capturing = true
    for (const level of LEVELS) {
      console[level] = (...values: unknown[]) => {
        this.#console[level](...values)
        const { event, details } = captureConsoleEntry(values)
        this.#write(level, event, details)
      }
    }
    process.on('uncaughtException', (error) => this.#recordUncaught('process-uncaught-exception', error))
    process.on('unhandledRejection', (reason) => this.#recordUncaught('process-unhandled-rejection', reason))
  }

  #recordUncaught(event: string, error: unknown): void {
    this.#console.error(error)
    this.error(event, error)
  }

  #write(level: Level, event: string, details: JsonRecord): void {
    try {
      mkdirSync(this.#folder, { recursive: true })
      this.#rotate()
      const entry = {
        timestamp: new Date().toISOString(),
        level,
        event: this.#redaction.redactString(event),
        sessionId: this.#sessionId,
        ...(this.#redaction.sanitize(details) as JsonRecord),
      }
      appendFileSync(this.#path, `${JSON.stringify(entry)}\n`, { mode: 0o600 })
    } catch (error) {
      this.#console.error('[TovanStudio][diagnostics] Failed to write runtime log.', error)
    }
  }

  #rotate(): void {
    try {
      if ((statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0) < MAX_BYTES) return
      for (let age = OLD_FILES; age >= 1; age -= 1) {
        const younger = age === 1 ? this.#path : `${this.#path}.${age - 1}`
        if (statSync(younger, { throwIfNoEntry: false })) renameSync(younger, `${this.#path}.${age}`)
      }
      for (const name of readdirSync(this.#folder)) {
        const age = /^runtime\.jsonl\.(\d+)$/.exec(name)?.[1]
        if (Number(age) > OLD_FILES) rmSync(join(this.#folder, name))
      }
    } catch (error) {
      this.#console.warn('[TovanStudio][diagnostics] Failed to rotate runtime log.', error)
    }
  }
}
