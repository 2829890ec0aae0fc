/*
 * Brings assets back from a deletion snapshot, in one transaction for all of them. For each entry
 * the row is checked against the snapshot first; then it is revived in place, or rebuilt from the
 * snapshot if it is gone, and its history is put back last. The snapshot comes from a stored
 * record, so the ids and kinds inside it are compared with the selection before the parts are
 * written. Any mismatch throws.
 */
import { trimEntityName } from '#schema/entity-names'
import { isOneOf } from '#schema/record-reading'
import { WORLD_ASSET_KINDS } from '#schema/records/world'
import { timestamp } from '../timestamp'
import type { WorldAssetDeletionEntry, WorldAssetDeletionSnapshot } from './world-asset-deletion'
import { WorldAssetGenerationStateRepository } from './world-asset-generation-state-repository'
import { assertWorldAssetNameAvailable, tablesOf } from './world-assets'
import { insertAttachment } from './world-attachments'
import { ensureAssetBlob } from './world-blobs'
import { insertCharacter } from './world-characters'
import type { WorldConnection } from './world-connection'
import { insertAssetImageVersion } from './world-image-versions'
import { requireWorld, touchWorld } from './world-records'
import { restoreAssetRevision, voiceSampleBlobHash } from './world-revision-snapshots'
import { insertSceneOrProp } from './world-scenes-and-props'

/**
 * Brings deleted world assets back, or none of them. A snapshot works once: afterwards, and after a later deletion of
 * the same asset, its deletion time no longer matches the row.
 */
export function restoreWorldAssets(connection: WorldConnection, snapshot: WorldAssetDeletionSnapshot, restoredName?: string): void {
  const { worldId } = snapshot
  const world = requireWorld(connection, worldId)
  // Older snapshots have no workspace id and skip this check; they can still revive a row that
  // exists.
  if (snapshot.workspaceId && snapshot.workspaceId !== world.workspaceId) {
    throw new Error('World asset recovery Workspace identity mismatch.')
  }
  if (snapshot.assets.length === 0) throw new Error('The World asset deletion snapshot is empty.')
  connection.transaction(() => {
    const now = timestamp()
    // `restoredName` goes to each entry, and names are unique within a world, so it suits a
    // snapshot of a single asset.
    for (const entry of snapshot.assets) restoreAsset(connection, snapshot, entry, now, restoredName)
    touchWorld(connection, worldId, now)
  })
}

function restoreAsset(
  connection: WorldConnection,
  snapshot: WorldAssetDeletionSnapshot,
  entry: WorldAssetDeletionEntry,
  now: string,
  restoredName?: string,
): void {
  const { worldId, deletedAt } = snapshot
  const { kind, entityId } = entry.selection
  if (!isOneOf(WORLD_ASSET_KINDS, kind) || !entityId) throw new Error('Invalid World asset recovery selection.')
  const { entities, attachments, parentId } = tablesOf(kind)

  // Read by id alone, so that an id now used in another world is found and refused instead of
  // being taken for a missing row.
  const row = connection
    .prepare<{ name: string; worldId: string; status: string; deletedAt: string | null }>(
      `SELECT name, world_id AS worldId, status, deleted_at AS deletedAt FROM ${entities} WHERE id = @entityId`,
    )
    .get({ entityId })
  // The deletion time ties the row to this very deletion. An asset restored and deleted again
  // carries a later time and is refused here.
  if (row && (row.worldId !== worldId || row.status !== 'deleted' || row.deletedAt !== deletedAt)) {
    throw new Error(`World ${kind} ${entityId} can no longer be restored.`)
  }
  assertEntityIdentity(snapshot, entry)

  // A name given for the restore comes first, then the row's own, then the snapshot's.
  const name = trimEntityName(restoredName ?? row?.name ?? entry.entity?.name)
  // Without a row everything has to come from the snapshot, so the entity, its attachments and the
  // workspace id must all be there.
  if (!row && !(entry.entity && entry.attachments && snapshot.workspaceId)) {
    throw new Error('This legacy recycle record requires its original local database to restore.')
  }
  if (!name || !['draft', 'ready', 'archived'].includes(entry.previousStatus) || !Array.isArray(entry.imageVersions)) {
    throw new Error('Invalid World asset recovery state.')
  }
  // Another asset may have taken the name since the deletion. The asset's own id is left out of
  // the comparison.
  assertWorldAssetNameAvailable(connection, worldId, name, entityId)

  if (!row) recreateEntity(connection, entry, now)
  // Runs for a rebuilt row as well, which gets its name and status here. The revision goes up
  // again rather than back: an asset deleted at revision 4 was marked as 5 and returns as 6.
  connection
    .prepare(
      `UPDATE ${entities} SET name = @name, status = @status, revision = revision + 1, deleted_at = NULL, updated_at = @now
       WHERE id = @entityId`,
    )
    .run({ entityId, name, status: entry.previousStatus, now })
  // Only attachments that went with this deletion come back. Those replaced earlier have another
  // deletion time and stay deleted. A rebuilt asset has had its attachments inserted already.
  if (row) {
    connection
      .prepare(`UPDATE ${attachments} SET deleted_at = NULL, updated_at = @now WHERE ${parentId} = @entityId AND deleted_at = @deletedAt`)
      .run({ entityId, deletedAt, now })
  }
  restoreHistory(connection, worldId, entry)
}

/** From the snapshot alone: the row went when the world was replaced as a whole. */
function recreateEntity(connection: WorldConnection, { selection, entity, attachments }: WorldAssetDeletionEntry, now: string): void {
  // Only characters have `dna`; `assertEntityIdentity` has already matched this with the selected
  // kind. Blobs are ensured before the rows that name their hashes.
  if (entity && 'dna' in entity) {
    if (entity.primarySheetBlobHash) ensureAssetBlob(connection, { blobHash: entity.primarySheetBlobHash })
    const sample = voiceSampleBlobHash(entity.voiceProfile)
    if (sample) ensureAssetBlob(connection, { blobHash: sample, kind: 'audio' })
    insertCharacter(connection, entity)
  } else if (entity && selection.kind !== 'character') {
    insertSceneOrProp(connection, selection.kind, entity)
  }
  for (const attachment of attachments ?? []) {
    if (attachment.parentId !== selection.entityId) throw new Error('World asset recovery attachment identity mismatch.')
    ensureAssetBlob(connection, { blobHash: attachment.blobHash, generationSource: attachment.generationSource })
    insertAttachment(connection, selection.kind, { ...attachment, updatedAt: now })
  }
}

/**
 * Needed for a surviving row too, because the deletion removed its image versions. Entries without
 * revision snapshots or a generation state skip those steps.
 */
function restoreHistory(connection: WorldConnection, worldId: string, entry: WorldAssetDeletionEntry): void {
  const { kind, entityId } = entry.selection
  for (const revision of entry.revisionSnapshots ?? []) {
    if (revision.entityKind !== kind || revision.entityId !== entityId) {
      throw new Error('World asset recovery revision identity mismatch.')
    }
    ensureAssetBlob(connection, { blobHash: revision.blobHash, kind: revision.assetRole === 'voice_profile' ? 'audio' : 'image' })
    restoreAssetRevision(connection, revision)
  }
  const state = entry.generationState
  if (state) {
    if (state.worldId !== worldId || state.entityType !== kind || state.entityId !== entityId) {
      throw new Error('World asset recovery generation identity mismatch.')
    }
    // If the asset has a generation state by now, that one is kept.
    new WorldAssetGenerationStateRepository(connection.db).restore(state)
  }
  for (const version of entry.imageVersions) {
    if (version.worldId !== worldId || version.entityKind !== kind || version.entityId !== entityId) {
      throw new Error('World asset recovery image version identity mismatch.')
    }
    ensureAssetBlob(connection, { blobHash: version.blobHash, generationSource: version.generationSource })
    insertAssetImageVersion(connection, version)
  }
}

/**
 * Scenes and props share one record type, so the shape only tells them from characters. An entry
 * without an entity passes, since its row can still be revived.
 */
function assertEntityIdentity({ worldId }: WorldAssetDeletionSnapshot, { selection, entity }: WorldAssetDeletionEntry): void {
  if (!entity) return
  const isOfKind = 'dna' in entity ? selection.kind === 'character' : selection.kind !== 'character' && 'metadata' in entity
  if (entity.id !== selection.entityId || entity.worldId !== worldId || !isOfKind) {
    throw new Error('World asset recovery entity identity mismatch.')
  }
}
