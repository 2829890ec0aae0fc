import { randomUUID } from 'node:crypto'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { cutAtClause } from '#schema/clauses'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import { getConnectedImageReferenceInputs, readNodeUploads, toManualReferenceInputs } from '#schema/canvas/generation-inputs/index'
import { asNode } from '#schema/canvas/node-data'
import { recordReplacedWork } from '#schema/canvas/replaced-work/index'
import { readLatestFormat } from '#schema/canvas/script-videos/storyboard-format'
import { getDefaultAspectRatioId, getMediaAspectRatioOption } from '#schema/generation/media-aspect-ratios'
import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import { IMAGE_RESOLUTION_IDS } from '#schema/generation/resolutions'
import { setFields } from '#schema/production/set-fields'
import { findNonOverlappingAssetNames } from '#schema/prompts/mentions/asset-name-search'
import { type JsonRecord, readEnum, readString, toRecord, toText } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import type { ImageToolRequest } from '../generation/request-schemas'
import { findShot } from '../lookups'
import { readEpisodeFormat } from './episode-format'
import { findWindow, type LoadedCanvas, type NodeTarget, placeNewWindow, requireCanvas } from './project-canvas'
import { assertNotTheUsers, queueOnNode } from './task-node'

interface ImageDestination {
  projectId?: string
  shotId?: string
  canvasWindowId?: string
  generationSource?: JsonRecord
  targetAsset?: { entityId?: string }
}

/**
 * The node that will show an image, which may not exist yet. Nothing for a request that belongs to no project, or for the picture of an asset
 * that has its own node there, which shows it.
 */
export function resolveMcpImageCanvasTarget(store: LocalStore, request: ImageDestination): NodeTarget | undefined {
  const { generationSource: source, shotId } = request
  const named = request.projectId ?? readString(source, 'projectId')
  const ofShot = findShot(store, shotId)?.episode.projectId
  if (named && ofShot && named !== ofShot) throw new Error(`Image canvas project ${named} does not match Shot ${shotId} project ${ofShot}.`)
  const projectId = named ?? ofShot ?? (source?.contextMode === 'isolated' ? null : store.settings.findOpenProjectId())
  const windowId = request.canvasWindowId ?? readString(source, 'canvasWindowId', 'windowId')
  if (!projectId) {
    if (windowId) throw new Error('canvasWindowId requires projectId, a Shot project, or an active desktop project.')
    return undefined
  }
  const canvas = requireCanvas(store, projectId)
  findImageNode(canvas, windowId)
  if (!windowId && showsAsset(canvas.document, request.targetAsset?.entityId)) return undefined
  return { projectId, windowId: windowId ?? `mcp_image_${randomUUID()}` }
}

const showsAsset = ({ windows }: CanvasDocument, entityId: string | undefined) =>
  entityId !== undefined && windows.some((window) => asNode(window, 'world-asset')?.data.entityId === entityId)

/** What an order for a node leaves open is the node's own, as when its user orders. The sheet of an asset is made by the World alone. */
export function completeFromNode(store: LocalStore, request: ImageToolRequest, target: NodeTarget | undefined): ImageToolRequest {
  const { document } = target ? requireCanvas(store, target.projectId) : {}
  if (!document || request.targetAsset) return request
  const node = findWindow(document, target?.windowId)
  if (!node)
    return setFields<ImageToolRequest>({ ...request, aspectRatio: request.aspectRatio ?? readFormatAround(store, document, request) })
  const { data } = node
  const inputs = [...getConnectedImageReferenceInputs(node.id, document), ...toManualReferenceInputs(readNodeUploads(data), node.id)]
  return setFields<ImageToolRequest>({
    ...request,
    prompt: request.prompt || toText(data.prompt),
    resolution: request.resolution ?? readEnum(data, IMAGE_RESOLUTION_IDS, 'imageResolution'),
    aspectRatio: request.aspectRatio ?? getMediaAspectRatioOption(data.aspectRatioId)?.id ?? getDefaultAspectRatioId(node.type),
    referenceImages: request.referenceImages ?? (inputs.length > 0 ? inputs : undefined),
  })
}

/** A new picture is as the clips that it may be for. */
function readFormatAround(store: LocalStore, document: CanvasDocument, { shotId }: ImageToolRequest) {
  const { episode } = findShot(store, shotId) ?? {}
  return episode ? readEpisodeFormat(store, document, episode) : readLatestFormat(document.windows)
}

/** Creates the node, or takes it over. Its picture stays until the new one is there. */
export function ensureMcpImageCanvasWindow(
  store: LocalStore,
  { projectId, windowId }: NodeTarget,
  request: ImageGenerationRequest,
  taskId: string,
) {
  const canvas = requireCanvas(store, projectId)
  const node = findImageNode(canvas, windowId) ?? {
    ...placeNewWindow(canvas.document, 'image-generation', request.aspectRatio),
    id: windowId,
  }
  const source = request.generationSource ?? {}
  const assetTarget = toRecord(source.worldAssetTarget)
  // The panel composes the prompt anew for each picture, but an asset's sheet only tools can write.
  const prompt = (source.worldAssetTarget ? undefined : readString(source, 'originalPrompt')) ?? request.prompt
  const aspectRatioId = request.aspectRatio ?? readString(node.data, 'aspectRatioId') ?? '16:9'
  const { generationMode, cloudModelId, resolution: imageResolution } = request
  const ordered = { prompt, aspectRatioId, imageResolution, generationMode, cloudModelId }
  queueOnNode(store, canvas, { ...node, title: node.title || createImageTitle(request, canvas.document) }, taskId, {
    ...ordered,
    ...recordReplacedWork(node.type, node.data, { ...node.data, ...ordered }),
    worldId: source.worldId,
    generationAspectRatioId: aspectRatioId,
    generationCloudModelId: request.cloudModelId,
    localModelId: request.localModelId,
    targetAsset: {
      kind: request.targetKind ?? assetTarget.kind ?? 'shot_concept',
      entityId: assetTarget.entityId,
      name: assetTarget.label,
      attachToWorld: source.worldAssetTarget !== undefined,
    },
    generationStage: 'submitting',
    generationSource: { source: 'mcp_image_generation', ...source, projectId, canvasWindowId: windowId, mcpTaskId: taskId },
  })
}

function findImageNode({ document }: LoadedCanvas, windowId: string | undefined) {
  const node = findWindow(document, windowId)
  if (node && node.type !== 'image-generation') throw new Error(`Canvas window ${windowId} is not an image-generation node.`)
  assertNotTheUsers(node, 'Target node already has an active task.')
  return node
}

/** Whom or what it shows, of those whom the prompt mentions. Called exactly like an asset, it would be another picture of that one. */
function createImageTitle(
  { generationSource: source, prompt, referenceImages = [] }: ImageGenerationRequest,
  { windows }: CanvasDocument,
): string {
  const label = readString(source?.worldAssetTarget, 'label')
  if (label) return label
  const words = readString(source, 'originalPrompt', 'sourceWindowTitle') ?? prompt
  const names = [...new Set(referenceImages.flatMap(({ referenceName }) => referenceName ?? []))]
  const mentions = findNonOverlappingAssetNames(words, names).filter(({ explicit }) => explicit)
  const shown = [...new Set(mentions.sort((one, other) => one.start - other.start).map((mention) => mention.label))]
  if (shown.length === 0) return createMediaTitle(words)
  const taken = [...names, ...windows.map(({ title }) => title)].map((name) => ({ id: name, name }))
  return createUniqueNumberedEntityName(createMediaTitle(shown.join(' · ')), taken)
}

/** What the prompt begins with. */
export const createMediaTitle = (prompt: string) => cutAtClause(prompt.replace(/\s+/g, ' ').trim(), 40).replace(/\s*[·,;:.。–-]+$/u, '')
