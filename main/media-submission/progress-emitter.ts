import type { GenerationRun } from '#schema/generation/media-requests'
import type { GenerationProgressEvent, GenerationProvider, ProgressListener } from '#schema/generation/progress'

/** The stage, and the fields of the moment. */
export type ProgressUpdate = Omit<GenerationProgressEvent, 'updatedAt'>
export type ProgressEmitter = (update: ProgressUpdate) => void

interface EmitterOptions {
  request: GenerationRun
  provider: GenerationProvider
  modelId?: string
  listener?: ProgressListener
  /** The name of the route's log lines, such as "kie_video_generation_progress", and what else they carry. */
  log?: { event: string; executionMode?: string; route?: string }
}

export function createProgressEmitter({ request, provider, modelId, listener, log }: EmitterOptions): ProgressEmitter {
  return (update) => {
    const event = { windowId: request.windowId, runId: request.runId, provider, modelId, ...update, updatedAt: new Date().toISOString() }
    const { windowId, runId, stage, taskId, errorCode } = event
    if (log) console.info(JSON.stringify({ ...log, windowId, runId, modelId: event.modelId, stage, taskId, errorCode }))
    listener?.(event)
  }
}
