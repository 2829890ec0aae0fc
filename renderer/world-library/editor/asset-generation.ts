import type { ImageGenerationRequest } from '#schema/generation/media-requests'
import { failureMessage } from '#schema/generation/technical-message'
import { setFields } from '#schema/production/set-fields'
import type { AssetCard } from '#interface-rules/world-assets/index'
import { listStoredWorldAssetGenerationStates, upsertStoredWorldAssetGenerationState } from '../../library/worlds/stored-worlds'
import type { ImageGenerationState } from '../../library/worlds/world-asset-generation'

/** Makes it a run that the main process brings to its end alone: it stores the progress and gives the asset the picture. */
export function addressToAsset(request: ImageGenerationRequest, { kind, id, dragData }: AssetCard): ImageGenerationRequest {
  const assetEditorTarget = { worldId: dragData.worldId, kind, entityId: id }
  return { ...request, generationSource: { ...request.generationSource, assetEditorTarget } }
}

/** Stored before the request is sent. It holds the whole request, from which a run is resumed after a restart. */
export function createQueuedState(request: ImageGenerationRequest, asset: AssetCard, queuedAt: string): ImageGenerationState {
  return setFields({
    worldId: asset.dragData.worldId,
    prompt: request.prompt,
    aspectRatioId: request.aspectRatio,
    generationMode: request.generationMode,
    imageResolution: request.resolution,
    cloudModelId: request.cloudModelId,
    status: 'queued' as const,
    queuedAt,
    generationRunId: request.runId,
    generationStage: 'submitting',
    assetRefinement: request.generationSource?.assetRefinement,
    targetAsset: { kind: request.targetKind, entityId: asset.id, name: asset.name, description: asset.description, attachToWorld: true },
    generationSource: request.generationSource,
    assetEditorRequest: request,
  })
}

/**
 * A request that the main process refuses leaves its state queued, and the asset would look busy until the next start.
 * The end is no news when the user has stopped the run, or when the main process goes on following its task.
 */
export async function settleRejectedRun(asset: AssetCard, runId: string, error: unknown): Promise<{ isNews: boolean }> {
  const records = await listStoredWorldAssetGenerationStates(asset.dragData.worldId)
  const record = records.find(({ entityId, state }) => entityId === asset.id && state.generationRunId === runId)
  if (record?.state.status === 'queued') {
    const { worldId, entityType, entityId } = record
    const state = { ...record.state, status: 'failed', failedAt: new Date().toISOString(), generationError: failureMessage(error) }
    await upsertStoredWorldAssetGenerationState({ worldId, entityType, entityId, state })
  }
  return { isNews: !record || record.state.status === 'queued' || record.state.status === 'failed' }
}
