import type { ReactElement } from 'react'
import { createFeatureState } from './feature-state'
import { createSlot } from './slot'

/** The run of a node. With a run id, nothing happens to a later run. */
export interface GenerationTaskReference {
  kind: 'image' | 'video' | 'script'
  windowId: string
  runId?: string | undefined
}

/** Both tell the user themselves how it went. */
export interface GenerationTaskControl {
  retryGenerationTask: (task: GenerationTaskReference) => unknown
  stopQueuedGenerationTask: (task: GenerationTaskReference) => Promise<unknown>
}

export const generationTaskSlot = createSlot<GenerationTaskControl>()

/** Stands in the project's header. */
export const taskMonitorSlot = createSlot<ReactElement>()

/** The videos that were found queued when the project was opened, and that nothing will start: `queuedAt` by node id. */
export const leftQueuedVideos = createFeatureState<ReadonlyMap<string, string | undefined>>(new Map())

export function useIsLeftQueued(
  windowId: string,
  { status, queuedAt }: { status?: string | undefined; queuedAt?: string | undefined },
): boolean {
  const videos = leftQueuedVideos.useValue()
  return status === 'queued' && videos.has(windowId) && videos.get(windowId) === queuedAt
}
