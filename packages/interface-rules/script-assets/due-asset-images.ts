import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import {
  getImageGenerationTaskData,
  hasPendingAssetMaterialization,
  isGenerationRunning,
  readTaskStanding,
} from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { normalizeNameKey } from '#schema/entity-names'
import type { CloudImageModel } from '#schema/generation/cloud-account'
import { resolveAvailableCloudAssetImageModelId } from '#schema/generation/cloud-model-choice'
import { estimateImageRun } from '#schema/generation/run-estimates'
import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import type { WorldBundle } from '#schema/records/world'
import {
  DEFAULT_SCRIPT_ASSET_BATCH_IMAGE_RESOLUTION,
  isAssetGenerated,
  resolveScriptAssetImageResolution,
} from '../script-state/script-assets'
import { findScriptAssetRun, type GenerationsByIdentity } from './asset-state-sync'
import { findScriptAssetGenerationWindow } from '#schema/canvas/asset-windows'
import { findAssetEntityId, linkPreparedAsset } from './prepare-identities'

export interface DueAssetImage {
  asset: GeneratedScriptAsset
  /** The last run that was started for the asset. */
  previous: ImageGenerationData | undefined
  /** The node of a run whose picture is paid for, and only has to be fetched or saved. */
  paidWindowId: string | undefined
}

export interface AssetImageSurroundings {
  scriptWindowId: string
  windows: readonly CanvasWindow[]
  /** Without one every asset is new. */
  bundle: WorldBundle | null
  generations: GenerationsByIdentity
}

/**
 * The pictures that these assets without one are due, also before they have their entities. Nothing is bought twice: not for
 * two assets of one entity, not while a run goes on elsewhere, and not when the picture only has to be fetched or saved.
 */
export function listDueAssetImages(
  assets: readonly GeneratedScriptAsset[],
  { scriptWindowId, windows, bundle, generations }: AssetImageSurroundings,
): DueAssetImage[] {
  const listed = new Set<string>()
  return assets.flatMap((given) => {
    const entityId = bundle && findAssetEntityId(given, bundle)
    const asset = entityId ? linkPreparedAsset(given, bundle, entityId) : given
    const subject = entityId ?? `${asset.kind}:${normalizeNameKey(asset.name)}`
    if (listed.has(subject) || (entityId && isAssetGenerated(asset))) return []
    listed.add(subject)
    const bound = findScriptAssetGenerationWindow(windows, scriptWindowId, asset)
    const previous = getImageGenerationTaskData(bound)
    const elsewhere = entityId ? findScriptAssetRun(asset, indexWindows(windows), bundle, generations) : undefined
    if ([previous, elsewhere].some((run) => run && isGenerationRunning(run))) return []
    const isPaid = previous && (hasPendingAssetMaterialization(previous) || readTaskStanding(previous) === 'taken')
    // What may have been paid for is ordered again only by the user, at its own node.
    if (!isPaid && [previous, elsewhere].some((run) => run && readTaskStanding(run) !== 'settled')) return []
    return [{ asset, previous, paidWindowId: isPaid ? bound?.id : undefined }]
  })
}

/** What the cloud takes for them. Nothing while one of them has no price. */
export function priceDueAssetImages(due: readonly DueAssetImage[], models: readonly CloudImageModel[] = []): number | undefined {
  const modelId = resolveAvailableCloudAssetImageModelId(models)
  const model = models.find(({ id, available }) => available && id === modelId)
  let credits = 0
  for (const { previous, paidWindowId } of due) {
    if (paidWindowId) continue
    const resolution = resolveScriptAssetImageResolution(DEFAULT_SCRIPT_ASSET_BATCH_IMAGE_RESOLUTION, previous?.imageResolution)
    const estimate = model && estimateImageRun(model, resolution)
    if (!estimate) return undefined
    credits += estimate.credits
  }
  return credits
}
