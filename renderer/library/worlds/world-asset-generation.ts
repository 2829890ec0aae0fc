import type { NewWorldAssetGenerationState } from '#bridge/local-store/worlds'
import { setFields } from '#schema/production/set-fields'
import { isOneOf, type JsonRecord, readString, toRecord, toText } from '#schema/record-reading'
import { type CharacterRecord, type SceneRecord, WORLD_ASSET_KINDS, type WorldAssetKind } from '#schema/records/world'

const imageGenerationStatuses = ['idle', 'queued', 'generating', 'complete', 'failed'] as const

/** Where the image generation of a canvas node stands. */
export type ImageGenerationState = JsonRecord & {
  status: (typeof imageGenerationStatuses)[number]
  prompt: string
}

/** What a world holds as an asset's image. */
export interface CanonicalAttachment {
  previewBlobHash?: string | null
  previewUrl?: string | null
  generationSource?: JsonRecord | null
}

/** The asset that a canvas node shows, as far as the node tells. */
export interface WorldAssetIdentity {
  worldId?: string | null
  entityType?: string | null
  entityId?: string | null
}

/** A record that is no such state reads as none. */
export function parseWorldAssetGenerationState(record: { state?: JsonRecord | null } | null | undefined): ImageGenerationState | null {
  const state = record?.state
  return isOneOf(imageGenerationStatuses, state?.status) && typeof state?.prompt === 'string' ? (state as ImageGenerationState) : null
}

/** Null when the node shows no asset of a world. */
export function createWorldAssetGenerationStateInput(node: {
  projectId: string | null
  windowId: string | null
  asset: WorldAssetIdentity
  imageGeneration: ImageGenerationState
}): NewWorldAssetGenerationState | null {
  const { worldId, entityType, entityId } = node.asset
  if (!worldId || !entityId || !isOneOf(WORLD_ASSET_KINDS, entityType)) return null
  const state = serializeWorldAssetGenerationState(node.imageGeneration)
  return { worldId, entityType, entityId, sourceProjectId: node.projectId, sourceWindowId: node.windowId, state }
}

function serializeWorldAssetGenerationState(state: ImageGenerationState): JsonRecord {
  return setFields({ ...state })
}

/**
 * Completes a state whose result the world already shows, so that nothing looks unfinished after the window that ran the
 * generation was closed. Answers the same object when there is nothing to change.
 */
export function reconcileWorldAssetGenerationWithCanonical(
  state: ImageGenerationState | null,
  canonical: CanonicalAttachment,
): ImageGenerationState | null {
  const { previewBlobHash, previewUrl } = canonical
  if (!state || (!previewBlobHash && !previewUrl) || !canonicalAttachmentMatchesGeneration(canonical, state)) return state
  const isSettled =
    state.status === 'complete' &&
    (state.imageBlobHash ?? null) === (previewBlobHash ?? null) &&
    !state.generationError &&
    !state.assetStoreError
  if (isSettled) return state
  return setFields({
    ...state,
    status: 'complete' as const,
    generationStage: 'complete',
    completedAt: state.completedAt || new Date().toISOString(),
    imageBlobHash: previewBlobHash || state.imageBlobHash,
    imageUrl: previewBlobHash ? state.imageUrl : previewUrl || state.imageUrl,
    failedAt: undefined,
    assetStoreError: undefined,
    generationError: undefined,
    generationTaskId: undefined,
    generationProviderStatus: undefined,
    generationPollAttempt: undefined,
  })
}

/**
 * Whether the world's image is the result of that run. While a run goes on, and after it has failed, its node still has the
 * image of the run before, so that only the ids of the run and its task tell.
 */
export function canonicalAttachmentMatchesGeneration(
  { previewBlobHash, generationSource }: CanonicalAttachment,
  state: ImageGenerationState,
): boolean {
  const hasOwnImage = !['queued', 'generating', 'failed'].includes(state.status)
  if (hasOwnImage && previewBlobHash && previewBlobHash === state.imageBlobHash) return true
  const source = toRecord(generationSource)
  const isSame = (id: unknown, stored: unknown) => toText(id) !== '' && toText(id) === stored
  return isSame(source.generationRunId, state.generationRunId) || isSame(source.taskId, state.generationTaskId)
}

export function readWorldAssetDescription(kind: WorldAssetKind, entity: CharacterRecord | SceneRecord): string {
  const { dna, description }: Partial<CharacterRecord & SceneRecord> = entity
  if (kind !== 'character') return description ?? ''
  return [dna?.profile, dna?.visualDescription].find((text) => typeof text === 'string') ?? ''
}

/** From a character's dna, or the metadata of a scene or prop. Null when it isn't known. */
export function readWorldAssetBasePrompt({ imagePrompt, sourcePrompt }: JsonRecord): string | null {
  return [imagePrompt, sourcePrompt].find((text) => typeof text === 'string') ?? null
}

/** The prompt that made an image, as it was sent. */
export function readGenerationPrompt(generationSource: JsonRecord | null | undefined): string | null {
  return readString(generationSource, 'providerPrompt', 'prompt', 'originalPrompt') ?? null
}
