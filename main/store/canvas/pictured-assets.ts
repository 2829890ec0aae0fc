import { setFields } from '#schema/production/set-fields'
import { readString, toRecord } from '#schema/record-reading'
import { worldAssetKindToGeneratedImageTargetKind } from '#schema/records/canonical-image-role'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import { WORLD_ASSET_KINDS, type WorldAssetGenerationState } from '#schema/records/world'

type PicturedAsset = Pick<WorldAssetGenerationState, 'worldId' | 'entityType' | 'entityId'>

/** The asset of a World whose picture a task makes. */
export function readPicturedAsset(task: Pick<LocalGenerationTask, 'kind' | 'input'> | null): PicturedAsset | undefined {
  if (task?.kind !== 'image') return undefined
  const source = toRecord(task.input.generationSource)
  // The asset editor names it in its own way.
  const { worldId = source.worldId, kind, entityId } = toRecord(source.assetEditorTarget ?? source.worldAssetTarget)
  const entityType = WORLD_ASSET_KINDS.find(
    (candidate) => candidate === kind || worldAssetKindToGeneratedImageTargetKind(candidate) === kind,
  )
  return entityType && typeof worldId === 'string' && typeof entityId === 'string' ? { worldId, entityType, entityId } : undefined
}

/** Whether the user has ordered it on a canvas. */
export const isOfInterface = ({ input }: Pick<LocalGenerationTask, 'input'>): boolean => input.surface === 'desktop_ui'

/** An open task as its asset shows it. What a service has made, and is still to be fetched, is paid for. */
export function describePictureRun(task: LocalGenerationTask): WorldAssetGenerationState | undefined {
  const asset = readPicturedAsset(task)
  if (!asset) return undefined
  return isOfInterface(task) ? describeRunOfCanvas(task, asset) : describeRunOfAgent(task, asset)
}

/** For a canvas that hasn't told its World of it, or was deleted since. */
function describeRunOfCanvas({ input, createdAt, startedAt, updatedAt }: LocalGenerationTask, asset: PicturedAsset) {
  const state = {
    prompt: readString(input, 'prompt') ?? '',
    status: 'generating',
    generationRunId: input.runId,
    generationMode: input.generationMode,
    queuedAt: createdAt,
    startedAt: startedAt ?? undefined,
  }
  return { ...asset, sourceProjectId: null, sourceWindowId: readString(input, 'windowId') ?? null, state: setFields(state), updatedAt }
}

function describeRunOfAgent(task: LocalGenerationTask, asset: PicturedAsset): WorldAssetGenerationState {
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
