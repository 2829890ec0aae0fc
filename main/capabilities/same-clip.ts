import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { isUpscaleRun, readMediaRun } from '#schema/canvas/generation-run/index'
import type { VideoGenerationRequest } from '#schema/generation/media-requests'
import type { GeneratedVideoAsset } from '#schema/generation/results'
import { toText } from '#schema/record-reading'
import { isOfInterface, type LocalStore } from '../store'
import { isOpen, isOrderedAtOnce, takeResultOfTask } from './same-order'

type ClipStore = Pick<LocalStore, 'canvas' | 'settings' | 'tasks' | 'subscribe'>

/**
 * The clip that an agent has ordered for the same node within the same moment. Each side then still saw the node free, and what the window
 * saves can cover the agent's order.
 */
export function findSameClip(store: ClipStore, request: VideoGenerationRequest): (() => Promise<GeneratedVideoAsset>) | undefined {
  const { windowId, runId, resumeTaskId, cloudTaskId, cloudRecoveryOnly } = request
  if (!windowId || resumeTaskId || cloudTaskId || cloudRecoveryOnly) return undefined
  const tasks = store.tasks
    .listOpenGenerationTasks()
    .filter((task) => task.kind === 'video' && isOpen(task) && !isOfInterface(task) && task.input.windowId === windowId)
  const projectId = tasks.length > 0 && store.settings.getActiveProjectId()
  const document = projectId ? (store.canvas.peekCanvasDocument(projectId) as CanvasDocument | null) : null
  const run = readMediaRun(document?.windows.find(({ id }) => id === windowId))
  if (run?.kind !== 'video' || isUpscaleRun(run)) return undefined
  const task = tasks.find((one) => isOrderedAtOnce(one, toText(run.state.queuedAt)))
  return task && (async () => (await takeResultOfTask(store, task.id, runId)) as unknown as GeneratedVideoAsset)
}
