import { failureMessage } from '#schema/generation/generation-error'
import {
  CloudGenerationError,
  hasCode,
  isTransientCloudHttpError,
  isUnanswered,
  notSubmitted,
  unconfirmed,
} from '../api/cloud-generation-error'

/** Makes cancelling and submitting exclude each other. */
export class GenerationSubmissionControl {
  readonly #abort = new AbortController()
  #isSubmitting = false
  readonly signal = this.#abort.signal

  get canCancel(): boolean {
    return !this.#isSubmitting && !this.signal.aborted
  }

  cancel(): boolean {
    if (!this.canCancel) return false
    this.#abort.abort(canceledBeforeSubmission())
    return true
  }

  beginSubmission(): void {
    this.signal.throwIfAborted()
    this.#isSubmitting = true
  }
}

export function canceledBeforeSubmission(): CloudGenerationError {
  const facts = { code: 'GENERATION_CANCELED_BEFORE_SUBMISSION', category: 'canceled', retryable: false }
  return new CloudGenerationError('Canceled before submission.', facts)
}

/** For the steps before the submission, of which it is certain that they cost nothing. */
export function throwCloudReferencePreparationFailure(error: unknown): never {
  if (!isTransientCloudHttpError(error)) throw error
  throw notSubmitted('Reference preparation did not finish; the task was not submitted.', error.message)
}

/** Only a refusal proves that nothing was charged. A gateway's 502 doesn't. */
export function throwCloudSubmissionFailure(error: unknown): never {
  const status = (error instanceof CloudGenerationError && error.httpStatus) || 0
  const isRefusal = status >= 400 && status < 500 && status !== 408 && status !== 425
  if (isRefusal || isUnanswered(error) || hasCode(error, 'CLOUD_TASK_NOT_SUBMITTED')) throw error
  throw unconfirmed('The generation submission could not be confirmed. Recover the original task.', failureMessage(error))
}
