import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { JsonRecord } from '#schema/record-reading'
import { LogRedaction, thrownError } from './log-redaction'

const MAX_BYTES = 2 * 1024 * 1024

/** The log of start-ups, with the duration of each phase. Users are asked to send it when the program doesn't start. */
export class StartupDiagnostics {
  readonly logPath: string
  readonly #redaction: LogRedaction

  /** A long log of earlier runs makes way for a new one. */
  constructor(userDataFolder: string) {
    this.logPath = join(userDataFolder, 'logs', 'startup.log')
    this.#redaction = new LogRedaction(userDataFolder)
    try {
      mkdirSync(join(userDataFolder, 'logs'), { recursive: true })
      const size = statSync(this.logPath, { throwIfNoEntry: false })?.size ?? 0
      if (size >= MAX_BYTES) renameSync(this.logPath, `${this.logPath}.previous`)
    } catch (error) {
      console.warn('[TovanStudio][startup] Failed to rotate startup diagnostics.', error)
    }
  }

  startSession(details: JsonRecord): void {
    this.info('startup-session', details)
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

  /** Runs a part of start-up and notes how long it took, or why it failed. The failure is the caller's to judge. */
  async phase<Result>(phase: string, task: () => Result | Promise<Result>): Promise<Result> {
    const start = performance.now()
    const durationMs = () => Math.round(performance.now() - start)
    this.info('phase-start', { phase })
    try {
      const result = await task()
      this.info('phase-complete', { phase, durationMs: durationMs() })
      return result
    } catch (error) {
      this.error('phase-failed', error, { phase, durationMs: durationMs() })
      throw error
    }
  }

  #write(level: 'info' | 'warn' | 'error', event: string, values: JsonRecord): void {
    const given = Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined))
    const details = this.#redaction.sanitize(given) as JsonRecord
    try {
      const entry = { timestamp: new Date().toISOString(), level, event, ...details }
      appendFileSync(this.logPath, `${JSON.stringify(entry)}\n`, { mode: 0o600 })
    } catch (error) {
      console.error('[TovanStudio][startup] Failed to write startup diagnostics.', error)
    }
    console[level](`[TovanStudio][startup] ${event}`, details)
  }
}
