import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { isUpscaleRun, readMediaRun } from '#schema/canvas/generation-run/index'
import { readOrderedImageEdit } from '#schema/generation/image-edits'
import type { MediaGenerationRequest } from '#schema/generation/media-requests'
import { toText } from '#schema/record-reading'
import { isOfInterface, type LocalStore } from '../store'
import { isOpen, isOrderedAtOnce, takeResultOfTask } from './same-order'

type NodeStore = Pick<LocalStore, 'canvas' | 'settings' | 'tasks' | 'subscribe'>

/**
 * What an agent has ordered for the same node within the same moment. Each side then still saw the node free, and what the window saves can
 * cover the agent's order.
 */
export function findSameNodeOrder<Result>(
  store: NodeStore,
  kind: 'image' | 'video',
  { windowId, runId, resumeTaskId, cloudTaskId, cloudRecoveryOnly }: MediaGenerationRequest & { cloudRecoveryOnly?: boolean },
): (() => Promise<Result>) | undefined {
  if (!windowId || resumeTaskId || cloudTaskId || cloudRecoveryOnly) return undefined
  const tasks = store.tasks
    .listOpenGenerationTasks()
    .filter((task) => task.kind === kind && isOpen(task) && !isOfInterface(task))
    .filter(({ input }) => input.windowId === windowId || input.canvasWindowId === windowId)
  const projectId = tasks.length > 0 && store.settings.findOpenProjectId()
  const document = projectId ? (store.canvas.peekCanvasDocument(projectId) as CanvasDocument | null) : null
  const run = readMediaRun(document?.windows.find(({ id }) => id === windowId))
  if (run?.kind !== kind || isUpscaleRun(run) || readOrderedImageEdit(run.state)) return undefined
  const task = tasks.find((one) => isOrderedAtOnce(one, toText(run.state.queuedAt)))
  return task && (async () => (await takeResultOfTask(store, task.id, runId)) as Result)
}
