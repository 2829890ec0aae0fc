import type { CanvasWindow } from '#schema/canvas/canvas-document'
import {
  awaitsResult,
  getImageGenerationTaskData,
  isDesktopMcpGeneration,
  isGenerationRunning,
} from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import { getWorldAssetIdentity } from '../canvas/world-asset-names'
import { isEqual } from '#schema/is-equal'
import type { GeneratedScript, GeneratedScriptAsset } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import type { WorldBundle } from '#schema/records/world'
import { getLinkedEntityId, patchScriptAssets, preserveCanonicalScriptAssetGenerationStatus } from '../script-state/script-assets'
import {
  type CanonicalSnapshot,
  forgetMissingEntity,
  resolveScriptAssetCanonicalSnapshot,
} from '#schema/canvas/world-assets/canonical-snapshot'

/** The latest image run of each of a world's assets, by the asset's identity. */
export type GenerationsByIdentity = ReadonlyMap<string, ImageGenerationData>

/**
 * Copies into the assets how their pictures stand and what the world says of them. The very script when nothing changes.
 * The bundle is null without a world, and undefined while it is being read.
 */
export function syncScriptAssetStateFromImageWindows(
  script: GeneratedScript,
  windowsById: ReadonlyMap<string, CanvasWindow>,
  bundle: WorldBundle | null | undefined,
  generations: GenerationsByIdentity,
): GeneratedScript {
  return patchScriptAssets(script, (asset) => {
    const latest = findScriptAssetRun(asset, windowsById, bundle, generations)
    // An agent's holds up neither the script's own batch nor its next steps, and no button of the script stops it.
    const run = latest && isDesktopMcpGeneration(latest) && awaitsResult(latest) ? undefined : latest
    const snapshot = bundle && resolveScriptAssetCanonicalSnapshot(asset, bundle)
    const hasImage = snapshot?.hasImage ?? false
    const current = { ...asset, ...(run ? readRun(run, hasImage) : { generationStatus: statusWithoutRun(asset, hasImage) }) }
    const isMissing = bundle !== undefined && !snapshot
    const next = setFields<GeneratedScriptAsset>({
      ...current,
      ...(snapshot && readSnapshot(snapshot)),
      ...(isMissing && forgetMissingEntity(current)),
    })
    return isEqual(next, asset) ? asset : next
  })
}

export function findScriptAssetRun(
  asset: GeneratedScriptAsset,
  windowsById: ReadonlyMap<string, CanvasWindow>,
  bundle: WorldBundle | null | undefined,
  generations: GenerationsByIdentity,
): ImageGenerationData | undefined {
  const worldId = asset.promotedWorldId ?? bundle?.world.id
  const identity = getWorldAssetIdentity({ worldId, entityType: asset.kind, entityId: getLinkedEntityId(asset) })
  return (
    generations.get(identity ?? '') ?? getImageGenerationTaskData(windowsById.get(asset.worldAssetWindowId ?? asset.imageWindowId ?? ''))
  )
}

function readRun(run: ImageGenerationData, hasCanonicalImage: boolean) {
  // The picture of a run that was started for a script counts once it is in the world.
  const isBound = run.scriptAssetBinding !== undefined
  const hasResult = !isBound || (run.status === 'complete' && !run.assetStoreError)
  return {
    generationStatus: preserveCanonicalScriptAssetGenerationStatus(run.status ?? 'idle', hasCanonicalImage),
    generationError: run.generationError,
    ...(hasResult && { imageBlobHash: run.imageBlobHash, imageUrl: run.imageUrl }),
    ...(!isBound && { draftAssetId: run.draftAssetId, draftWorldId: run.draftAssetWorldId ?? run.worldId }),
  }
}

/** A run whose node was deleted never reports its end, and would block the script for good. */
function statusWithoutRun({ generationStatus: status }: GeneratedScriptAsset, hasCanonicalImage: boolean) {
  if (hasCanonicalImage) return 'complete'
  return isGenerationRunning({ status }) ? 'idle' : status
}

function readSnapshot({ worldId, entityId, assetId, name, description, clothing, blobHash, previewUrl, ...snapshot }: CanonicalSnapshot) {
  return {
    name,
    summary: description,
    visualDescription: description,
    ...(clothing !== undefined && { clothing: clothing || undefined }),
    promotedWorldId: worldId,
    promotedEntityId: entityId,
    promotedAssetId: assetId,
    ...(snapshot.hasImage && { imageBlobHash: blobHash, imageUrl: previewUrl }),
    isVoicedNarrator: snapshot.isVoicedNarrator || undefined,
  }
}
