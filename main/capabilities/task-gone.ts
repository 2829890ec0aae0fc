import { TASK_GONE } from '#schema/canvas/generation-state/paid-result'
import type { MediaGenerationRequest } from '#schema/generation/media-requests'
import type { GenerationProgressEvent, GenerationStage, ProgressListener } from '#schema/generation/progress'
import { toRecord } from '#schema/record-reading'

/** Kie's 422 is for a task id that it doesn't know. */
const UNKNOWN_TASK = [404, 410, 422]
const LOST_RESULT = [403, 404, 410]
const BEFORE_THE_TASK: readonly GenerationStage[] = ['uploading_references', 'submitting']
const MAX_CAUSES = 5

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
    if (taskId && isGone(error, stage, resumeTaskId !== undefined))
      listener({ runId, windowId, ...last, stage, taskId, providerStatus: TASK_GONE, updatedAt: new Date().toISOString() })
    throw error
  }
}

/** A result can be late at its address, and counts as lost only for a run that was resumed. */
function isGone(error: unknown, stage: GenerationStage, isResumed: boolean): boolean {
  if (BEFORE_THE_TASK.includes(stage) || (stage === 'downloading' && !isResumed)) return false
  return (stage === 'downloading' ? LOST_RESULT : UNKNOWN_TASK).includes(findStatus(error))
}

function findStatus(error: unknown, depth = 0): number {
  const { status, cause } = toRecord(error)
  if (typeof status === 'number') return status
  return cause && depth < MAX_CAUSES ? findStatus(cause, depth + 1) : 0
}
