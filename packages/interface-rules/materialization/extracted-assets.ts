import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import {
  canFetchPaidResult,
  getImageGenerationTaskData,
  hasPendingAssetMaterialization,
  isGenerationRunning,
} from '#schema/canvas/generation-state/index'
import { asNode, type ImageGenerationData } from '#schema/canvas/node-data'
import { getWorldAssetIdentity } from '../canvas/world-asset-names'
import { isOneOf, isRecord, type JsonRecord, toList } from '#schema/record-reading'
import type { WorldAssetKind } from '#schema/records/world'
import { NOVEL_ASSET_KINDS, type NovelAssetCandidate, type NovelAssetKind } from '#schema/scripts/assets/novel-asset-candidate'

/** An asset that was found in a text node's story, and what has become of it. */
export interface ExtractedAsset extends NovelAssetCandidate {
  /** The world that the story was read against. */
  extractionWorldId?: string | undefined
  preparationStatus?: 'preparing' | 'queued' | 'complete' | 'failed' | undefined
  preparationError?: string | undefined
  worldId?: string
  worldEntityId?: string
  worldAssetWindowId?: string
  queuedAt?: string | undefined
  imageWindowId?: string | undefined
}

export const ENTITY_TYPES: Record<NovelAssetKind, WorldAssetKind> = { character_sheet: 'character', scene_ref: 'scene', prop_ref: 'prop' }

export function readExtractedAssets(window: CanvasWindow | undefined): ExtractedAsset[] {
  const stored = toList(asNode(window, 'text-editor')?.data.extractedAssets)
  return stored.filter((asset): asset is ExtractedAsset => isRecord(asset) && isOneOf(NOVEL_ASSET_KINDS, asset.kind))
}

export function findExtractedAsset(document: CanvasDocument, textWindowId: string, assetId: string): ExtractedAsset | undefined {
  return readExtractedAssets(document.windows.find(({ id }) => id === textWindowId)).find(({ id }) => id === assetId)
}

/** Changes one asset of the list as it is now, which others write to as well. */
export function patchExtractedAsset(window: CanvasWindow, assetId: string, patch: Partial<ExtractedAsset>): CanvasWindow {
  const assets = readExtractedAssets(window)
  if (!assets.some(({ id }) => id === assetId)) return window
  const extractedAssets = assets.map((asset) => (asset.id === assetId ? { ...asset, ...patch } : asset))
  return { ...window, data: { ...window.data, extractedAssets }, updatedAt: new Date().toISOString() }
}

/** What the asset's button does or says. An image that nothing works on any more can be asked for again. */
export function resolveExtractedAssetStep(
  asset: ExtractedAsset,
  windows: readonly CanvasWindow[],
): 'prepareAsset' | 'retry' | 'queued' | 'prepared' {
  if (asset.preparationStatus === 'complete' && asset.worldAssetWindowId) return 'prepared'
  const run = getImageGenerationTaskData(windows.find(({ id }) => id === asset.worldAssetWindowId)) ?? {}
  // The node's own retry may have started it again, which must not be paid twice.
  if (isGenerationRunning(run)) return 'queued'
  // Not every run reports to this asset: one that was recovered after a restart doesn't, nor one of an earlier extraction.
  if (run.status === 'complete' && !run.assetStoreError) return 'prepared'
  if (asset.preparationStatus === 'failed') return 'retry'
  if (!asset.worldAssetWindowId) return 'prepareAsset'
  return run.status === 'complete' ? 'queued' : 'retry'
}

/** The node for which an image of this entity is being made, or is paid for and has only to be fetched or saved. */
export function findPaidAssetNode(entity: JsonRecord, windows: readonly CanvasWindow[]): CanvasWindow | undefined {
  const identity = getWorldAssetIdentity(entity)
  const nodes = windows.filter((window) => window.type === 'world-asset' && getWorldAssetIdentity(window.data) === identity)
  const findByRun = (holds: (run: ImageGenerationData) => boolean) => nodes.find((node) => holds(getImageGenerationTaskData(node) ?? {}))
  return findByRun(isGenerationRunning) ?? findByRun((run) => hasPendingAssetMaterialization(run) || canFetchPaidResult(run))
}
