import type { WorldAssetData } from '../node-data'
import { visibleStoredImageUrl } from '../visible-images'
import { findDuplicateName } from '../../entity-names'
import { type JsonRecord, readString } from '../../record-reading'
import { canonicalImageRole } from '../../records/canonical-image-role'
import type { DraftAsset } from '../../records/draft-asset'
import {
  type AssetAttachmentRecord,
  type CharacterRecord,
  type SceneRecord,
  WORLD_ASSET_KINDS,
  type WorldAssetKind,
  type WorldBundle,
} from '../../records/world'
import {
  fallbackAssetName,
  isLongAssetName,
  normalizeAssetCandidateName,
  normalizeAssetDescription,
} from '../../scripts/assets/asset-naming'
import { findDrawnSource } from '../../worlds/refined-pictures'

/** The role of the image that the user gave an asset for its next generation. */
export const GENERATION_REFERENCE_ROLE = 'generation_reference'

/** A character, scene or prop as it is shown. */
export type AssetCard = CardFields & ({ kind: 'character'; entity: CharacterRecord } | { kind: 'scene' | 'prop'; entity: SceneRecord })

interface CardFields {
  id: string
  /** For display only: it may be a phrase from the description. The entity has the stored one. */
  name: string
  description: string
  revision: number
  /** Null also for an image that only shows a style. */
  previewUrl: string | null
  previewBlobHash: string | null
  assets: AssetAttachmentRecord[]
  createdAt: string
  updatedAt: string
  /** The data of the node that shows the asset on a canvas. */
  dragData: WorldAssetData & { worldId: string; generationSource: JsonRecord }
}

export type AssetGroups = Record<WorldAssetKind, AssetCard[]>

export const emptyAssetGroups: AssetGroups = { character: [], scene: [], prop: [] }

/** Each list has what changed last first. */
export function buildAssetGroups(bundle: WorldBundle): AssetGroups {
  const worldId = bundle.world.id
  const cardsOf = (kind: WorldAssetKind, entities: (CharacterRecord | SceneRecord)[], attachments: AssetAttachmentRecord[]) => {
    const byParent = new Map(entities.map(({ id }): [string, AssetAttachmentRecord[]] => [id, []]))
    for (const attachment of attachments) byParent.get(attachment.parentId)?.push(attachment)
    return entities
      .map((entity) => createAssetCard(worldId, kind, entity, byParent.get(entity.id) ?? []))
      .map((card) => ({ card, time: latestOf(card.updatedAt, card.createdAt, latestAsset(card.assets)?.createdAt ?? '') }))
      .sort((a, b) => compareLaterFirst(a.time, b.time))
      .map(({ card }) => card)
  }
  return {
    character: cardsOf('character', bundle.characters, bundle.characterAssets),
    scene: cardsOf('scene', bundle.scenes, bundle.sceneAssets),
    prop: cardsOf('prop', bundle.props, bundle.propAssets),
  }
}

export function flattenAssetGroups(groups: AssetGroups): AssetCard[] {
  return WORLD_ASSET_KINDS.flatMap((kind) => groups[kind])
}

export function findAssetCardById(cards: readonly AssetCard[], id: string | null | undefined): AssetCard | null {
  return cards.find((card) => card.id === id) ?? null
}

/** By the stored names, which are those that the store compares. */
export function findDuplicateWorldAsset(groups: AssetGroups, name: string, excludedId?: string): AssetCard | undefined {
  const named = flattenAssetGroups(groups).map((card) => ({ id: card.id, name: card.entity.name, card }))
  return findDuplicateName(named, name, excludedId)?.card
}

/** What each asset's picture was drawn from, which tells its style. */
export function buildWorldAssetGenerationSourceMap(bundle: WorldBundle): Map<string, JsonRecord> {
  const cards = flattenAssetGroups(buildAssetGroups(bundle))
  return new Map(cards.map(({ id, dragData }) => [id, findDrawnSource(dragData.generationSource, bundle) ?? {}]))
}

/** The attachment whose image the card shows. */
export function findPrimaryAttachment({
  assets,
  previewBlobHash,
}: Pick<AssetCard, 'assets' | 'previewBlobHash'>): AssetAttachmentRecord | null {
  const showing = assets.filter(({ blobHash }) => blobHash === previewBlobHash)
  return showing.find(({ role }) => role === canonicalImageRole('character')) ?? showing[0] ?? null
}

export function visibleAssetCardImageUrl(card: AssetCard): string | null {
  const generationSource = findPrimaryAttachment(card)?.generationSource ?? {}
  return visibleStoredImageUrl({ blobHash: card.previewBlobHash ?? '', previewUrl: card.previewUrl, generationSource })
}

/** Of those with the same time, the first. */
export function latestAsset(attachments: readonly AssetAttachmentRecord[]): AssetAttachmentRecord | undefined {
  return attachments.reduce<AssetAttachmentRecord | undefined>(
    (latest, attachment) => (latest && latest.createdAt >= attachment.createdAt ? latest : attachment),
    undefined,
  )
}

export function compareDraftAssetsByLatest(a: DraftAsset, b: DraftAsset): number {
  return compareLaterFirst(latestOf(a.updatedAt, a.createdAt), latestOf(b.updatedAt, b.createdAt))
}

/** For ISO times, whose order is that of their texts. */
export function compareLaterFirst(a: string, b: string): number {
  return Number(a < b) - Number(a > b)
}

const latestOf = (...times: string[]) => times.reduce((latest, time) => (time > latest ? time : latest))

function createAssetCard(
  worldId: string,
  kind: WorldAssetKind,
  entity: CharacterRecord | SceneRecord,
  assets: AssetAttachmentRecord[],
): AssetCard {
  const { id, revision, createdAt, updatedAt } = entity
  const isCharacter = 'dna' in entity
  const image = findShownAttachment(entity, assets)
  const summary = (isCharacter ? readString(entity.dna, 'profile', 'visualDescription', 'identityLock') : entity.description) ?? ''
  const found = isLongAssetName(entity.name)
    ? entity.name
    : normalizeAssetCandidateName({ kind, name: entity.name, summary, imagePrompt: entity.name, fallback: entity.name })
  const name = found ?? fallbackAssetName(kind)
  const description = normalizeAssetDescription(summary)
  const previewUrl = visibleStoredImageUrl(image)
  const dragData: AssetCard['dragData'] = {
    kind: 'world_asset',
    worldId,
    entityId: id,
    entityType: kind,
    entityName: name,
    description,
    entityRevision: revision,
    ...(image && { previewBlobHash: image.blobHash }),
    ...(previewUrl && { previewUrl }),
    generationSource: image?.generationSource ?? {},
    ...(isCharacter && { voiceProfile: entity.voiceProfile }),
    entityUri: `tovan://${kind}/${id}`,
    displayMode: 'compact',
  }
  const fields = {
    id,
    name,
    description,
    revision,
    previewUrl,
    previewBlobHash: image?.blobHash ?? null,
    assets,
    createdAt,
    updatedAt,
    dragData,
  }
  return isCharacter ? { ...fields, kind: 'character', entity } : { ...fields, kind: kind === 'scene' ? 'scene' : 'prop', entity }
}

/** Of an asset's own attachments, the one that stands for it. */
export function findShownAttachment(entity: CharacterRecord | SceneRecord, assets: readonly AssetAttachmentRecord[]) {
  return 'dna' in entity ? findSheet(entity, assets) : latestAsset(assets.filter(({ role }) => role !== GENERATION_REFERENCE_ROLE))
}

function findSheet(character: CharacterRecord, assets: readonly AssetAttachmentRecord[]): AssetAttachmentRecord | undefined {
  const sheets = assets.filter(({ role }) => role === canonicalImageRole('character'))
  return sheets.find(({ blobHash }) => blobHash === character.primarySheetBlobHash) ?? latestAsset(sheets)
}
