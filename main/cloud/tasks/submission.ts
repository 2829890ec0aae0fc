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

/**
 * Only a refusal of the service's own proves that nothing was charged. After anything else the task is asked for, also after a fault
 * at the service, which can quote the refusal of a provider behind it.
 */
export function throwCloudSubmissionFailure(error: unknown): never {
  const wasRefused = error instanceof CloudGenerationError && error.provesNothingTaken && Number(error.httpStatus) < 500
  if (wasRefused || isUnanswered(error) || hasCode(error, 'CLOUD_TASK_NOT_SUBMITTED')) throw error
  throw unconfirmed('The generation submission could not be confirmed. Recover the original task.', failureMessage(error))
}
