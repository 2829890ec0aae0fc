import { createTovanAssetUrl } from '../blob-hash'
import { isGroup } from '../records/character-subject-form'
import type { AssetAttachmentRecord, SceneRecord, WorldAssetRevisionSnapshot, WorldBundle } from '../records/world'
import { findLockedSnapshot } from './locked-snapshots'
import { characterPerformanceSummary, listOtherLooks, scenePerformanceSummary } from './performance-summary'
import type { RevisionRef } from './reference-policy'
import { setFields } from './set-fields'
import type { Finding, WorldReferenceKind, WorldShotReference } from './shots/shot-reference-assembly'
import { isChosenByUser, readCharacterVoiceProfile } from './voices/voice-profile'
import { readVoiceTraits } from './voices/voice-mood'
import { readCharacterVoiceDirection } from './voices/voice-direction'
import { readVoiceWish, wishesAge, wishesInOwnWords } from './voices/voice-wish'
import type { WorldStyleOverride, WorldStyleProfile } from './styles/world-style'
import { bundledWorldStylePresetSource, worldStyleReferenceMatchesProfile } from './styles/world-style-resolution'

interface World {
  bundle: WorldBundle
  snapshots: readonly WorldAssetRevisionSnapshot[]
}

interface StyleImage {
  blobHash: string
  sharedAssetId?: string
  revision?: number
}

const MAX_IMAGES = 3

/** Images of this role guide only the generation of their own asset. */
export const OWN_GENERATION_ROLE = 'generation_reference'

const KIND_NAMES = new Map<string, string>([
  ['character_sheet', '角色设定图'],
  ['voice_profile', '音色参考'],
  ['scene_ref', '场景参考图'],
  ['prop_ref', '道具参考图'],
  ['style_ref', '风格参考图'],
  ['continuity_anchor', '连续性锚点'],
  ['motion_board', '分镜导板'],
])

export function displayReferenceKind(kind: string): string {
  return KIND_NAMES.get(kind) ?? '未知参考素材'
}

/** A character's sheet and, when it speaks, its voice. Where nothing is known of a locked revision, the present one is shown. */
export function findCharacterMedia(world: World, ref: RevisionRef, speaks: boolean, voiceRef: RevisionRef | undefined): Finding[] {
  const character = world.bundle.characters.find(({ id }) => id === ref.id)
  if (!character) return [`角色 ${ref.id} 不在当前世界中。`]
  const { id, name, dna } = character
  const common = {
    ...({ entityId: id, entityType: 'character', entityName: name, required: true } as const),
    isGroup: isGroup(dna) || undefined,
  }
  const findings: Finding[] = []

  const lockedSheet = findLockedMedium(world, ref, 'character_sheet')
  const sheet = lockedSheet?.blobHash ?? character.primarySheetBlobHash
  const performanceSummary = characterPerformanceSummary(world.bundle, id, sheet, dna.visualDescription, dna.profile)
  if (sheet) {
    const isAttached = (asset: AssetAttachmentRecord) => asset.parentId === id && asset.blobHash === sheet
    findings.push(
      createReference('character_sheet', sheet, {
        ...common,
        attachmentId: lockedSheet === undefined ? world.bundle.characterAssets.find(isAttached)?.id : undefined,
        revision: lockedSheet?.entityRevision ?? character.revision,
        label: 'character_sheet',
        performanceSummary,
      }),
    )
  } else {
    findings.push(`角色「${name}」${ref.revision === undefined ? '缺少角色设定图' : `在锁定版本 r${ref.revision} 没有可用设定图`}。`)
  }
  if (!speaks) return findings

  const voice = readCharacterVoiceProfile(character.voiceProfile)
  const looks = [character, ...listOtherLooks(character, world.bundle.characters)]
  const lock = voiceRef?.id === id ? voiceRef : { id }
  const lockedVoice = findLockedMedium(world, lock, 'voice_profile')
  const sample = lockedVoice?.blobHash ?? voice?.sampleBlobHash
  const voiceWish = readVoiceWish(dna, sample, performanceSummary)
  // Whoever picks a recording wants to hear that one, however old the character looks.
  const isAsPicked = voice !== null && sample === voice.sampleBlobHash && isChosenByUser(voice) && !wishesAge(readVoiceWish(dna, sample))
  const toldAge = isGroup(dna) ? readCharacterVoiceDirection(dna.voiceDirection)?.ageGroup : performanceSummary
  findings.push(
    sample
      ? createReference('voice_profile', sample, {
          ...common,
          revision: lockedVoice?.entityRevision ?? character.revision,
          label: 'voice_profile',
          voiceProfileName: voice?.name,
          voiceGender: voice?.gender,
          voiceWish,
          voiceTraits: readVoiceTraits(looks, character.voiceProfile),
          voiceShade: sample === voice?.sampleBlobHash && !wishesInOwnWords(voiceWish) ? voice.shade : undefined,
          // It tells how old the speaker sounds, and the look of a group how its members differ.
          performanceSummary: isAsPicked ? undefined : toldAge,
        })
      : `说话角色「${name}」${lock.revision === undefined ? '缺少音色参考' : `在锁定版本 r${lock.revision} 没有可用音色参考`}。`,
  )
  return findings
}

export function findSceneImages(world: World, ref: RevisionRef): Finding[] {
  return findEntityImages(world.snapshots, ref, 'scene', '场景', world.bundle.scenes, world.bundle.sceneAssets)
}

export function findPropImages(world: World, ref: RevisionRef): Finding[] {
  return findEntityImages(world.snapshots, ref, 'prop', '道具', world.bundle.props, world.bundle.propAssets)
}

/** The images of the style that is used; they show users the look that the style text describes. */
export function findStyleImages(
  bundle: WorldBundle,
  override: WorldStyleOverride | undefined,
  profile: WorldStyleProfile | undefined,
): WorldShotReference[] {
  return styleReferences(bundle, override, profile)
    .slice(0, MAX_IMAGES)
    .map(({ blobHash, sharedAssetId, revision }) =>
      createReference('style_ref', blobHash, {
        entityId: sharedAssetId,
        entityType: sharedAssetId === undefined ? undefined : 'shared_asset',
        entityName: bundle.world.name,
        revision,
        required: false,
        label: 'style_ref',
      }),
    )
}

function styleReferences(
  { sharedAssets }: Pick<WorldBundle, 'sharedAssets'>,
  override: WorldStyleOverride | undefined,
  profile: WorldStyleProfile | undefined,
): StyleImage[] {
  const covers = new Set(
    sharedAssets.filter((asset) => asset.generationSource.source === bundledWorldStylePresetSource).map((asset) => asset.blobHash),
  )
  const shared = override || !profile ? [] : sharedAssets.filter((asset) => worldStyleReferenceMatchesProfile(asset, profile))
  const images: StyleImage[] = [
    ...shared.map(({ blobHash, id, revision }) => ({ blobHash, sharedAssetId: id, revision })),
    ...((override ?? profile)?.styleRefBlobs ?? []).map((blobHash) => ({ blobHash })),
  ]
  const byHash = new Map<string, StyleImage>()
  for (const image of images)
    if (image.blobHash && !covers.has(image.blobHash) && !byHash.has(image.blobHash)) byHash.set(image.blobHash, image)
  return [...byHash.values()]
}

export function createMotionBoardReference(blobHash: string): WorldShotReference {
  return createReference('motion_board', blobHash, { required: false, label: 'motion_board_optional' })
}

export function createReference(
  kind: WorldReferenceKind,
  blobHash: string,
  fields: Omit<WorldShotReference, 'kind' | 'blobHash' | 'uri'>,
): WorldShotReference {
  return setFields({ kind, blobHash, uri: createTovanAssetUrl(blobHash), ...fields })
}

function findEntityImages(
  snapshots: World['snapshots'],
  { id, revision }: RevisionRef,
  entityType: 'scene' | 'prop',
  typeName: string,
  entities: readonly SceneRecord[],
  attachments: readonly AssetAttachmentRecord[],
): Finding[] {
  const entity = entities.find((candidate) => candidate.id === id)
  if (!entity) return [`${typeName} ${id} 不在当前世界中。`]
  const isSent = ({ role }: { role: string | null }) => role !== OWN_GENERATION_ROLE
  const locked = revision === undefined ? [] : findLockedSnapshot(snapshots, entityType, id, revision)
  const past = locked
    .map(({ assetRole: role, label, blobHash, entityRevision }) => ({
      attachmentId: undefined,
      role,
      label,
      blobHash,
      revision: entityRevision,
    }))
    .filter(isSent)
  const present = attachments
    .filter((asset) => asset.parentId === id)
    .map(({ id: attachmentId, role, label, blobHash }) => ({ attachmentId, role, label, blobHash, revision: entity.revision }))
    .filter(isSent)
  const sent = (past.length > 0 ? past : present).slice(0, MAX_IMAGES)
  if (sent.length === 0) {
    return [`${typeName}「${entity.name}」${revision === undefined ? '缺少参考图' : `在锁定版本 r${revision} 没有可用参考图`}。`]
  }
  return sent.map((image) =>
    createReference(`${entityType}_ref`, image.blobHash, {
      entityId: id,
      entityType,
      attachmentId: image.attachmentId,
      entityName: entity.name,
      revision: image.revision,
      required: true,
      label: image.label || image.role || `${entityType}_ref`,
      performanceSummary: scenePerformanceSummary(entity, entities),
    }),
  )
}

function findLockedMedium({ snapshots }: World, { id, revision }: RevisionRef, role: string): WorldAssetRevisionSnapshot | undefined {
  return revision === undefined ? undefined : findLockedSnapshot(snapshots, 'character', id, revision, [role])[0]
}
