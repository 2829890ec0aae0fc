import { setFields } from '#schema/production/set-fields'
import { readString, toRecord } from '#schema/record-reading'
import { worldAssetKindToGeneratedImageTargetKind } from '#schema/records/canonical-image-role'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import { WORLD_ASSET_KINDS, type WorldAssetGenerationState } from '#schema/records/world'

type PicturedAsset = Pick<WorldAssetGenerationState, 'worldId' | 'entityType' | 'entityId'>

/** The asset of a World whose picture an agent's task makes. The interface tells the World itself of its own runs. */
export function readPicturedAsset(task: LocalGenerationTask | null): PicturedAsset | undefined {
  if (task?.kind !== 'image') return undefined
  const { worldId, worldAssetTarget } = toRecord(task.input.generationSource)
  const { kind, entityId } = toRecord(worldAssetTarget)
  const entityType = WORLD_ASSET_KINDS.find((candidate) => worldAssetKindToGeneratedImageTargetKind(candidate) === kind)
  return entityType && typeof worldId === 'string' && typeof entityId === 'string' ? { worldId, entityType, entityId } : undefined
}

/** An agent's open task as its asset shows it. What a service has made, and is still to be fetched, is paid for. */
export function describePictureRun(task: LocalGenerationTask): WorldAssetGenerationState | undefined {
  const asset = readPicturedAsset(task)
  if (!asset) return undefined
  const { id, input, status, createdAt, startedAt, updatedAt, providerTaskId, error } = task
  const interrupted = {
    status: 'failed',
    generationError: error,
    generationProviderTaskId: providerTaskId,
    generationProviderStatus: 'submitted',
  }
  return {
    ...asset,
    sourceProjectId: readString(input, 'projectId') ?? null,
    sourceWindowId: readString(input, 'canvasWindowId') ?? null,
    state: setFields({
      prompt: readString(input, 'prompt') ?? '',
      generationRunId: id,
      generationTaskId: id,
      generationOwner: 'desktop_mcp',
      generationMode: input.generationMode,
      queuedAt: createdAt,
      startedAt: startedAt ?? undefined,
      ...(status === 'failed' ? interrupted : { status: status === 'queued' ? 'queued' : 'generating' }),
    }),
    updatedAt,
  }
}
