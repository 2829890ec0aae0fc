import { toText } from '#schema/record-reading'

export interface CloudErrorFacts {
  httpStatus?: number
  code?: string
  category?: string
  retryable?: boolean
  detail?: string
  /** Whether the service has refused an order in its own words, so that nothing was charged. */
  provesNothingTaken?: boolean
}

export class CloudGenerationError extends Error {
  /** The interface takes this name off the messages that it gets. */
  override readonly name = 'CloudGenerationError'
  readonly httpStatus: number | undefined
  readonly code: string | undefined
  readonly category: string | undefined
  readonly retryable: boolean | undefined
  readonly detail: string | undefined
  readonly provesNothingTaken: boolean

  constructor(message: string, facts: CloudErrorFacts = {}) {
    const code = toText(facts.code) || undefined
    super(code ? `[${code}] ${message}` : message)
    this.httpStatus = facts.httpStatus
    this.code = code
    this.category = toText(facts.category) || undefined
    this.retryable = facts.retryable
    this.detail = toText(facts.detail) || undefined
    this.provesNothingTaken = facts.provesNothingTaken ?? false
  }
}

/** The service says that the task is over without a result, whatever code it has for that. */
export class CloudTaskEndedError extends CloudGenerationError {}

const PASSING_CODES = ['CLOUD_NETWORK_ERROR', 'CLOUD_REQUEST_TIMEOUT', 'CLOUD_REFERENCE_PATH_CHANGED']

/** Whether the same request may succeed a little later. */
export function isTransientCloudHttpError(error: unknown): error is CloudGenerationError {
  if (!(error instanceof CloudGenerationError)) return false
  const { httpStatus = 0, code = '', retryable } = error
  return [408, 425, 429].includes(httpStatus) || httpStatus >= 500 || (retryable === true && PASSING_CODES.includes(code))
}

/** No answer came at all. */
export function isUnanswered(error: unknown): boolean {
  return hasCode(error, 'CLOUD_NETWORK_ERROR', 'CLOUD_REQUEST_TIMEOUT')
}

export function hasStatus(error: unknown, ...statuses: number[]): boolean {
  return error instanceof CloudGenerationError && statuses.includes(error.httpStatus ?? 0)
}

export function hasCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof CloudGenerationError && codes.includes(error.code ?? '')
}

/** Nothing was charged, and only a new generation helps. */
export function notSubmitted(message: string, detail?: string): CloudGenerationError {
  return new CloudGenerationError(message, { code: 'CLOUD_TASK_NOT_SUBMITTED', retryable: false, detail })
}

/** The task may exist and be paid for: it is to be asked for again, and not replaced. */
export function unconfirmed(message: string, detail?: string): CloudGenerationError {
  return new CloudGenerationError(message, { code: 'CLOUD_REQUEST_TIMEOUT', retryable: true, detail })
}
