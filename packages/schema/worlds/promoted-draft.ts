import { readCharacterVoiceDirection } from '../production/voices/voice-direction'
import { readEnum, type JsonRecord } from '../record-reading'
import type { DraftAsset, DraftTargetKind } from '../records/draft-asset'
import type { CharacterRecord, SceneRecord, WorldAssetKind } from '../records/world'
import { readJsonString } from '../scripts/assets/asset-naming'

const ASSET_KINDS = new Map<DraftTargetKind, WorldAssetKind>([
  ['character_sheet', 'character'],
  ['scene_ref', 'scene'],
  ['prop_ref', 'prop'],
])

type DraftTexts = Pick<DraftAsset, 'prompt' | 'generationSource'>

/** What a draft becomes in a world. */
export function requirePromotedAssetKind(targetKind: DraftTargetKind): WorldAssetKind {
  const kind = ASSET_KINDS.get(targetKind)
  if (!kind) throw new Error(`Draft asset target ${targetKind} belongs to a shot and cannot be promoted into a World.`)
  return kind
}

export function readPromotedCharacter(draft: DraftTexts): Pick<CharacterRecord, 'dna' | 'status'> & { gender?: CharacterRecord['gender'] } {
  const { generationSource } = draft
  const profile = readJsonString(generationSource, 'assetDescription')
  const voiceDirection = readCharacterVoiceDirection(generationSource.characterVoiceDirection)
  return {
    gender: readEnum(generationSource, ['male', 'female'], 'characterGender'),
    dna: { ...(profile && { profile }), ...readPrompts(draft), ...(voiceDirection && { voiceDirection }) },
    status: 'ready',
  }
}

export function readPromotedSceneOrProp(draft: DraftTexts): Pick<SceneRecord, 'description' | 'metadata' | 'status'> {
  const description = readJsonString(draft.generationSource, 'assetDescription') || null
  return {
    description,
    metadata: { ...(description && { visualDescription: description }), ...readPrompts(draft) },
    status: 'draft',
  }
}

function readPrompts({ prompt }: DraftTexts): JsonRecord {
  return prompt?.trim() ? { sourcePrompt: prompt, imagePrompt: prompt } : {}
}
