import type { Translate } from '../texts/i18n'
import type { MessageKey } from '../texts/messages'

const FAILURE_STAGES = {
  assetStorage: ['KIE_ASSET_STORE_FAILED'],
  providerGeneration: ['KIE_PROVIDER_TASK_FAILED'],
  referenceUpload: [
    'KIE_REFERENCE_UPLOAD_FAILED',
    'KIE_REFERENCE_UPLOAD_NETWORK_ERROR',
    'KIE_REFERENCE_UPLOAD_TIMEOUT',
    'KIE_REFERENCE_FORMAT_UNSUPPORTED',
    'KIE_REFERENCE_TOO_LARGE',
    'KIE_REFERENCE_UNAVAILABLE',
  ],
  resultDownload: ['KIE_OUTPUT_DOWNLOAD_FAILED', 'KIE_OUTPUT_DOWNLOAD_NETWORK_ERROR', 'KIE_OUTPUT_DOWNLOAD_TIMEOUT'],
  resultValidation: ['KIE_RESULT_INVALID', 'ENHANCEMENT_RESULT_INVALID', 'PROVIDER_RESPONSE_INVALID'],
  taskPolling: ['KIE_TASK_POLLING_FAILED', 'KIE_TASK_POLLING_NETWORK_ERROR', 'KIE_TASK_POLLING_TIMEOUT'],
  taskSubmission: ['KIE_TASK_SUBMISSION_FAILED', 'KIE_TASK_SUBMISSION_NETWORK_ERROR', 'KIE_TASK_SUBMISSION_TIMEOUT'],
}

/** The words that providers and the cloud use for the state of a task. */
const STATUS_WORDS: readonly (readonly [MessageKey, string])[] = [
  [
    'common.status.pending',
    'queued pending submitted created waiting_for_capacity waiting_for_service recovering task_prepare_retry task_submission_retry ' +
      'task_status_retry asset_download_retry asset_backup_pending',
  ],
  ['common.status.running', 'running processing generating in_progress polling'],
  ['common.status.completed', 'succeeded success completed complete done'],
  ['common.status.failed', 'failed failure error'],
  ['common.errors.generationCanceled', 'canceled cancelled'],
]

/** Where a generation failed; undefined for codes that tell nothing about it. */
export function localizeGenerationFailureStage(code: string | null | undefined, t: Translate): string | undefined {
  const wanted = code?.trim().toUpperCase() ?? ''
  for (const [stage, codes] of Object.entries(FAILURE_STAGES)) {
    if (codes.includes(wanted)) return t(`canvas.generationTasks.failureStages.${stage as keyof typeof FAILURE_STAGES}`)
  }
  return undefined
}

/** A word that nobody knows is shown as it is. */
export function localizeProviderStatus(status: string, t: Translate): string {
  const word = status
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_')
  const key = STATUS_WORDS.find(([, words]) => words.split(' ').includes(word))?.[0]
  return key ? t(key) : status
}
