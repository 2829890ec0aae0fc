import { isOneOf, readPresent, toRecord, toText } from '../record-reading'
import { classifyGenerationError } from './classify-generation-error'
import { isCloudAssetRecoveryExhausted } from './cloud-asset-delivery'
import { contentSafetyCode } from './content-safety-code'
import { ERROR_DEFINITIONS, type ErrorDefinition, GENERATION_ERROR_CATEGORIES, type GenerationErrorCategory } from './error-definitions'
import { promptPolicyMessage } from './error-details'
import { generationInputMessages } from './generation-input-error-code'
import { technicalMessage } from './technical-message'

export { failureMessage, technicalMessage } from './technical-message'

export interface CodedGenerationError extends ErrorDefinition {
  code: string
  /** The technical message, where it says more than `message`. */
  detail?: string
}

/** Codes that say little: a cause that the text names wins over them. */
export const BROAD_GENERATION_ERROR_CODES: readonly string[] = [
  'ALL_PROVIDERS_FAILED',
  'GENERATION_FAILED',
  'GENERATION_INPUT_REJECTED',
  'REQUEST_VALIDATION_FAILED',
  'INVALID_REQUEST',
]

const CATEGORY_WORDS: readonly (readonly [GenerationErrorCategory, RegExp])[] = [
  ['authentication', /AUTH|TOKEN/],
  ['billing', /CREDIT|PAYMENT|BILLING|QUOTA/],
  ['rate_limit', /RATE_LIMIT/],
  ['canceled', /CANCEL/],
  ['infrastructure', /TIMEOUT|UNAVAILABLE|NETWORK|QUEUE|CIRCUIT|PERSIST/],
  ['validation', /INVALID|VALIDATION|REJECTED|REQUIRED|UNSUPPORTED|LIMIT|MISSING|CONFLICT/],
]

const BRACKETED_CODE = /(?:^|:\s*)\[([A-Z][A-Z\d_]+)\]/
const NETWORK_FAULT = /fetch failed|\b(?:UND_ERR_|ECONN|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH|ENETDOWN)/
const MAX_CAUSES = 5

/** Turns anything that was thrown into a coded error. It never throws. */
export function normalizeGenerationError(error: unknown): CodedGenerationError {
  const own = toRecord(error)
  const detail = technicalMessage(error)
  const ownCode = toText(readPresent(own, 'generationErrorCode', 'errorCode', 'code')).toUpperCase()
  // Node's code for a broken connection is none of ours, and would hide that trying again can help.
  const explicit = (NETWORK_FAULT.test(ownCode) ? '' : ownCode) || BRACKETED_CODE.exec(detail)?.[1]
  const inferred = (explicit && !ERROR_DEFINITIONS[explicit] && contentSafetyCode(explicit)) || classifyWithCauses(error, explicit)
  const code = refineBroadGenerationErrorCode(explicit, inferred)
  const definition = ERROR_DEFINITIONS[code]
  const message = definition?.message ?? 'Generation failed.'
  const ownCategory = (!explicit || code === explicit) && isOneOf(GENERATION_ERROR_CATEGORIES, own.category) ? own.category : undefined
  return {
    code,
    category: ownCategory ?? definition?.category ?? categoryForCode(code),
    message: code === 'GENERATION_PROMPT_POLICY_BLOCKED' ? promptPolicyMessage(message, detail) : message,
    retryable: !isNeverRetryable(code) && (typeof own.retryable === 'boolean' ? own.retryable : (definition?.retryable ?? false)),
    ...(detail !== '' && detail !== message && { detail }),
  }
}

function refineBroadGenerationErrorCode(explicitCode: string | undefined, inferredCode: string): string {
  if (!explicitCode) return inferredCode
  const isVague = !ERROR_DEFINITIONS[explicitCode] || explicitCode === 'GENERATION_CONTENT_SAFETY_REJECTED'
  if (isVague && isContentSafetyCode(inferredCode)) return inferredCode
  return BROAD_GENERATION_ERROR_CODES.includes(explicitCode) && inferredCode !== 'GENERATION_FAILED' ? inferredCode : explicitCode
}

function categoryForCode(code: string): GenerationErrorCategory {
  return CATEGORY_WORDS.find(([, words]) => words.test(code))?.[0] ?? 'provider'
}

/** Whether the run was stopped before anything could be charged. */
export function isCanceledBeforeSubmission(error: unknown): boolean {
  return error instanceof Error && error.message.includes('[GENERATION_CANCELED_BEFORE_SUBMISSION]')
}

/** Whether the provider couldn't be reached at all. */
export function isNetworkFault(error: unknown): boolean {
  return withCauses(error).some((link) => NETWORK_FAULT.test(`${toText(toRecord(link).code)} ${technicalMessage(link)}`))
}

/** Node reports every network fault as "fetch failed" and tells the rest in the cause. */
function classifyWithCauses(error: unknown, explicitCode: string | undefined): string {
  for (const link of withCauses(error)) {
    const { httpStatus, status } = toRecord(link)
    const code = classifyGenerationError(
      technicalMessage(link),
      [httpStatus, status].find((value) => typeof value === 'number'),
      explicitCode,
    )
    if (code !== 'GENERATION_FAILED') return code
  }
  return isNetworkFault(error) ? 'PROVIDER_UNAVAILABLE' : 'GENERATION_FAILED'
}

function withCauses(error: unknown, depth = 0): unknown[] {
  const { cause } = toRecord(error)
  return cause && depth < MAX_CAUSES ? [error, ...withCauses(cause, depth + 1)] : [error]
}

const isContentSafetyCode = (code: string) => code.endsWith('CONTENT_SAFETY_REJECTED')

function isNeverRetryable(code: string): boolean {
  const refusesContent = code === 'GENERATION_COPYRIGHT_REJECTED' || code === 'GENERATION_REAL_PERSON_REFERENCE_REJECTED'
  return refusesContent || isContentSafetyCode(code) || isCloudAssetRecoveryExhausted(code) || code in generationInputMessages
}
