import type { GenerationErrorCategory } from '#schema/generation/error-definitions'
import { type CodedGenerationError, failureMessage, normalizeGenerationError } from '#schema/generation/generation-error'
import type { GenerationMode } from '#schema/generation/media-requests'
import { cutText } from '#schema/record-reading'

/** What the log tells about a failed run, beside the error. */
export interface ErrorContext {
  generationKind: 'image' | 'video' | 'script' | 'prompt' | 'asset_extraction'
  executionMode: GenerationMode
  runId?: string
  taskId?: string
  provider?: string
  modelId?: string
}

const GENERATION_DEADLINE_MS = 60 * 60_000
/** The message is stored with tasks and nodes. The longest detail that the interface reads, a list of speakers, still fits. */
const MAX_DETAIL_LENGTH = 12_000

/** Every failure of a run. Only its message reaches the interface, so that holds the code and the detail too. */
export class CapabilityGenerationError extends Error {
  override readonly name = 'CapabilityGenerationError'
  readonly code: string
  readonly category: GenerationErrorCategory
  readonly retryable: boolean
  readonly detail: string | undefined

  constructor(coded: CodedGenerationError, cause: unknown) {
    super(formatCodedError(coded), { cause })
    this.code = coded.code
    this.category = coded.category
    this.retryable = coded.retryable
    this.detail = coded.detail
  }
}

/** The context is read when the failure comes, so the run may keep it up to date. */
export async function withNormalizedGenerationError<Result>(operation: () => Promise<Result>, context: ErrorContext): Promise<Result> {
  try {
    return await operation()
  } catch (error) {
    if (error instanceof CapabilityGenerationError) throw error
    const coded = normalizeGenerationError(error)
    logFailure(error, coded, context)
    throw new CapabilityGenerationError(coded, error)
  }
}

/** Stops waiting after an hour. The work is not cancelled, and whatever becomes of it later is dropped. */
export function withGenerationDeadline<Result>(pending: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout
  const late = new Promise<never>((_resolve, reject) => {
    const giveUp = () =>
      reject(Object.assign(new Error('Generation exceeded the 60-minute execution limit.'), { code: 'GENERATION_TASK_TIMEOUT' }))
    timer = setTimeout(giveUp, GENERATION_DEADLINE_MS)
  })
  return Promise.race([pending, late]).finally(() => clearTimeout(timer))
}

function formatCodedError({ code, message, detail = '' }: CodedGenerationError): string {
  const head = `[${code}] ${message}`
  const added = cutText(detail.replace(`[${code}]`, ''), MAX_DETAIL_LENGTH)
  // The restricted terms can be read only as long as nothing follows them.
  return added === '' || added === message || code === 'GENERATION_PROMPT_POLICY_BLOCKED' ? head : `${head}\n${added}`
}

function logFailure(error: unknown, { code, detail, category, retryable }: CodedGenerationError, context: ErrorContext): void {
  const errorMessage = failureMessage(error)
  const errorName = error instanceof Error ? error.constructor.name : 'Error'
  const failure = { errorName, errorCode: code, errorMessage, errorDetail: detail, category, retryable, reason: detail ?? errorMessage }
  console.error(JSON.stringify({ event: 'generation_task_failed', stage: 'failed', ...failure, ...context }))
}
