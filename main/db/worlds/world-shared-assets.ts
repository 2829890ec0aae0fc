/*
 * Lists a world's shared assets and adds new ones. Attaching makes sure of the blob, writes the
 * asset row and touches the world in one transaction, so that none of these stands without the
 * others. The bare insert writes only the asset row and leaves the rest to its caller. How a blob
 * was generated is stored with the blob, so both the listing and the attaching fetch it from
 * there.
 */
import type { ArrivingWorldBundle, WorldSharedAssetRecord } from '#schema/records/world'
import { newEntityId } from '../entity-id'
import { timestamp } from '../timestamp'
import { withPreviews } from './world-attachments'
import { type AssetBlobFacts, ensureAssetBlob, getAssetGenerationSource } from './world-blobs'
import type { WorldConnection } from './world-connection'
import { requireWorld, touchWorld } from './world-records'

export interface NewSharedAsset extends Omit<AssetBlobFacts, 'kind'> {
  /**
   * Replaces the blob's own kind, which is omitted from the base type, with a free string for the
   * asset's purpose.
   */
  kind: string
  label?: string | null
  styleProfileId?: string | null
}

/**
 * What the query yields before withPreviews: the generation source is still JSON text and there is
 * no preview address.
 */
type SharedAssetRow = Omit<WorldSharedAssetRecord, 'previewUrl' | 'generationSource'> & { generationSource: string | null }

export function listWorldSharedAssets(connection: WorldConnection, worldId: string): WorldSharedAssetRecord[] {
  // The left join keeps an asset whose blob row is missing, with a null generation source. Assets
  // created at the same time are ordered by rowid, so the order doesn't waver.
  const rows = connection
    .prepare<SharedAssetRow>(
      `SELECT assets.id, world_id AS worldId, assets.kind, label, blob_hash AS blobHash, style_profile_id AS styleProfileId,
         generation_source_json AS generationSource, revision, assets.created_at AS createdAt, assets.updated_at AS updatedAt
       FROM world_shared_assets AS assets LEFT JOIN asset_blobs ON hash = blob_hash
       WHERE world_id = @worldId AND deleted_at IS NULL
       ORDER BY assets.created_at, assets.rowid`,
    )
    .all({ worldId })
  return withPreviews(connection, rows)
}

/** Shared assets add up: earlier ones of the same kind or blob stay. */
export function attachWorldSharedAsset(connection: WorldConnection, worldId: string, input: NewSharedAsset): WorldSharedAssetRecord {
  requireWorld(connection, worldId)
  return connection.transaction(() => {
    // The kind says what the asset is for; it isn't the media kind of the blob.
    ensureAssetBlob(connection, { ...input, kind: null })
    const now = timestamp()
    // The generation source is read after ensureAssetBlob, when the blob's row is in place. The
    // preview is null here; the listing is what adds previews.
    const asset: WorldSharedAssetRecord = {
      id: newEntityId('world_shared_asset'),
      worldId,
      kind: input.kind,
      label: input.label ?? null,
      blobHash: input.blobHash,
      styleProfileId: input.styleProfileId ?? null,
      previewUrl: null,
      generationSource: getAssetGenerationSource(connection, input.blobHash),
      revision: 1,
      createdAt: now,
      updatedAt: now,
    }
    insertSharedAsset(connection, asset)
    touchWorld(connection, worldId, now)
    return asset
  })
}

export function insertSharedAsset(connection: WorldConnection, asset: ArrivingWorldBundle['sharedAssets'][number]): void {
  // An arriving asset may lack a style profile, so null is filled in to give the named parameter a
  // value.
  connection
    .prepare(
      `INSERT INTO world_shared_assets (id, world_id, kind, label, blob_hash, style_profile_id, revision, created_at, updated_at)
       VALUES (@id, @worldId, @kind, @label, @blobHash, @styleProfileId, @revision, @createdAt, @updatedAt)`,
    )
    .run({ ...asset, styleProfileId: asset.styleProfileId ?? null })
}
