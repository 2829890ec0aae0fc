import { createTovanAssetUrl } from '#schema/blob-hash'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { isWorldBound } from '#schema/canvas/generation-run/index'
import { getImageGenerationTaskData, isDesktopMcpGeneration, isGenerationRunning } from '#schema/canvas/generation-state/index'
import { asNode, type ImageGenerationData } from '#schema/canvas/node-data'
import { lookUpWorldAsset } from '#schema/canvas/world-assets/canonical-data'
import { readOrderedImageEdit } from '#schema/generation/image-edits'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, readPresent, toList, toText } from '#schema/record-reading'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import { isOfInterface, type LocalStore, readPicturedAsset } from '../store'
import { isOpen, isOrderedAtOnce, takeResultOfTask } from './same-order'

type PictureStore = Pick<LocalStore, 'canvas' | 'settings' | 'tasks' | 'subscribe' | 'worlds' | 'blobs'>

interface PictureRun {
  windowId: string
  entityId: string
  state: ImageGenerationData
}

/**
 * The picture of an asset that the user is having made. The window stores that in its canvas before it orders anything, and tells the
 * World of it a moment later.
 */
export function findPictureOfUser(store: PictureStore, entityId: string): ImageGenerationData | undefined {
  return listPictureRuns(store).find((run) => run.entityId === entityId)?.state
}

/**
 * The picture that answers an order of the user's canvas in place of another one. An agent may have ordered the same within the same moment.
 * And the asset of what was queued when its project was left may have got a picture since, by another project or in the World itself.
 * What was ordered before answers only an order of the same: who orders anew after changing the words wants another picture.
 */
export function findSamePicture(store: PictureStore, request: ImageGenerationRequest): (() => Promise<GeneratedImageAsset>) | undefined {
  if (!request.windowId || request.resumeTaskId || request.cloudTaskId) return undefined
  const run = listPictureRuns(store).find(({ windowId }) => windowId === request.windowId)
  if (!run || readOrderedImageEdit(run.state) || isRecord(run.state.assetRefinement)) return undefined
  const queuedAt = Date.parse(toText(run.state.queuedAt))
  const tasks = store.tasks
    .listOpenGenerationTasks()
    .filter((task) => isOpen(task) && task.input.runId !== request.runId && readPicturedAsset(task)?.entityId === run.entityId)
  const ofAgent = tasks.find((task) => !isOfInterface(task) && isOrderedAtOnce(task, toText(run.state.queuedAt)))
  if (ofAgent) return () => takePictureOfTask(store, ofAgent.id, request.runId)

  const pictures = listPicturesSince(store, request, queuedAt)
  // An agent's was there to see before, so another one is wanted. What the user no longer waits for elsewhere looks idle, and still comes.
  const answers = (task: LocalGenerationTask) =>
    Date.parse(task.createdAt) > queuedAt || (isOfInterface(task) && isSamePictureOrder(task.input, request))
  const ofOther = pictures && tasks.find((task) => answers(task) && !isOfOpenCanvas(store, task.input))
  if (ofOther) return () => takePictureOfTask(store, ofOther.id, request.runId)
  const made = pictures?.find(({ isCurrent, generationSource }) => {
    const order = isCurrent && store.tasks.getCompletedGenerationTaskOfRun('image', toText(generationSource.generationRunId))
    return isCurrent && !isOfOpenCanvas(store, generationSource) && (!order || answers(order))
  })
  const file = made && store.blobs.getAssetFile(made.blobHash)
  if (!file) return undefined
  const { blobHash, generationSource } = made
  const image = { ...file, imageUrl: createTovanAssetUrl(blobHash), generationSource: { ...generationSource, drawnForTask: made.id } }
  return async () => image as unknown as GeneratedImageAsset
}

const ORDER_FIELDS = ['prompt', 'generationMode', 'cloudModelId', 'localProvider', 'resolution', 'aspectRatio'] as const

/** Whether both would be drawn from the same words and pictures in the same way. A task's input has null for what is absent. */
function isSamePictureOrder(input: JsonRecord, request: ImageGenerationRequest): boolean {
  const [before, now] = [input, { ...request } as JsonRecord].map((order) => [
    ...ORDER_FIELDS.map((field) => order[field] ?? null),
    ...toList(order.referenceImages).map((reference) => readPresent(reference, 'blobHash', 'url')),
  ])
  return isEqual(before, now)
}

/** Nothing for an asset that had a picture when another was ordered: whoever wants it made anew gets that. */
function listPicturesSince({ worlds }: PictureStore, request: ImageGenerationRequest, time: number) {
  const asset = readPicturedAsset({ kind: 'image', input: { ...request } })
  const world = asset && worlds.getWorld(asset.worldId)
  if (!world) return undefined
  const pictures = world.assetImageVersions.filter(({ entityId }) => entityId === asset.entityId)
  const hasPicture = Boolean(lookUpWorldAsset({ ...asset }, world)?.previewBlobHash)
  const isNew = pictures.length > 0 ? pictures.every(({ createdAt }) => Date.parse(createdAt) > time) : !hasPicture
  return isNew ? pictures : undefined
}

/** By the order, or by what the picture tells of it. */
function isOfOpenCanvas({ canvas, settings }: PictureStore, { projectId, windowId }: JsonRecord): boolean {
  const openId = toText(settings.getActiveProjectId())
  return typeof projectId === 'string' ? projectId === openId : typeof windowId === 'string' && canvas.mayHaveNode(openId, windowId)
}

/** The asset has it already: whoever ordered it gives it to the World. */
async function takePictureOfTask(store: PictureStore, taskId: string, runId?: string): Promise<GeneratedImageAsset> {
  const image = (await takeResultOfTask(store, taskId, runId)) as unknown as GeneratedImageAsset
  return { ...image, generationSource: { ...image.generationSource, drawnForTask: taskId } }
}

function listPictureRuns({ canvas, settings }: PictureStore): PictureRun[] {
  const projectId = settings.findOpenProjectId()
  const document = projectId ? (canvas.peekCanvasDocument(projectId) as CanvasDocument | null) : null
  return (document?.windows ?? []).flatMap((node) => {
    const state = getImageGenerationTaskData(node)
    if (!state || !isWorldBound(state) || !isGenerationRunning(state) || isDesktopMcpGeneration(state)) return []
    const entityId = toText(asNode(node, 'world-asset')?.data.entityId ?? state.targetAsset?.entityId)
    return entityId ? { windowId: node.id, entityId, state } : []
  })
}
