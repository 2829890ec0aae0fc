import type { VideoReference } from '../../generation/media-requests'
import { appendWorldContinuityReferences } from '../../production/continuity-references'
import { normalizeReferencePolicy } from '../../production/reference-policy'
import type { AssembledReferences } from '../../production/shots/shot-reference-assembly'
import { rewritePromptWithoutStyleImages } from '../../production/styles/style-image-prompts'
import { filterGenerationContentReferences } from '../../production/styles/style-images'
import { type JsonRecord, readString, toRecord, toText } from '../../record-reading'
import type { WorldBundle } from '../../records/world'
import { getVideoGenerationContractForGeneration } from '../generation-state/video-contract'
import { getConnectedVideoReferenceInputs } from './connected-references'
import { withDirectorStagePreviewWorldBindings, withoutCapturesOfOtherStages } from './director-stage-inputs'
import type { GeneratingNode } from './image-references'
import { getVideoManualReferences, toManualVideoReferenceInputs } from './manual-references'
import { getPromptMentionReferenceWindowIds } from './prompt-mentions'
import {
  getPinnedReferenceIds,
  orderReferencesByManualOrder,
  orderReferencesByPromptMentions,
  selectReferencesByPromptMentions,
} from './reference-order'
import { dedupeReferenceInputs, keepGenerationContentReference } from './request-references'
import { toContinuityIncomingReferenceInputs } from './shot-continuity'
import { resolveVideoSpeakingCharacters, type VideoSpeaker } from './video-speakers'
import {
  assembleWithoutWorld,
  toAssembledVideoReferenceInputs,
  toShotReferenceInput,
  withoutStyleImages,
  type WorldReferenceStore,
} from './world-references'

export interface VideoGenerationReferences {
  /** Without the style images. */
  assembledReferences: AssembledReferences | undefined
  referenceMedia: VideoReference[]
  speakingCharacters: VideoSpeaker[]
  unresolvedSpeakerLabels: string[]
  /** Renumbers the images that a prompt names; throws when it names a style image. */
  rewriteStyleImagePrompt: (prompt: string) => string
}

interface WorldSource {
  store: WorldReferenceStore
  /** The project's; the node's own counts without it. */
  worldId?: string | null | undefined
}

export async function buildVideoGenerationReferences(
  node: GeneratingNode,
  options: WorldSource & { world: WorldBundle | null | undefined; speechEnabled: boolean; includeVoiceReferences?: boolean },
): Promise<VideoGenerationReferences> {
  const { nodeId, document } = node
  const { includeVoiceReferences: includeAudio = true } = options
  const data = withDirectorStagePreviewWorldBindings(nodeId, node.data, document)
  const { speakingCharacters, unresolvedSpeakerLabels } = options.speechEnabled
    ? resolveVideoSpeakingCharacters(node.data, document, options.world)
    : { speakingCharacters: [], unresolvedSpeakerLabels: [] }
  const speakingCharacterIds = includeAudio ? speakingCharacters.map(({ entityId }) => entityId) : []
  const assembled = await assembleVideoReferencesForGeneration(nodeId, data, { ...options, speakingCharacterIds })

  const inputs = getVideoGenerationReferenceInputs({ nodeId, data, document }, assembled, { includeAudio, includeStyle: true })
  const { references, imageIndexes } = filterGenerationContentReferences(inputs)
  return {
    assembledReferences: withoutStyleImages(assembled),
    referenceMedia: references,
    speakingCharacters,
    unresolvedSpeakerLabels,
    rewriteStyleImagePrompt: (prompt) => rewritePromptWithoutStyleImages(prompt, imageIndexes),
  }
}

export async function assembleVideoReferencesForGeneration(
  nodeId: string,
  data: JsonRecord,
  { store, speakingCharacterIds, ...options }: WorldSource & { speakingCharacterIds: string[] },
): Promise<AssembledReferences | undefined> {
  const worldId = toText(options.worldId) || toText(data.worldId)
  const shotId = readString(data, 'shotId') ?? `video_${nodeId}`
  if (!worldId) return assembleWithoutWorld(shotId, data)
  const policy = normalizeReferencePolicy(data.referencePolicy)
  const assembled = await store.assembleShotReferences(toShotReferenceInput(worldId, shotId, policy, speakingCharacterIds))
  const contract = getVideoGenerationContractForGeneration(data)
  const world = contract?.dependency === 'shared_anchor' ? await store.getWorld(worldId) : null
  return world ? appendWorldContinuityReferences(assembled, world, contract) : assembled
}

/** In the order of sending: what the user has arranged, what the prompt mentions, then the rest. */
export function getVideoGenerationReferenceInputs(
  { nodeId, data, document }: GeneratingNode,
  assembled: AssembledReferences | undefined,
  { includeAudio = true, includeStyle = false } = {},
): VideoReference[] {
  const mentionedIds = getPromptMentionReferenceWindowIds(data, nodeId, document)
  const candidates = [
    ...toAssembledVideoReferenceInputs(assembled, includeStyle),
    ...toContinuityIncomingReferenceInputs(data),
    ...getConnectedVideoReferenceInputs(nodeId, document),
    ...toManualVideoReferenceInputs(getVideoManualReferences(data), nodeId),
  ]
  const { sourceBlobHash } = toRecord(data.videoOperation)
  const selected = [
    ...selectReferencesByPromptMentions(candidates, mentionedIds, getPinnedReferenceIds(data)),
    ...candidates.filter(({ mediaKind, blobHash }) => mediaKind === 'video' && blobHash && blobHash === sourceBlobHash),
  ]
  const distinct = dedupeReferenceInputs(orderReferencesByPromptMentions(selected, mentionedIds))
  return withoutCapturesOfOtherStages(orderReferencesByManualOrder(distinct, data.referenceInputOrder), document).filter(
    (reference) => (includeStyle || keepGenerationContentReference(reference)) && (includeAudio || reference.mediaKind !== 'audio'),
  )
}
