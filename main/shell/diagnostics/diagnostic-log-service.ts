/*
 * Sends a diagnostic report in three steps: it announces the archive to the service, puts the file
 * at the address it gets back, and marks the report complete. The archive exists on disk only for
 * the length of an upload. Once the service has named a report, a failure in a later step
 * withdraws it, so the order of the steps decides what has to be undone. An id kept in the
 * user-data folder goes into both the archive's manifest and the announcement.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { DiagnosticRange, DiagnosticReport } from '#bridge/diagnostics'
import { type JsonRecord, readString, toRecord } from '#schema/record-reading'
import type { AppInfo } from '../../platform/app-life'
import type { NetworkSession } from '../../platform/network'
import type { RuntimeDiagnostics } from '../logs'
import { createDiagnosticBundle, type DiagnosticBundle } from './diagnostic-bundle'
import { uploadFile } from './upload-file'

/** The signed-in account, which the maker's service knows the sender by. */
export interface DiagnosticsAccount {
  getCredential(): object | null
  /**
   * The path is joined from fixed text and an encoded report id, so an implementation must take it
   * as already encoded.
   */
  requestCloudApi(method: string, path: string, body?: unknown, options?: { timeoutMs?: number }): Promise<unknown>
}

interface Deps {
  info: Pick<AppInfo, 'version' | 'userDataFolder'>
  /** Absent where no service of the maker is set up. */
  account: DiagnosticsAccount | undefined
  runtimeLog: Pick<RuntimeDiagnostics, 'info'>
  session: Pick<NetworkSession, 'fetch'>
}

const REPORTS = '/v1/client-diagnostics/reports'
/**
 * Applies to each call to the service by itself; the file transfer has a longer limit of its own.
 */
const REQUEST = { timeoutMs: 30_000 }

/** Sends the logs of a time range to the maker's support when the user asks for it. */
export class DiagnosticLogService {
  readonly #deps: Deps

  constructor(deps: Deps) {
    this.#deps = deps
  }

  async upload(range: DiagnosticRange): Promise<DiagnosticReport> {
    const { account } = this.#deps
    // This check and the next come before any log is read, so a refused upload leaves no archive.
    if (!account) throw new Error('[DIAGNOSTICS_NOT_CONFIGURED] Diagnostic reports are not configured.')
    if (!account.getCredential()) throw new Error('Sign in before uploading diagnostic logs.')
    const bundle = await this.createBundle(range)
    try {
      return await this.#send(account, range, bundle)
    } finally {
      // Runs after success and failure alike. An error in deleting is dropped, so it can't replace
      // the outcome of the upload.
      await rm(bundle.path, { force: true }).catch(() => {})
    }
  }

  /** The archive is the caller's to delete. */
  createBundle(range: DiagnosticRange): Promise<DiagnosticBundle> {
    const { version, userDataFolder } = this.#deps.info
    const program = { appVersion: version, platform: process.platform, arch: process.arch, installId: this.installId() }
    return createDiagnosticBundle(userDataFolder, range, program)
  }

  /** Tells the reports of one installation from those of others. */
  installId(): string {
    const path = join(this.#deps.info.userDataFolder, 'diagnostics-install-id')
    const stored = readText(path).trim()
    // A missing, unreadable or malformed id is replaced. A new UUID has 36 characters of hex
    // digits and hyphens, so it passes this check the next time.
    if (/^[\w.:-]{16,128}$/.test(stored)) return stored
    const id = randomUUID()
    writeFileSync(path, id, { mode: 0o600 })
    return id
  }

  async #send(account: DiagnosticsAccount, range: DiagnosticRange, { path, sha256, sizeBytes, events }: DiagnosticBundle) {
    const answer = await account.requestCloudApi('POST', REPORTS, this.#reportBody(range, { sha256, sizeBytes, events }), REQUEST)
    const { report, upload_url: url, upload_headers: headers } = toRecord(answer)
    const reportId = readString(report, 'id')
    // Thrown outside the block below, because without an id there is no report to withdraw.
    if (!reportId) throw new Error('The diagnostics service created no report.')
    // An id may hold characters with a meaning in paths: "r/1" becomes "r%2F1" and stays one
    // segment.
    const reportPath = `${REPORTS}/${encodeURIComponent(reportId)}`
    try {
      const supportCode = readString(report, 'support_code')
      // The report already exists at this point, so an incomplete answer has to fail inside the
      // block that withdraws it.
      if (typeof url !== 'string' || !supportCode) throw new Error('The diagnostics service gave no support code or upload address.')
      await uploadFile(this.#deps.session, path, { url, headers: textFields(headers) })
      await account.requestCloudApi('POST', `${reportPath}/complete`, undefined, REQUEST)
      this.#deps.runtimeLog.info('diagnostic-report-uploaded', { reportId, supportCode, sizeBytes, eventCount: events.length })
      return { reportId, supportCode, expiresAt: readString(report, 'expires_at') ?? '' }
    } catch (error) {
      // If withdrawing fails too, the user still gets the error that stopped the upload.
      await account.requestCloudApi('DELETE', reportPath, undefined, REQUEST).catch(() => {})
      throw error
    }
  }

  /**
   * Leaves out the local path of the archive and passes the range on as the caller wrote it.
   */
  #reportBody(range: DiagnosticRange, { sha256, sizeBytes, events }: Omit<DiagnosticBundle, 'path'>): JsonRecord {
    return {
      install_id: this.installId(),
      range_start: range.rangeStart,
      range_end: range.rangeEnd,
      app_version: this.#deps.info.version,
      platform: process.platform,
      arch: process.arch,
      archive_format: 'zip',
      sha256,
      size_bytes: sizeBytes,
      events,
    }
  }
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}

/**
 * Drops header values that aren't text, since the answer of the service is unchecked.
 */
function textFields(value: unknown): Record<string, string> {
  return Object.fromEntries(Object.entries(toRecord(value)).filter((field): field is [string, string] => typeof field[1] === 'string'))
}
