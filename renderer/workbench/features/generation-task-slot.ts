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

interface QueuedRun {
  status?: string | undefined
  queuedAt?: string | undefined
}

export const isLeftQueued = (left: ReadonlyMap<string, string | undefined>, windowId: string, { status, queuedAt }: QueuedRun): boolean =>
  status === 'queued' && left.has(windowId) && left.get(windowId) === queuedAt

export const useIsLeftQueued = (windowId: string, run: QueuedRun): boolean => isLeftQueued(leftQueuedVideos.useValue(), windowId, run)
