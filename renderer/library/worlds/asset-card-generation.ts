import type { ImageGenerationData } from '#schema/canvas/node-data'
import { visibleImageGenerationUrl } from '#schema/canvas/visible-images'
import { toText } from '#schema/record-reading'
import type { WorldAssetGenerationState, WorldAssetImageVersion } from '#schema/records/world'
import {
  type AssetCard,
  type AssetGroups,
  flattenAssetGroups,
  latestAsset,
  resolveStoredImageSubmittedPrompt,
  visibleAssetCardImageUrl,
} from '#interface-rules/world-assets/index'
import {
  canonicalAttachmentMatchesGeneration,
  type ImageGenerationState,
  parseWorldAssetGenerationState,
  reconcileWorldAssetGenerationWithCanonical,
} from './world-asset-generation'

export type AssetGenerationState = ImageGenerationState & ImageGenerationData

/** The prompt of an asset's image, or of the last run for it. */
export interface AssetGenerationPromptDetails {
  prompt: string
  provider: string
  model: string
  taskId: string
  status: ImageGenerationState['status']
  occurredAt: string
  origin: 'canonical_asset' | 'latest_task'
}

/** A run whose result the world already shows reads as complete. */
export function buildWorldAssetImageGenerationById(
  groups: AssetGroups,
  records: readonly WorldAssetGenerationState[],
): Record<string, AssetGenerationState> {
  const byAsset = new Map(records.map((record) => [`${record.worldId}:${record.entityType}:${record.entityId}`, record]))
  return Object.fromEntries(
    flattenAssetGroups(groups).flatMap(({ id, kind, dragData }) => {
      const stored = parseWorldAssetGenerationState(byAsset.get(`${dragData.worldId}:${kind}:${id}`))
      const state = reconcileWorldAssetGenerationWithCanonical(stored, dragData)
      return state ? [[id, state as AssetGenerationState]] : []
    }),
  )
}

export function getAssetGenerationPromptDetails(
  card: AssetCard,
  state: AssetGenerationState | null | undefined,
  version: WorldAssetImageVersion | null | undefined,
): AssetGenerationPromptDetails | null {
  if (version?.source === 'uploaded') return null
  const source = version?.generationSource ?? card.dragData.generationSource
  const stored = resolveStoredImageSubmittedPrompt({ generationPrompt: version?.generationPrompt, generationSource: source })
  if (stored) {
    const image = version ?? latestAsset(card.assets.filter(({ blobHash }) => blobHash === card.previewBlobHash))
    return {
      prompt: stored,
      provider: toText(source.provider),
      model: toText(source.model),
      taskId: toText(source.taskId),
      status: 'complete',
      occurredAt: image?.createdAt ?? card.updatedAt,
      origin: 'canonical_asset',
    }
  }
  if (!state?.prompt.trim() || toText(state.generationRunId).startsWith('world-asset-upload:')) return null
  if (hasImage(card) && !canonicalAttachmentMatchesGeneration(card.dragData, state)) return null
  return {
    prompt: state.prompt.trim(),
    provider: '',
    model: '',
    taskId: toText(state.generationTaskId),
    status: state.status,
    occurredAt: state.completedAt ?? state.failedAt ?? state.startedAt ?? state.queuedAt ?? '',
    origin: 'latest_task',
  }
}

/** The asset's own image, or else what its last run made. */
export function resolveGeneratedAssetImageUrl(
  card: AssetCard | null | undefined,
  state: AssetGenerationState | null | undefined,
): string | null {
  if (card && hasImage(card)) return visibleAssetCardImageUrl(card)
  return state ? visibleImageGenerationUrl(state) : null
}

export function resolveGeneratedAssetImageBlobHash(
  card: AssetCard | null | undefined,
  state: AssetGenerationState | null | undefined,
): string | null {
  if (!resolveGeneratedAssetImageUrl(card, state)) return null
  return (card && hasImage(card) ? card.previewBlobHash : state?.imageBlobHash) ?? null
}

const hasImage = ({ previewBlobHash, previewUrl }: AssetCard) => Boolean(previewBlobHash || previewUrl)
