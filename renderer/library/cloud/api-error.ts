/*
 * Turns a failed HTTP answer into an error with a readable message and the few fields callers can
 * act on. The body may have any shape, so each field is taken over only if its type fits.
 */
import { isRecord } from '#schema/record-reading'

/** An answer that says the request failed. */
export class ApiError extends Error {
  override readonly name = 'ApiError'
  readonly status: number
  /** JSON where it was some, else the text; undefined for an empty one. */
  readonly body: unknown
  readonly code: string | number | undefined
  readonly category: string | undefined
  readonly retryable: boolean | undefined

  constructor({ status, statusText, body }: { status: number; statusText: string; body: unknown }) {
    const record = isRecord(body) ? body : {}
    // The first of the three fields that isn't null or undefined is taken. If that one is empty or
    // no text, the status text is used and the others aren't tried.
    const message = typeof body === 'string' ? body : (record.message ?? record.detail ?? record.error)
    super(typeof message === 'string' && message ? message : statusText)
    // Accepts three spellings of the field. The type is checked only after one has been picked.
    const code = record.code ?? record.error_code ?? record.errorCode
    this.status = status
    this.body = body
    this.code = typeof code === 'string' || typeof code === 'number' ? code : undefined
    this.category = typeof record.category === 'string' ? record.category : undefined
    this.retryable = typeof record.retryable === 'boolean' ? record.retryable : undefined
  }
}
