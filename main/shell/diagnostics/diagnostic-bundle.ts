/*
 * Collects log entries of a time range into one compressed JSON Lines file and stages it on disk.
 * Lines flow from the log readers through parsing, the time filter and redaction into a generator,
 * which the zip stream pulls from. The same pass fills the list of failures, so that list is
 * complete only once packing has ended. The finished archive is held in memory, where its hash and
 * size are taken before it is written.
 */
import { createHash, randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { ZipFile } from 'yazl'
import type { DiagnosticRange } from '#bridge/diagnostics'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import { type DiagnosticEvent, diagnosticEventFromLog, LogRedaction } from '../logs'

export interface DiagnosticBundle {
  path: string
  sha256: string
  sizeBytes: number
  events: DiagnosticEvent[]
}

const MAX_RANGE_MS = 7 * 24 * 60 * 60 * 1000
/**
 * Limits only the failures listed beside the archive; the archive itself takes every entry in the
 * range.
 */
const MAX_EVENTS = 500
const LOG_FILE = /\.(?:log|log\.previous|jsonl|jsonl\.\d+)$/
/** Logs may hold many megabytes. The program answers its windows at least this often while they are read. */
const TURN_MS = 15

/** Packs the entries of all logs in the time range into an archive, which the caller deletes. */
export async function createDiagnosticBundle(
  userDataFolder: string,
  range: DiagnosticRange,
  program: JsonRecord,
): Promise<DiagnosticBundle> {
  const [start, end] = checkRange(range)
  const logsFolder = join(userDataFolder, 'logs')
  const redaction = new LogRedaction(userDataFolder)
  const events: DiagnosticEvent[] = []

  async function* content(): AsyncGenerator<string> {
    // Brings the times to UTC in one form, so "2026-03-01T00:00:00+00:00" becomes
    // "2026-03-01T00:00:00.000Z".
    const [rangeStart, rangeEnd, exportedAt] = [start, end, Date.now()].map((time) => new Date(time).toISOString())
    let text = toLine({ type: 'manifest', schemaVersion: 1, ...program, rangeStart, rangeEnd, exportedAt })
    let turnStart = performance.now()
    for await (const { source, line } of readLogs(logsFolder)) {
      // Text gathers until a turn is used up, then goes out as one chunk, and waiting for the next
      // turn lets other events run.
      if (performance.now() - turnStart > TURN_MS) {
        yield text
        text = ''
        await nextTurn()
        turnStart = performance.now()
      }
      const logged = parseEntry(line)
      const time = Date.parse(toText(logged.timestamp))
      // Both ends belong to the range. A time that can't be parsed is NaN, which fails both
      // comparisons, so the negated form drops it.
      if (!(time >= start && time <= end)) continue
      // What earlier versions of the program logged may still hold secrets.
      const entry = redaction.sanitize(logged) as JsonRecord
      text += toLine({ type: 'log', source, entry })
      // Takes the redacted entry, because these events leave the machine outside the archive.
      if (events.length < MAX_EVENTS && isFailure(entry)) events.push(diagnosticEventFromLog(entry))
    }
    yield text
  }

  const archive = await pack('diagnostics.jsonl', Readable.from(content(), { objectMode: false }))
  const sha256 = `sha256:${createHash('sha256').update(archive).digest('hex')}`
  return { path: await stage(join(logsFolder, 'staging'), archive), sha256, sizeBytes: archive.length, events }
}

function toLine(value: object): string {
  return `${JSON.stringify(value)}\n`
}

function checkRange({ rangeStart, rangeEnd }: DiagnosticRange): [start: number, end: number] {
  const [start, end] = [Date.parse(rangeStart), Date.parse(rangeEnd)]
  // Written as a negation so that an unreadable date, which gives NaN, is refused along with an
  // empty or reversed range.
  if (!(start < end)) throw new Error('Diagnostic time range is invalid.')
  if (end - start > MAX_RANGE_MS) throw new Error('Diagnostic time range cannot exceed seven days.')
  return [start, end]
}

async function* readLogs(folder: string): AsyncGenerator<{ source: string; line: string }> {
  for (const parent of [folder, join(folder, 'runtime')]) {
    // A folder that can't be listed or a file that can't be read adds nothing, and the rest is
    // still packed.
    const files = await readdir(parent, { withFileTypes: true }).catch(() => [])
    for (const file of files) {
      if (!file.isFile() || !LOG_FILE.test(file.name)) continue
      const text = await readFile(join(parent, file.name), 'utf8').catch(() => '')
      for (const line of text.split('\n')) if (line.trim()) yield { source: file.name, line }
    }
  }
}

function parseEntry(line: string): JsonRecord {
  try {
    return toRecord(JSON.parse(line))
  } catch {
    // A line that isn't JSON has no known time, so it gets the start of 1970 and stays out of any
    // range that doesn't reach back there.
    return { timestamp: new Date(0).toISOString(), level: 'info', event: 'legacy-log', message: line.slice(0, 4000) }
  }
}

function isFailure({ level, stage }: JsonRecord): boolean {
  return level === 'error' || level === 'warn' || stage === 'failed'
}

function pack(name: string, content: Readable): Promise<Buffer> {
  const zip = new ZipFile()
  const archive = zip.outputStream as Readable
  // Passes a failure while reading on to the output, so that collecting it rejects.
  content.once('error', (error) => archive.destroy(error))
  zip.addReadStream(content, name, { compress: true, compressionLevel: 9 })
  zip.end()
  return buffer(archive)
}

async function stage(folder: string, archive: Buffer): Promise<string> {
  const path = join(folder, `${randomUUID()}.zip`)
  await mkdir(folder, { recursive: true })
  try {
    await writeFile(path, archive, { mode: 0o600 })
  } catch (error) {
    // A failed write may leave part of the archive behind, and the caller never learns its path.
    await rm(path, { force: true })
    throw error
  }
  return path
}
