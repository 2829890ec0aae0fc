import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { isWorldBound } from '#schema/canvas/generation-run/index'
import { getImageGenerationTaskData, isDesktopMcpGeneration, isGenerationRunning } from '#schema/canvas/generation-state/index'
import { asNode, type ImageGenerationData } from '#schema/canvas/node-data'
import { readOrderedImageEdit } from '#schema/generation/image-edits'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { isRecord, toText } from '#schema/record-reading'
import { CLOUD_TASK_RECOVERY_REQUIRED, type LocalGenerationTask } from '#schema/records/generation-task'
import { type LocalStore, readPicturedAsset } from '../store'

type PictureStore = Pick<LocalStore, 'canvas' | 'settings' | 'tasks' | 'subscribe'>

interface PictureRun {
  windowId: string
  entityId: string
  state: ImageGenerationData
}

/** An order shows to the other side a moment later. Whoever orders the same after that has seen it, and wants another picture. */
const SHOWN_AFTER_MS = 3000

/**
 * The picture of an asset that the user is having made. The window stores that in its canvas before it orders anything, and tells the
 * World of it a moment later.
 */
export function findPictureOfUser(store: PictureStore, entityId: string): ImageGenerationData | undefined {
  return listPictureRuns(store).find((run) => run.entityId === entityId)?.state
}

/** The task with which an agent has ordered the picture of an asset when neither that nor the user's order could know of the other. */
export function findPictureOfAgent(store: PictureStore, request: ImageGenerationRequest): LocalGenerationTask | undefined {
  if (!request.windowId || request.resumeTaskId || request.cloudTaskId) return undefined
  const tasks = store.tasks.listOpenGenerationTasks().filter((task) => isOpen(task) && readPicturedAsset(task))
  const run = tasks.length > 0 && listPictureRuns(store).find(({ windowId }) => windowId === request.windowId)
  if (!run || readOrderedImageEdit(run.state) || isRecord(run.state.assetRefinement)) return undefined
  const queuedAt = Date.parse(toText(run.state.queuedAt))
  const isUnseen = ({ createdAt }: LocalGenerationTask) => Math.abs(Date.parse(createdAt) - queuedAt) < SHOWN_AFTER_MS
  return tasks.find((task) => readPicturedAsset(task)?.entityId === run.entityId && isUnseen(task))
}

const runsThatWaitForAgents = new Set<string>()

/** Whether a run of the user's makes nothing itself. An agent that waited for it would wait for itself. */
export const waitsForAgent = (runId: string): boolean => runsThatWaitForAgents.has(runId)

/** Waits for that picture, which is paid for once. */
export async function takePictureOfAgent(store: PictureStore, taskId: string, runId = ''): Promise<GeneratedImageAsset> {
  runsThatWaitForAgents.add(runId)
  try {
    return await waitForPicture(store, taskId)
  } finally {
    runsThatWaitForAgents.delete(runId)
  }
}

async function waitForPicture(store: PictureStore, taskId: string): Promise<GeneratedImageAsset> {
  for (;;) {
    const task = store.tasks.getGenerationTask(taskId)
    if (task?.result) {
      const image = task.result as unknown as GeneratedImageAsset
      return { ...image, generationSource: { ...image.generationSource, drawnForTask: taskId } }
    }
    const isComing = task && (isOpen(task) || task.error === CLOUD_TASK_RECOVERY_REQUIRED)
    if (!isComing) throw new Error(task?.error ?? '[GENERATION_TASK_CANCELED] The agent that had this picture made has stopped.')
    await new Promise<void>((resolve) => {
      const stop = store.subscribe(({ scope }) => {
        if (scope !== 'generation_tasks') return
        stop()
        resolve()
      })
    })
  }
}

const isOpen = ({ status }: LocalGenerationTask) => status === 'queued' || status === 'running'

function listPictureRuns({ canvas, settings }: PictureStore): PictureRun[] {
  const projectId = settings.getActiveProjectId()
  const document = projectId ? (canvas.peekCanvasDocument(projectId) as CanvasDocument | null) : null
  return (document?.windows ?? []).flatMap((node) => {
    const state = getImageGenerationTaskData(node)
    if (!state || !isWorldBound(state) || !isGenerationRunning(state) || isDesktopMcpGeneration(state)) return []
    const entityId = toText(asNode(node, 'world-asset')?.data.entityId ?? state.targetAsset?.entityId)
    return entityId ? { windowId: node.id, entityId, state } : []
  })
}
