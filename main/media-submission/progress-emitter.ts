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
  log?: { event: string; executionMode?: string; route?: string; routeId?: string }
}

/** No paths and no messages: logs are sent to support. */
const LOGGED_FIELDS = [
  'provider',
  'modelId',
  'windowId',
  'runId',
  'stage',
  'taskId',
  'providerStatus',
  'pollAttempt',
  'referenceImageCount',
  'referenceMediaCount',
  'imageBlobHash',
  'videoBlobHash',
  'errorCode',
] as const

export function createProgressEmitter({ request, provider, modelId, listener, log }: EmitterOptions): ProgressEmitter {
  return (update) => {
    const event = { windowId: request.windowId, runId: request.runId, provider, modelId, ...update, updatedAt: new Date().toISOString() }
    if (log) console.info(JSON.stringify({ ...log, ...Object.fromEntries(LOGGED_FIELDS.map((field) => [field, event[field]])) }))
    listener?.(event)
  }
}
