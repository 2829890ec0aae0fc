import { createTovanAssetUrl } from '#schema/blob-hash'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { GeneratedImageAsset } from '#schema/generation/results'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { toText } from '#schema/record-reading'
import { worldAssetKindToGeneratedImageTargetKind } from '#schema/records/canonical-image-role'
import type { MaterializationInput, MaterializationResult } from '#schema/records/generated-world-asset'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import { createEmptyScriptAsset } from '../script-assets/asset-edits'
import { getLinkedEntityId } from '../script-state/script-assets'
import { createWorldAssetNodeData } from '#schema/canvas/world-assets/canonical-data'
import { completeImageRun, type FinishedImageRun, withGeneratedImage } from './generated-image'
import { type FoundScriptAsset, findScriptAsset } from './script-asset-links'
import { placeScriptAssetNode, type ScriptAssetCommit } from './script-asset-node'

/** An image that the user has given a script's asset, and that is in the world already. */
export interface UploadedScriptAsset {
  scriptWindowId: string
  assetId: string
  assetFile: { blobHash: string; previewUrl?: string | undefined; mimeType?: string | undefined; sizeBytes?: number | undefined }
  result: MaterializationResult
}

export type ScriptAssetSource =
  'spreadsheet_asset_audit' | 'script_asset_preparation' | 'script_asset_recovery' | 'script_asset_upload' | 'script_asset_generation'

type UploadRun = ImageGenerationData & { status: 'complete'; prompt: string }

/** The store knows the entity of an earlier attempt by its script and asset, so a repetition makes no second one. */
export function createScriptAssetMaterialization(
  document: CanvasDocument,
  generation: ImageGenerationData,
  image: GeneratedImageAsset,
  source: ScriptAssetSource = 'script_asset_generation',
): MaterializationInput {
  const { scriptAssetBinding: binding, worldId } = generation
  if (!binding || !worldId) throw new Error('Script asset generation requires a bound World.')
  const asset = findScriptAsset(document, binding.scriptWindowId, binding.assetId)?.asset ?? recallAsset(generation)
  if (!asset) throw new Error('The source script asset no longer exists.')
  const facts: MaterializationInput = {
    ...describeScriptAsset(asset),
    worldId,
    entityId: getLinkedEntityId(asset) ?? generation.targetAsset?.entityId,
    imagePrompt: asset.imagePrompt || generation.prompt,
  }
  return withGeneratedImage(facts, image, generation, createScriptAssetProvenance(source, toText(binding.scriptWindowId), asset))
}

/** Of an asset that its script has lost meanwhile. The image is paid for, and the asset's entity can still take it. */
function recallAsset({ scriptAssetBinding, targetAsset }: ImageGenerationData): GeneratedScriptAsset | undefined {
  const { name, entityId } = targetAsset ?? {}
  const kind = WORLD_ASSET_KINDS.find((one) => worldAssetKindToGeneratedImageTargetKind(one) === targetAsset?.kind)
  if (!kind || !name || !entityId) return undefined
  return { ...createEmptyScriptAsset(kind), id: toText(scriptAssetBinding?.assetId), name, promotedEntityId: entityId }
}

/** What an entity is made from. */
export function describeScriptAsset(asset: GeneratedScriptAsset): Omit<MaterializationInput, 'worldId'> {
  return {
    ...subjectOf(asset),
    kind: asset.kind,
    persona: asset.persona,
    aliases: asset.aliases,
    clothing: asset.clothing,
    description: asset.summary || null,
    visualDescription: asset.visualDescription || null,
    imagePrompt: asset.imagePrompt || null,
  }
}

export function createScriptAssetProvenance(source: ScriptAssetSource, scriptWindowId: string, { id, kind }: GeneratedScriptAsset) {
  return { source, scriptWindowId, scriptAssetId: id, scriptAssetKind: kind }
}

/** Null when the run, the script's asset or the entity is no longer there. */
export function commitMaterializedScriptWorldAsset(
  document: CanvasDocument,
  run: FinishedImageRun,
  binding: ImageGenerationData['scriptAssetBinding'],
  result: MaterializationResult,
): ScriptAssetCommit | null {
  const source = document.windows.find(({ id }) => id === run.windowId)
  const completed = completeImageRun(document, run)
  const found = findScriptAsset(document, binding?.scriptWindowId, binding?.assetId)
  const data = found && createWorldAssetNodeData(result.world, found.asset.kind, result.entityId)
  if (!source || !completed || !found || !data) return null
  const asset = linkToEntity(found.asset, run.image, result, 'Materialized from this script asset into the current World.')
  const imageGeneration = { ...completed, generationSource: run.image.generationSource }
  return placeScriptAssetNode(document, { found, asset, source, data: { ...data, imageGeneration } })
}

/** `createNode` makes the node for an asset that has none. */
export function commitUploadedScriptAsset(
  document: CanvasDocument,
  { scriptWindowId, assetId, assetFile, result }: UploadedScriptAsset,
  createNode: (scriptNode: CanvasWindow) => CanvasWindow,
): (ScriptAssetCommit & { generation: UploadRun }) | null {
  const found = findScriptAsset(document, scriptWindowId, assetId)
  const data = found && createWorldAssetNodeData(result.world, found.asset.kind, result.entityId)
  if (!found || !data) return null
  const image = { blobHash: assetFile.blobHash, imageUrl: assetFile.previewUrl }
  const asset = linkToEntity(found.asset, image, result, 'Materialized from an uploaded script asset image.')
  const source = findAssetNode(document, found) ?? createNode(found.scriptNode)
  return { ...placeScriptAssetNode(document, { found, asset, source, data }), generation: describeUpload(asset, assetFile) }
}

function findAssetNode({ windows }: CanvasDocument, { asset }: FoundScriptAsset): CanvasWindow | undefined {
  return windows.find(({ id }) => id === asset.worldAssetWindowId) ?? windows.find(({ id }) => id === asset.imageWindowId)
}

function linkToEntity(
  asset: GeneratedScriptAsset,
  image: { blobHash: string; imageUrl: string | undefined },
  { entityId, assetId, world }: MaterializationResult,
  reason: string,
): GeneratedScriptAsset {
  return {
    ...asset,
    imageWindowId: undefined,
    draftAssetId: undefined,
    draftWorldId: undefined,
    imageBlobHash: image.blobHash,
    imageUrl: image.imageUrl,
    generationStatus: 'complete',
    generationError: undefined,
    promotedWorldId: world.world.id,
    promotedEntityId: entityId,
    promotedAssetId: assetId ?? undefined,
    worldMatch: asset.worldMatch?.entityId === entityId ? asset.worldMatch : { entityId, confidence: 1, reason },
  }
}

/** An upload counts as a finished run, so that no older run of the entity is shown in its place. */
function describeUpload(asset: GeneratedScriptAsset, file: UploadedScriptAsset['assetFile']): UploadRun {
  const now = new Date().toISOString()
  return {
    worldId: asset.promotedWorldId,
    prompt: asset.imagePrompt || asset.visualDescription || asset.summary || asset.name,
    aspectRatioId: '16:9',
    generationMode: 'local_byok',
    status: 'complete',
    generationStage: 'complete',
    ...{ queuedAt: now, startedAt: now, completedAt: now },
    generationRunId: `script-asset-upload:${asset.id}:${now}`,
    imageBlobHash: file.blobHash,
    imageMimeType: file.mimeType,
    imageSizeBytes: file.sizeBytes,
    imageUrl: file.previewUrl ?? createTovanAssetUrl(file.blobHash),
    targetAsset: createScriptAssetTarget(asset),
  }
}

export function createScriptAssetTarget(asset: GeneratedScriptAsset): ImageGenerationData['targetAsset'] {
  const kind = worldAssetKindToGeneratedImageTargetKind(asset.kind)
  return { ...subjectOf(asset), kind, entityId: asset.promotedEntityId, description: asset.summary, attachToWorld: true }
}

function subjectOf({ name, gender, subjectForm, species, voiceDirection }: GeneratedScriptAsset) {
  return { name, gender, subjectForm, species, voiceDirection: voiceDirection && { ...voiceDirection } }
}
