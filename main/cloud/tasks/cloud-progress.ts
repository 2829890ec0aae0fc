import { extractGenerationErrorDiagnostics } from '#schema/generation/error-diagnostics'
import type { GenerationRun } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import { createProgressEmitter, type ProgressUpdate } from '../../media-submission'

/** The detail is for the log. Only the diagnostics that are found in it travel with the event. */
export type CloudProgress = (report: ProgressUpdate & { errorDetail?: string }) => void

export function createCloudProgress(
  kind: 'image' | 'video' | 'script',
  request: GenerationRun,
  modelId: string | undefined,
  listener?: ProgressListener,
): CloudProgress {
  const log = { event: `cloud_${kind}_generation_progress`, executionMode: 'cloud', route: 'tovan_backend' }
  const emit = createProgressEmitter({ request, provider: 'cloud', modelId, listener, log })
  return ({ errorDetail, ...update }) => {
    if (update.stage === 'failed') {
      const { stage, taskId, errorCode, errorMessage, retryable } = update
      const failure = { errorName: 'CloudGenerationError', errorCode, errorMessage, errorDetail, retryable }
      console.info(JSON.stringify({ ...log, runId: request.runId, stage, taskId, ...failure }))
    }
    const errorDiagnostics = errorDetail ? extractGenerationErrorDiagnostics(errorDetail) : undefined
    emit({ ...update, modelId: update.modelId ?? modelId, ...(errorDiagnostics && { errorDiagnostics }) })
  }
}
