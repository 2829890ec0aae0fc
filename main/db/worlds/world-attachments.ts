/*
 * Attaches images to characters, scenes and props, replaces or removes them by role, and lists
 * them. An attachment runs in one transaction with a fixed order: the picture about to be replaced
 * is saved to the history, the live attachment of the role is soft-deleted, the new row is
 * inserted, and the entity is revised and its new revision pinned. A main picture also takes the
 * current mark from the recorded image versions. The generation source belongs to the blob, so
 * images with the same hash share it.
 */
import { countedImageRole, isCanonicalImageRole } from '#schema/records/canonical-image-role'
import type { ArrivingAttachment, AssetAttachmentRecord, CharacterRecord, SceneRecord, WorldAssetKind } from '#schema/records/world'
import { recordReplacedImage } from '#schema/worlds/unrecorded-images'
import { newEntityId } from '../entity-id'
import { findExistingAssetFiles } from '../existing-asset-files'
import { readJsonObject } from '../json-column'
import { timestamp } from '../timestamp'
import { IS_ACTIVE, tablesOf } from './world-assets'
import { type AssetBlobFacts, ensureAssetBlob, getAssetGenerationSource, normalizePreviewUrl } from './world-blobs'
import { requireCharacter, reviseCharacter } from './world-characters'
import type { WorldConnection } from './world-connection'
import { clearCurrentAssetImageVersion, insertAssetImageVersion } from './world-image-versions'
import { recordAttachmentRevision } from './world-revision-snapshots'
import { requireSceneOrProp, type SceneOrProp, reviseSceneOrProp } from './world-scenes-and-props'

export interface NewAttachment extends AssetBlobFacts {
  role?: string | null
  label?: string | null
}

/**
 * `generationSource` is still JSON text here; `withPreviews` parses it and adds the preview URL.
 */
type AttachmentRow = Omit<AssetAttachmentRecord, 'previewUrl' | 'generationSource'> & { generationSource: string | null }

export function listAttachments(connection: WorldConnection, kind: WorldAssetKind, worldId: string): AssetAttachmentRecord[] {
  const { entities, attachments, parentId } = tablesOf(kind)
  // The left join keeps an attachment whose blob has no row; its generation source is then null.
  // Attachments created at the same moment are ordered by `rowid`, so the order stays stable.
  const rows = connection
    .prepare<AttachmentRow>(
      `SELECT attachments.id, ${parentId} AS parentId, role, label, blob_hash AS blobHash,
         generation_source_json AS generationSource, revision, attachments.created_at AS createdAt, attachments.updated_at AS updatedAt
       FROM ${attachments} AS attachments LEFT JOIN asset_blobs ON hash = blob_hash
       WHERE ${parentId} IN (SELECT id FROM ${entities} WHERE world_id = @worldId AND ${IS_ACTIVE}) AND deleted_at IS NULL
       ORDER BY attachments.created_at, attachments.rowid`,
    )
    .all({ worldId })
  return withPreviews(connection, rows)
}

/** Completes rows that were read together with their blob's generation source. */
export function withPreviews<Row extends { blobHash: string; generationSource: string | null }>(connection: WorldConnection, rows: Row[]) {
  // The files are looked up once for all rows instead of once per row.
  const stored = findExistingAssetFiles(
    connection.db,
    rows.map((row) => row.blobHash),
  )
  return rows.map((row) => {
    const generationSource = readJsonObject(row.generationSource)
    return { ...row, previewUrl: normalizePreviewUrl(row.blobHash, stored.has(row.blobHash), generationSource), generationSource }
  })
}

/** The image replaces the character's image of the same role; a character sheet becomes the main picture too. */
export function attachCharacterAsset(connection: WorldConnection, characterId: string, input: NewAttachment): AssetAttachmentRecord {
  const character = requireCharacter(connection, characterId)
  return connection.transaction(() => {
    // Has to come before `attachAsset`, which soft-deletes the picture that this step looks for
    // among the live ones.
    keepReplacedImages(connection, 'character', character, input)
    // The character's next revision serves as the attachment's own, so both show the same number
    // once the character is revised below: at revision 3 the new attachment gets 4, and so does
    // the character.
    const attachment = attachAsset(connection, 'character', characterId, input, character.revision + 1)
    if (isCanonicalImageRole('character', attachment.role)) {
      // The new sheet was attached directly and isn't one of the recorded versions, so none of
      // them may remain current.
      clearCurrentAssetImageVersion(connection, character.worldId, 'character', characterId)
      reviseCharacter(connection, characterId, { primarySheetBlobHash: attachment.blobHash })
    } else {
      const { revision } = reviseCharacter(connection, characterId)
      // Pinned under the revision that `reviseCharacter` has just returned, so it must run after
      // it.
      recordAttachmentRevision(connection, 'character', revision, attachment)
    }
    return attachment
  })
}

export function attachSceneOrPropAsset(
  connection: WorldConnection,
  kind: SceneOrProp,
  entityId: string,
  input: NewAttachment,
): AssetAttachmentRecord {
  const entity = requireSceneOrProp(connection, kind, entityId)
  return connection.transaction(() => {
    keepReplacedImages(connection, kind, entity, input)
    // No revision is passed, so the attachment is counted within its role. A scene at revision 3
    // can thus receive an attachment with revision 1.
    const attachment = attachAsset(connection, kind, entityId, input)
    if (isCanonicalImageRole(kind, attachment.role)) {
      clearCurrentAssetImageVersion(connection, entity.worldId, kind, entityId)
    }
    const { revision } = reviseSceneOrProp(connection, kind, entityId)
    // The pin uses the entity's revision, not the attachment's, because locked revisions are
    // looked up by the entity's number.
    recordAttachmentRevision(connection, kind, revision, attachment)
    return attachment
  })
}

/**
 * Removes the live attachments that count as this role, older names included. The entity is
 * revised even if none matched, so a repeated removal raises its revision again.
 */
export function removeAssetRole(connection: WorldConnection, kind: WorldAssetKind, entityId: string, role: string): void {
  if (kind === 'character') requireCharacter(connection, entityId)
  else requireSceneOrProp(connection, kind, entityId)
  connection.transaction(() => {
    softDeleteActiveAssetRole(connection, kind, entityId, role, timestamp())
    if (kind === 'character') reviseCharacter(connection, entityId)
    else reviseSceneOrProp(connection, kind, entityId)
  })
}

/**
 * Writes the row as given and checks nothing: the caller soft-deletes a former image and ensures
 * the blob first. The generation source and the preview URL aren't stored in this table.
 */
export function insertAttachment(connection: WorldConnection, kind: WorldAssetKind, attachment: ArrivingAttachment): void {
  const { attachments, parentId } = tablesOf(kind)
  connection
    .prepare(
      `INSERT INTO ${attachments} (id, ${parentId}, role, label, blob_hash, revision, created_at, updated_at)
       VALUES (@id, @parentId, @role, @label, @blobHash, @revision, @createdAt, @updatedAt)`,
    )
    .run({ ...attachment, role: attachment.role ?? null })
}

/** A main picture that was never recorded joins the history before another replaces it. `entity` is the asset as it is beside that picture. */
export function keepReplacedImages(
  connection: WorldConnection,
  kind: WorldAssetKind,
  entity: CharacterRecord | SceneRecord,
  { blobHash, role }: Pick<NewAttachment, 'blobHash' | 'role'>,
): void {
  // Other roles don't hold the main picture, so replacing them adds nothing to the history.
  if (!isCanonicalImageRole(kind, role)) return
  const { attachments, parentId } = tablesOf(kind)
  // Attaching the same image again replaces nothing, and an image that the history already has
  // isn't added twice; the query leaves out both. The role is tested afterwards in code, since
  // several stored names, NULL among them, can mean the main picture.
  const replaced = connection
    .prepare<{ role: string | null; blobHash: string; createdAt: string }>(
      `SELECT role, blob_hash AS blobHash, created_at AS createdAt FROM ${attachments}
       WHERE ${parentId} = @entityId AND deleted_at IS NULL AND blob_hash <> @blobHash AND blob_hash NOT IN (
         SELECT blob_hash FROM world_asset_image_versions WHERE world_id = @worldId AND entity_kind = @kind AND entity_id = @entityId
       )`,
    )
    .all({ entityId: entity.id, worldId: entity.worldId, kind, blobHash })
  for (const image of replaced.filter((attachment) => isCanonicalImageRole(kind, attachment.role))) {
    const generationSource = getAssetGenerationSource(connection, image.blobHash)
    const version = recordReplacedImage(kind, entity, { ...image, generationSource })
    insertAssetImageVersion(connection, { ...version, id: newEntityId('asset_version') })
  }
}

/** Without a given revision the attachments of a parent and role are counted, deleted ones included. */
function attachAsset(
  connection: WorldConnection,
  kind: WorldAssetKind,
  parentId: string,
  input: NewAttachment,
  revision?: number,
): AssetAttachmentRecord {
  // Comes first because the generation source is read back from the blob further down.
  ensureAssetBlob(connection, input)
  const now = timestamp()
  const role = input.role ?? null
  // Must run before the insert, or the new attachment would be found among the live ones and
  // deleted as well.
  softDeleteActiveAssetRole(connection, kind, parentId, role, now)
  // `previewUrl` stays null in the returned record; it is worked out when attachments are listed.
  const attachment: AssetAttachmentRecord = {
    id: newEntityId(`${kind}_asset`),
    parentId,
    role,
    label: input.label ?? null,
    blobHash: input.blobHash,
    previewUrl: null,
    generationSource: getAssetGenerationSource(connection, input.blobHash),
    revision: revision ?? nextAssetRevision(connection, kind, parentId, role),
    createdAt: now,
    updatedAt: now,
  }
  insertAttachment(connection, kind, attachment)
  return attachment
}

function softDeleteActiveAssetRole(
  connection: WorldConnection,
  kind: WorldAssetKind,
  entityId: string,
  role: string | null,
  now: string,
): void {
  const { attachments, parentId } = tablesOf(kind)
  const live = connection
    .prepare<{ id: string; role: string | null }>(
      `SELECT id, role FROM ${attachments} WHERE ${parentId} = @entityId AND deleted_at IS NULL`,
    )
    .all({ entityId })
  // Compared in code because one role can have several names. For a scene, NULL and
  // `scene_reference` count as the same role and replace each other, while an empty text matches
  // only another empty text.
  for (const { id, role: liveRole } of live) {
    if (countedImageRole(kind, liveRole) !== countedImageRole(kind, role)) continue
    connection.prepare(`UPDATE ${attachments} SET deleted_at = @now, updated_at = @now WHERE id = @id`).run({ id, now })
  }
}

function nextAssetRevision(connection: WorldConnection, kind: WorldAssetKind, entityId: string, role: string | null): number {
  const { attachments, parentId } = tablesOf(kind)
  // NULL and an empty role are counted together here. Deleted rows count too, so a number isn't
  // given out again after a removal: with 1 and 2 deleted, the next is 3. Without any row `max`
  // gives NULL and the count starts at 1.
  const latest = connection
    .prepare<{ revision: number | null }>(
      `SELECT max(revision) AS revision FROM ${attachments} WHERE ${parentId} = @entityId AND coalesce(role, '') = coalesce(@role, '')`,
    )
    .get({ entityId, role })
  return (latest?.revision ?? 0) + 1
}
