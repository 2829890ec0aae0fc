import { TASK_GONE } from '#schema/canvas/generation-state/paid-result'
import type { MediaGenerationRequest } from '#schema/generation/media-requests'
import type { GenerationProgressEvent, GenerationStage, ProgressListener } from '#schema/generation/progress'
import { toRecord } from '#schema/record-reading'
import { isUnknownTask } from '../media-providers'

const BEFORE_THE_TASK: readonly GenerationStage[] = ['uploading_references', 'submitting']

/**
 * Says of a task of the user's own provider, with the failure of its run, that the provider no longer has it. Only the failure's
 * message reaches the interface, which would ask for the task for ever. The cloud says this itself.
 */
export async function tellingOfGoneTask<Result>(
  { generationMode, resumeTaskId, runId, windowId }: MediaGenerationRequest,
  listener: ProgressListener,
  execute: (listener: ProgressListener) => Promise<Result>,
): Promise<Result> {
  if (generationMode === 'cloud') return execute(listener)
  let last: GenerationProgressEvent | undefined
  try {
    return await execute((event) => {
      last = event
      listener(event)
    })
  } catch (error) {
    const { stage = 'polling', taskId = resumeTaskId } = last ?? {}
    if (taskId && isGone(error, stage))
      listener({ runId, windowId, ...last, stage, taskId, providerStatus: TASK_GONE, updatedAt: new Date().toISOString() })
    throw error
  }
}

/** As long as the provider calls the task finished, its result may still arrive, whatever its address answers. */
function isGone(error: unknown, stage: GenerationStage): boolean {
  if (stage === 'downloading') return toRecord(error).code === 'CLOUD_ASSET_DOWNLOAD_NOT_FOUND'
  return !BEFORE_THE_TASK.includes(stage) && isUnknownTask(error)
}
