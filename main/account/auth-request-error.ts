/*
 * Gives failed cloud requests one error type, so that callers can decide by its fields instead of
 * its text. `refusalError` builds it from an answer of the service and `timeoutError` stands for
 * one that didn't come in time. The session signs out on status 401, and a sign-in is repeated
 * only on a transient error with status 0.
 */
import { isRecord, readRecord, readString } from '#schema/record-reading'

interface Details {
  httpStatus?: number
  transient?: boolean
  code?: string
  retryAfterSeconds?: number
}

/** The failure of every request that goes through the account session. */
export class AuthRequestError extends Error {
  override readonly name = 'AuthRequestError'
  /** 0 when no answer came. */
  readonly httpStatus: number
  /**
   * True for a timeout and for any status from 500 up. A 503 is therefore transient, yet a sign-in
   * isn't repeated after it, because an answer came.
   */
  readonly transient: boolean
  readonly code: string | undefined
  readonly retryAfterSeconds: number | undefined

  constructor(message: string, { httpStatus = 0, transient = false, code, retryAfterSeconds }: Details = {}) {
    super(message)
    this.httpStatus = httpStatus
    this.transient = transient
    this.code = code
    this.retryAfterSeconds = retryAfterSeconds
  }
}

/** The interface reads the code from the message. */
export function codedError(code: string, message: string, details?: Details): AuthRequestError {
  return new AuthRequestError(`[${code}] ${message}`, { ...details, code })
}

/** Without the code in its message, which callers compare as it is. */
export function timeoutError(message: string): AuthRequestError {
  return new AuthRequestError(message, { transient: true, code: 'CLOUD_REQUEST_TIMEOUT' })
}

export function refusalError({ status, statusText }: Response, body: unknown): AuthRequestError {
  // `statusText` is empty over HTTP/2, and the fallback is then, for example, `HTTP 502`.
  const { code, message, retryAfterSeconds } = apiErrorInfo(body, statusText || `HTTP ${status}`)
  const details = { httpStatus: status, transient: status >= 500, retryAfterSeconds }
  return code ? codedError(code, message, details) : new AuthRequestError(message, details)
}

export function isUnauthorized(error: unknown): boolean {
  return error instanceof AuthRequestError && error.httpStatus === 401
}

function apiErrorInfo(body: unknown, fallback: string): { message: string; code?: string; retryAfterSeconds?: number } {
  if (!isRecord(body)) return { message: typeof body === 'string' && body !== '' ? body : fallback }
  const detail = readRecord(body, 'detail')
  // The nested `detail` wins over the outer record, field by field: an outer code `OUTER` with a
  // nested `SLOW` gives `SLOW`, but a `detail` without a code still gets the outer one.
  const retryHint = detail?.retry_after_seconds ?? body.retry_after_seconds
  return {
    code: readString(detail, 'code') ?? readString(body, 'code'),
    message: readString(detail, 'message') ?? readString(body, 'message', 'detail') ?? fallback,
    retryAfterSeconds: Number.isFinite(retryHint) ? Number(retryHint) : undefined,
  }
}
