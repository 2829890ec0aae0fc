import { provesNothingTaken, type ServiceAnswer } from '#schema/generation/service-refusals'
import { toList, toRecord, toText } from '#schema/record-reading'

export interface ProviderFailureFacts extends ErrorOptions {
  retryable?: boolean
  /** Of a coded generation error. Without one the code follows from the message and the status. */
  code?: string
  /** The provider's HTTP status. */
  status?: number
}

export class MediaProviderError extends Error {
  override name = 'MediaProviderError'
  /** Undefined leaves it to the error's code. */
  readonly retryable: boolean | undefined
  readonly code: string | undefined
  readonly status: number | undefined

  constructor(message: string, { retryable, code, status, ...options }: ProviderFailureFacts = {}) {
    super(message, options)
    this.retryable = retryable
    // With the user's own key, the money that is missing is at the provider, not in the studio's account.
    this.code = code ?? (status === 402 ? 'PROVIDER_QUOTA_EXHAUSTED' : undefined)
    this.status = status
  }
}

/** Not worth another try unless it says so. */
export class FinalProviderError extends MediaProviderError {
  constructor(message: string, facts: ProviderFailureFacts = {}) {
    super(message, { ...facts, retryable: facts.retryable ?? false })
  }
}

/** The result was fetched, or could have been, but the store didn't take it: fetching it again at once is of no use. */
export class ResultStorageError extends MediaProviderError {
  override name = 'ResultStorageError'

  constructor(cause: unknown) {
    super(describeFailure(cause), { cause, code: 'GENERATION_ARTIFACT_PERSIST_FAILED' })
  }
}

export type ProviderErrorKind = new (message: string, facts?: ProviderFailureFacts) => MediaProviderError

export const SUBMISSION_UNKNOWN = 'PROVIDER_SUBMISSION_UNKNOWN'

/** Also of a proxy's own page that comes in place of an answer and says that all is well, such as one to sign in. */
export const BAD_GATEWAY = 502

const RETRYABLE_STATUSES = new Set([408, 409, 425, 429, 500, BAD_GATEWAY, 503, 504])
const NOT_CONNECTED = /\b(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|UND_ERR_CONNECT_TIMEOUT)\b/
const NETWORK_FAILURE =
  /fetch failed|terminated|socket|network|connection|\bUND_ERR_|\bE(?:CONN\w+|NOTFOUND|AI_AGAIN|TIMEDOUT|HOSTUNREACH|NETUNREACH|PIPE)\b|timed out|download (?:stalled|was aborted|ended before)|response interrupted/i
const MAX_CAUSES = 4
/** Kie's 422 is for a task id that it doesn't know. */
const UNKNOWN_TASK = [404, 410, 422]

export function isRetryableHttpStatus(status: number): boolean {
  return RETRYABLE_STATUSES.has(status)
}

/** Node reports every network fault as "fetch failed" and tells the reason in the cause. */
export function describeFailure(failure: unknown, depth = 0): string {
  if (!(failure instanceof Error)) return String(failure)
  if (failure instanceof MediaProviderError) return failure.message
  const code = toText(toRecord(failure).code)
  const text = failure.message.includes(code) ? failure.message : `${failure.message} (${code})`.trim()
  return failure.cause && depth < MAX_CAUSES ? `${text}: ${describeFailure(failure.cause, depth + 1)}` : text
}

/** Whether the provider, asked for a task, has said that there is none. */
export function isUnknownTask(failure: unknown): boolean {
  return UNKNOWN_TASK.includes(findStatus(failure))
}

function findStatus(failure: unknown, depth = 0): number {
  const { status, cause } = toRecord(failure)
  if (typeof status === 'number') return status
  return cause && depth < MAX_CAUSES ? findStatus(cause, depth + 1) : 0
}

export function isRetryableNetworkFailure(text: string): boolean {
  return NETWORK_FAILURE.test(text)
}

/** Whether the same question may be answered later: the connection was lost or the service is overloaded. */
export function isPassingFailure(failure: unknown): boolean {
  const { status } = toRecord(failure)
  return typeof status === 'number' ? isRetryableHttpStatus(status) : isRetryableNetworkFailure(describeFailure(failure))
}

/** Whether a request without an answer may have started a paid task all the same. */
export function mayHaveBeenReceived(failure: unknown): boolean {
  return !NOT_CONNECTED.test(describeFailure(failure)) && !wasNeverConnected(failure)
}

/** Such as on a line that is down, or behind a firewall. There are many codes for it, and Windows has further ones. */
function wasNeverConnected(failure: unknown, depth = 0): boolean {
  const { syscall, errors, cause } = toRecord(failure)
  // One for each address of the host.
  const causes = [...toList(errors), ...(cause ? [cause] : [])]
  return syscall === 'connect' || (depth < MAX_CAUSES && causes.length > 0 && causes.every((inner) => wasNeverConnected(inner, depth + 1)))
}

/** The failure of the request that costs money, told as what it is. `answer` is what the provider said, or somebody before it. */
export function submissionFailure(Kind: ProviderErrorKind, failure: unknown, answer?: ServiceAnswer): unknown {
  const wasRefused = answer ? provesNothingTaken(answer) : !mayHaveBeenReceived(failure)
  return wasRefused ? failure : submissionUnknown(Kind, failure)
}

export function submissionUnknown(Kind: ProviderErrorKind, cause: unknown): MediaProviderError {
  const message = `The task may have been created. It was not sent again, to avoid paying twice: ${describeFailure(cause)}`
  return new Kind(message, { code: SUBMISSION_UNKNOWN, retryable: false, cause })
}
