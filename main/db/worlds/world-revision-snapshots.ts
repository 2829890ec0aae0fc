/*
 * Keeps which blob each asset held under a role at a revision, one row for each kind, entity id,
 * revision and role. The recorders for character sheets, voice samples and attachments build a
 * snapshot and pass it to one upsert, where the last write for a key wins; a restore yields to
 * what is stored instead. For an arriving bundle, one function takes over the history that came
 * with it and another adds the current state, worked out from the bundle's records. Blobs have to
 * be in asset_blobs before a recorder runs, because a snapshot of an unknown blob is dropped
 * without an error.
 */
import { voiceSampleBlobHashes } from '#schema/production/voices/voice-profile'
import { readString } from '#schema/record-reading'
import {
  type ArrivingAttachment,
  type ArrivingWorldBundle,
  type CharacterRecord,
  WORLD_ASSET_KINDS,
  type WorldAssetKind,
  type WorldAssetRevisionSnapshot,
} from '#schema/records/world'
import { tablesOf } from './world-assets'
import type { WorldConnection } from './world-connection'

type CharacterState = Pick<CharacterRecord, 'id' | 'revision' | 'primarySheetBlobHash' | 'voiceProfile' | 'updatedAt'>

const COLUMNS = `snapshots.entity_kind AS entityKind, snapshots.entity_id AS entityId, snapshots.entity_revision AS entityRevision,
  snapshots.asset_role AS assetRole, snapshots.blob_hash AS blobHash, snapshots.label, snapshots.created_at AS createdAt`

/** Pins the blob that an asset holds under a role at a revision, so that locked references keep showing it. Unknown blobs are skipped. */
function recordAssetRevision(connection: WorldConnection, snapshot: WorldAssetRevisionSnapshot): void {
  // The role is part of the key but the blob isn't. If a character's sheet is recorded at revision
  // 3 with blob A and then with blob B, one row remains and it holds B; a voice sample at revision
  // 3 has its own row.
  connection
    .prepare(
      `INSERT INTO world_asset_revision_snapshots (entity_kind, entity_id, entity_revision, asset_role, blob_hash, label, created_at)
       SELECT @entityKind, @entityId, @entityRevision, @assetRole, @blobHash, @label, @createdAt
       WHERE EXISTS (SELECT 1 FROM asset_blobs WHERE hash = @blobHash)
       ON CONFLICT (entity_kind, entity_id, entity_revision, asset_role) DO UPDATE SET
         blob_hash = excluded.blob_hash, label = excluded.label, created_at = excluded.created_at`,
    )
    .run(snapshot)
}

/** Puts a pinned blob back from a deletion snapshot; what was recorded under the same key since then stays. */
export function restoreAssetRevision(connection: WorldConnection, snapshot: WorldAssetRevisionSnapshot): void {
  // Unlike recordAssetRevision, this statement doesn't look the blob up in asset_blobs first.
  connection
    .prepare(
      `INSERT INTO world_asset_revision_snapshots (entity_kind, entity_id, entity_revision, asset_role, blob_hash, label, created_at)
       VALUES (@entityKind, @entityId, @entityRevision, @assetRole, @blobHash, @label, @createdAt)
       ON CONFLICT (entity_kind, entity_id, entity_revision, asset_role) DO NOTHING`,
    )
    .run(snapshot)
}

/** Those of deleted assets included, as long as their rows are there to tell their world. */
export function listAssetRevisionSnapshots(connection: WorldConnection, worldId: string): WorldAssetRevisionSnapshot[] {
  // The columns read from the snapshots name no world, so it is found through the entity tables,
  // one SELECT for each kind. There is no filter on status, which is what lets deleted assets
  // through. Kinds and table names are spliced in from constants; the world id is bound.
  const assets = WORLD_ASSET_KINDS.map((kind) => `SELECT '${kind}' AS kind, id FROM ${tablesOf(kind).entities} WHERE world_id = @worldId`)
  return connection
    .prepare<WorldAssetRevisionSnapshot>(
      `SELECT ${COLUMNS} FROM (${assets.join(' UNION ALL ')}) AS assets
       JOIN world_asset_revision_snapshots AS snapshots ON snapshots.entity_kind = assets.kind AND snapshots.entity_id = assets.id
       ORDER BY snapshots.entity_revision, snapshots.created_at`,
    )
    .all({ worldId })
}

/**
 * The character has to carry the revision that the sheet belongs to, since that number becomes
 * part of the key.
 */
export function recordCharacterSheetRevision(connection: WorldConnection, character: CharacterState): void {
  // A character without a sheet records nothing, and a snapshot already stored for this revision
  // stays.
  if (!character.primarySheetBlobHash) return
  recordAssetRevision(connection, {
    entityKind: 'character',
    entityId: character.id,
    entityRevision: character.revision,
    assetRole: 'character_sheet',
    blobHash: character.primarySheetBlobHash,
    label: null,
    createdAt: character.updatedAt,
  })
}

export function recordVoiceRevision(connection: WorldConnection, character: CharacterState): void {
  const blobHash = voiceSampleBlobHash(character.voiceProfile)
  // A profile that yields no sample hash is skipped, like a character without a sheet.
  if (!blobHash) return
  recordAssetRevision(connection, {
    entityKind: 'character',
    entityId: character.id,
    entityRevision: character.revision,
    assetRole: 'voice_profile',
    blobHash,
    label: readString(character.voiceProfile, 'sampleFileName') ?? null,
    createdAt: character.updatedAt,
  })
}

export function voiceSampleBlobHash(voiceProfile: unknown): string | undefined {
  // Only the first hash counts. An empty list gives undefined, which callers take as no sample.
  return voiceSampleBlobHashes(voiceProfile)[0]
}

/** Of the bundle's own assets. Like the rest of the bundle they replace what is stored. */
export function storeArrivingRevisionSnapshots(connection: WorldConnection, bundle: ArrivingWorldBundle): void {
  const assets = { character: bundle.characters, scene: bundle.scenes, prop: bundle.props }
  for (const snapshot of bundle.revisionSnapshots ?? []) {
    // A snapshot is taken only if its entity came in the same bundle, so history named for another
    // asset can't overwrite stored rows. A kind that isn't a key of the map above is skipped too,
    // by the optional call.
    if (assets[snapshot.entityKind]?.some(({ id }) => id === snapshot.entityId)) recordAssetRevision(connection, snapshot)
  }
}

/** Records all that a stored bundle's assets hold now at their current revisions. */
export function seedCurrentAssetRevisionSnapshots(connection: WorldConnection, bundle: ArrivingWorldBundle): void {
  for (const character of bundle.characters) {
    recordCharacterSheetRevision(connection, character)
    recordVoiceRevision(connection, character)
  }
  // As constant tuples these keep each kind a literal type beside its own entities and
  // attachments, which seedAttachments needs.
  const attached = [
    ['character', bundle.characters, bundle.characterAssets],
    ['scene', bundle.scenes, bundle.sceneAssets],
    ['prop', bundle.props, bundle.propAssets],
  ] as const
  for (const [entityKind, entities, attachments] of attached) seedAttachments(connection, entityKind, entities, attachments)
}

function seedAttachments(
  connection: WorldConnection,
  entityKind: WorldAssetKind,
  entities: readonly { id: string; revision: number }[],
  attachments: readonly ArrivingAttachment[],
): void {
  const revisions = new Map(entities.map((entity) => [entity.id, entity.revision]))
  for (const attachment of attachments) {
    const entityRevision = revisions.get(attachment.parentId)
    // An attachment whose parent isn't among the entities is left out. The test is against
    // undefined so that a revision of 0 would still count.
    if (entityRevision !== undefined) recordAttachmentRevision(connection, entityKind, entityRevision, attachment)
  }
}

/**
 * The key holds the parent's id and not the attachment's, so a role has one blob at a revision. An
 * attachment without a role counts as 'reference'.
 */
export function recordAttachmentRevision(
  connection: WorldConnection,
  entityKind: WorldAssetKind,
  entityRevision: number,
  attachment: ArrivingAttachment,
): void {
  recordAssetRevision(connection, {
    entityKind,
    entityId: attachment.parentId,
    entityRevision,
    assetRole: attachment.role ?? 'reference',
    blobHash: attachment.blobHash,
    label: attachment.label,
    createdAt: attachment.updatedAt,
  })
}
