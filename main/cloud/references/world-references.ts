import type { ImageReference } from '#schema/generation/media-requests'
import { voiceSampleBlobHashes } from '#schema/production/voices/voice-profile'
import { OWN_GENERATION_ROLE } from '#schema/production/world-reference-media'
import { toText } from '#schema/record-reading'
import type { AssetAttachmentRecord, WorldBundle } from '#schema/records/world'
import { CloudGenerationError } from '../api/cloud-generation-error'

type Stored = ImageReference & { blobHash: string }
type CurrentMedia = Pick<Stored, 'blobHash' | 'worldAttachmentId' | 'worldEntityRevision'>

/** A reference names its world asset wholly or not at all. */
export function assertCompleteWorldIdentity(reference: ImageReference): void {
  const { worldEntityType, worldEntityRevision: revision } = reference
  const [worldId, entityId, attachmentId] = [reference.worldId, reference.worldEntityId, reference.worldAttachmentId].map(toText)
  if (!worldId && !entityId && !attachmentId && !worldEntityType && revision === undefined) return
  if (worldId && entityId && worldEntityType && revision !== undefined && Number.isInteger(revision) && revision > 0) return
  throw refusal('WORLD_REFERENCE_IDENTITY_INCOMPLETE', 'World reference identity is incomplete. Reconnect the World asset and retry.')
}

/** Gives each world asset the media that it has now, which may be other than when it was picked, and drops repeats. */
export function resolveCloudWorldReferences<Reference extends Stored>(
  references: readonly Reference[],
  getWorld: (worldId: string) => WorldBundle | null,
): Reference[] {
  const worlds = new Map<string, WorldBundle>()
  const kept = new Map<string, Reference>()
  for (const given of references) {
    const worldId = toText(given.worldId)
    let reference = given
    if (worldId) {
      const world = worlds.get(worldId) ?? getWorld(worldId)
      if (!world) throw refusal('WORLD_LOCAL_NOT_FOUND', 'The referenced World does not exist in local storage.')
      worlds.set(worldId, world)
      reference = { ...given, worldAttachmentId: undefined, ...findCurrentMedia(world, given) }
    }
    const key = resolvedReferenceKey(reference)
    if (!kept.has(key)) kept.set(key, reference)
  }
  return [...kept.values()]
}

function resolvedReferenceKey({ worldId, worldEntityType, worldEntityId, worldAttachmentId, referenceRole, blobHash }: Stored): string {
  return toText(worldId) ? [worldId, worldEntityType, worldEntityId, worldAttachmentId ?? referenceRole, blobHash].join(':') : blobHash
}

function findCurrentMedia(world: WorldBundle, reference: Stored): CurrentMedia {
  const id = toText(reference.worldEntityId)
  const own = (attachments: AssetAttachmentRecord[]) => attachments.filter(({ parentId }) => parentId === id)
  if (reference.worldEntityType === 'shared_asset') {
    const { blobHash, revision } = requireEntity(world.sharedAssets, id)
    return { blobHash, worldEntityRevision: revision }
  }
  if (reference.worldEntityType !== 'character') {
    const isScene = reference.worldEntityType === 'scene'
    const entity = requireEntity(isScene ? world.scenes : world.props, id)
    const attachments = own(isScene ? world.sceneAssets : world.propAssets)
    return attachedMedia(entity, selectCurrentAttachment(attachments, reference) ?? latestPicture(attachments))
  }
  const character = requireEntity(world.characters, id)
  if (reference.referenceRole === 'audio') {
    const [blobHash] = voiceSampleBlobHashes(character.voiceProfile)
    if (blobHash) return { blobHash, worldEntityRevision: character.revision }
    throw refusal('WORLD_LOCAL_VOICE_PROFILE_MISSING', `The referenced character ${id} does not have an active voice profile.`)
  }
  const attachments = own(world.characterAssets)
  const sheets = attachments.filter(({ role }) => role === 'character_sheet')
  const primary = sheets.find(({ blobHash }) => blobHash === character.primarySheetBlobHash)
  const main = primary ?? latestPicture(character.primarySheetBlobHash || sheets.length > 0 ? sheets : attachments)
  return attachedMedia(character, selectCurrentAttachment(attachments, reference) ?? main, character.primarySheetBlobHash)
}

function selectCurrentAttachment(attachments: AssetAttachmentRecord[], { worldAttachmentId, blobHash }: Stored) {
  const alike = attachments.filter((attachment) => attachment.blobHash === blobHash)
  return attachments.find(({ id }) => id === toText(worldAttachmentId)) ?? (alike.length === 1 ? alike[0] : undefined)
}

/** Never what the user gave the model as inspiration, which doesn't show the asset. */
function latestPicture(attachments: AssetAttachmentRecord[]): AssetAttachmentRecord | undefined {
  const pictures = attachments.filter(({ role }) => role !== OWN_GENERATION_ROLE)
  return pictures.find(({ createdAt }) => pictures.every((other) => other.createdAt <= createdAt))
}

function attachedMedia(
  entity: { id: string; revision: number },
  attachment?: AssetAttachmentRecord,
  fallback?: string | null,
): CurrentMedia {
  const blobHash = attachment?.blobHash ?? fallback
  if (!blobHash) throw refusal('WORLD_LOCAL_ASSET_MEDIA_UNAVAILABLE', `The referenced World asset ${entity.id} does not have active media.`)
  return { blobHash, worldAttachmentId: attachment?.id, worldEntityRevision: entity.revision }
}

function requireEntity<Entity extends { id: string; status?: string }>(entities: Entity[], id: string): Entity {
  const entity = entities.find((candidate) => candidate.id === id)
  if (!entity) throw refusal('WORLD_LOCAL_ASSET_NOT_FOUND', `The referenced World asset ${id} does not exist in local storage.`)
  if (entity.status === 'deleted') throw refusal('WORLD_LOCAL_ASSET_DELETED', `The referenced World asset ${id} has been deleted.`)
  return entity
}

const refusal = (code: string, message: string) => new CloudGenerationError(message, { code, retryable: false })
