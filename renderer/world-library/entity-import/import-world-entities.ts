/*
 * Copies chosen entities from one world bundle into another through the store, one after the
 * other. For each selection it finds the entity, settles a free name, creates the record and then
 * attaches its pictures. The two exported helpers, which read a bundle by kind and sort
 * attachments, also serve the list the user chooses from.
 */
import type { NewAttachment } from '#bridge/local-store/worlds'
import { findDuplicateName } from '#schema/entity-names'
import type { JsonRecord } from '#schema/record-reading'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import type { AssetAttachmentRecord, CharacterRecord, SceneRecord, WorldAssetKind, WorldBundle } from '#schema/records/world'
import {
  attachStoredCharacterAsset,
  attachStoredPropAsset,
  attachStoredSceneAsset,
  createStoredCharacter,
  createStoredProp,
  createStoredScene,
} from '../../library/worlds/stored-worlds'

export interface EntityImportResult {
  imported: number
  /** No longer in the source. */
  skipped: number
}

type Entity = CharacterRecord | SceneRecord
type Named = { id: string; name: string }

const LAST_NUMBER = 99

/**
 * Copies characters, scenes and props with their pictures into another world. The first failure ends it; `onArrived` has
 * then told which of them the target holds.
 */
export async function importWorldEntities(
  source: WorldBundle,
  target: WorldBundle,
  selections: readonly WorldAssetSelection[],
  onArrived?: (selection: WorldAssetSelection) => void,
): Promise<EntityImportResult> {
  // Names are compared across all three kinds, so a scene in the target blocks the same name for a
  // character. Deleted entities free their names, archived ones don't.
  const taken: Named[] = [...target.characters, ...target.scenes, ...target.props].filter(({ status }) => status !== 'deleted')
  const result = { imported: 0, skipped: 0 }
  for (const selection of selections) {
    const { kind, entityId } = selection
    const { entities, attachments } = contentOfKind(source, kind)
    const entity = entities.find(({ id }) => id === entityId)
    // An entity missing from the source is counted and passed over without an error, and
    // `onArrived` isn't called for it.
    if (!entity) {
      result.skipped++
      continue
    }
    const importedFrom = { worldId: source.world.id, worldName: source.world.name, entityId, entityRevision: entity.revision }
    const name = resolveImportedName(entity.name, source.world.name, taken)
    const copy = await createCopy(target.world.id, kind, { ...entity, name }, importedFrom)
    // Lets later selections see this name; otherwise two entities called the same in one run would
    // both get it.
    taken.push(copy)
    // Told once the record exists, before its pictures. If an attachment then fails, a second try
    // won't create the entity twice.
    onArrived?.(selection)
    // Awaited one by one, since the order of attaching decides the picture of the card.
    for (const attachment of sortedAttachments(attachments, entityId)) await attach(kind, copy.id, toAttachInput(attachment, importedFrom))
    result.imported++
  }
  return result
}

/** The name itself where it is free, as the store compares names. */
function resolveImportedName(name: string, sourceWorldName: string, taken: readonly Named[]): string {
  // Gives the suffixes 2 to 99: 98 entries, with index 0 becoming "(2)".
  const numbered = Array.from({ length: LAST_NUMBER - 1 }, (_, index) => `${name} (${index + 2})`)
  // "Mira" from the world "Harbor" tries "Mira", "Mira·Harbor", then "Mira (2)" up to "Mira (99)".
  // If all are taken, the current time in milliseconds is appended.
  return [name, `${name}·${sourceWorldName}`, ...numbered].find((free) => !findDuplicateName(taken, free)) ?? `${name}·${Date.now()}`
}

/**
 * Whatever is neither character nor scene is read as a prop.
 */
export function contentOfKind(bundle: WorldBundle, kind: WorldAssetKind): { entities: Entity[]; attachments: AssetAttachmentRecord[] } {
  if (kind === 'character') return { entities: bundle.characters, attachments: bundle.characterAssets }
  if (kind === 'scene') return { entities: bundle.scenes, attachments: bundle.sceneAssets }
  return { entities: bundle.props, attachments: bundle.propAssets }
}

/** Oldest first, because the one attached last becomes the picture of the card. */
export function sortedAttachments(attachments: readonly AssetAttachmentRecord[], entityId: string): AssetAttachmentRecord[] {
  // `filter` returns a new array, so sorting leaves the bundle untouched.
  return attachments.filter(({ parentId }) => parentId === entityId).sort((one, other) => one.createdAt.localeCompare(other.createdAt))
}

function createCopy(worldId: string, kind: WorldAssetKind, entity: Entity, importedFrom: JsonRecord): Promise<Named> {
  const { name } = entity
  // The `dna` field marks a character and narrows the type.
  if ('dna' in entity) {
    return createStoredCharacter(worldId, { name, gender: entity.gender, dna: entity.dna, voiceProfile: entity.voiceProfile })
  }
  const create = kind === 'scene' ? createStoredScene : createStoredProp
  // Written after the spread, so an entity that was itself imported names its latest source.
  return create(worldId, { name, description: entity.description, metadata: { ...entity.metadata, importedFrom } })
}

function toAttachInput(
  { blobHash, previewUrl, role, label, generationSource }: AssetAttachmentRecord,
  importedFrom: JsonRecord,
): NewAttachment {
  return { blobHash, previewUrl, role, label, generationSource: { ...generationSource, importedFrom } }
}

function attach(kind: WorldAssetKind, entityId: string, attachment: NewAttachment): Promise<unknown> {
  // Characters need a role, so a missing one becomes `reference`; scenes and props pass it on
  // unchanged.
  if (kind === 'character') return attachStoredCharacterAsset(entityId, { ...attachment, role: attachment.role ?? 'reference' })
  return (kind === 'scene' ? attachStoredSceneAsset : attachStoredPropAsset)(entityId, attachment)
}
