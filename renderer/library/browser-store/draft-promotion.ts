import { readCharacterVoiceDirection } from '#schema/production/voice-direction'
import { readEnum } from '#schema/record-reading'
import type { DraftAsset, DraftTargetKind } from '#schema/records/draft-asset'
import type { WorldAssetKind, WorldBundle } from '#schema/records/world'
import { readJsonString, resolveDraftAssetName } from '#schema/scripts/asset-naming'
import type { ContentStore } from '../local-store'
import { attachImage, attachSharedAsset, canonicalImageRole } from './attachments'
import { addCharacter } from './characters'
import { requireDraft } from './draft-assets'
import { addSceneOrProp } from './scenes-and-props'
import { now } from './timestamps'
import { changeWorld, visibleBrowserBundle, type WorldAsset } from './world-state'

const ASSET_KINDS = new Map<DraftTargetKind, WorldAssetKind>([
  ['character_sheet', 'character'],
  ['scene_ref', 'scene'],
  ['prop_ref', 'prop'],
])

export const draftPromotion = {
  async promoteDraftAsset({ draftAssetId, worldId, targetKind, name }) {
    return changeWorld(worldId, (bundle, state) => {
      const draft = requireDraft(state, draftAssetId)
      if (draft.status !== 'draft') throw new Error('Draft asset is not promotable.')
      const kind = targetKind ?? draft.targetKind
      const assetName = resolveDraftAssetName(name, draft.label, draft.prompt, kind, draft.generationSource)
      const promoted = createAsset(bundle, draft, kind, assetName)
      const promotedAt = now()
      Object.assign(draft, { ...promoted, status: 'promoted', promotedWorldId: worldId, promotedAt, updatedAt: promotedAt })
      return { draftAsset: draft, world: visibleBrowserBundle(bundle) }
    })
  },
} satisfies Partial<ContentStore>

function createAsset(
  bundle: WorldBundle,
  draft: DraftAsset,
  targetKind: DraftTargetKind,
  name: string,
): Pick<DraftAsset, 'promotedEntityId' | 'promotedAssetId'> {
  const { blobHash, generationSource } = draft
  const image = { blobHash, generationSource, label: draft.label || name }
  if (targetKind === 'style_ref') {
    const styleProfileId = readJsonString(generationSource, 'styleProfileId') || null
    return { promotedEntityId: null, promotedAssetId: attachSharedAsset(bundle, { ...image, kind: targetKind, styleProfileId }).id }
  }
  const kind = ASSET_KINDS.get(targetKind)
  if (!kind) throw new Error(`Draft asset target ${targetKind} belongs to a shot and cannot be promoted into a World.`)
  const asset = kind === 'character' ? createCharacter(bundle, draft, name) : createSceneOrProp(bundle, kind, draft, name)
  const attachment = attachImage(bundle, kind, asset, { ...image, role: canonicalImageRole(kind) })
  return { promotedEntityId: asset.id, promotedAssetId: attachment.id }
}

function createCharacter(bundle: WorldBundle, draft: DraftAsset, name: string): WorldAsset {
  const { generationSource } = draft
  const profile = readJsonString(generationSource, 'assetDescription')
  const voiceDirection = readCharacterVoiceDirection(generationSource.characterVoiceDirection)
  return addCharacter(bundle, {
    name,
    gender: readEnum(generationSource, ['male', 'female'], 'characterGender'),
    dna: { ...(profile && { profile }), ...promptsOf(draft), ...(voiceDirection && { voiceDirection }) },
    status: 'ready',
  })
}

function createSceneOrProp(bundle: WorldBundle, kind: 'scene' | 'prop', draft: DraftAsset, name: string): WorldAsset {
  const description = readJsonString(draft.generationSource, 'assetDescription') || null
  const metadata = { ...(description && { visualDescription: description }), ...promptsOf(draft) }
  return addSceneOrProp(bundle, kind, { name, description, metadata })
}

function promptsOf({ prompt }: DraftAsset) {
  return prompt?.trim() ? { sourcePrompt: prompt, imagePrompt: prompt } : {}
}
