/*
 * Keeps the picture history of characters, scenes and props, and the texts that went with each
 * picture, in `world_asset_image_versions`. Recording looks for a row with the same image made in
 * the same way and reuses it, or inserts a new one. Recording and marking clear the entity's
 * current flag before they set another, inside one transaction, so a failure leaves the old
 * picture shown. Two further functions save texts that are about to be replaced: one writes them
 * into the shown version, the other adds a version that is not current. Rows are read through one
 * conversion that parses the JSON and works out the preview address.
 */
import type { JsonRecord } from '#schema/record-reading'
import type { CharacterRecord, SceneRecord, WorldAssetImageVersion, WorldAssetKind } from '#schema/records/world'
import { withEarlierTexts } from '#schema/worlds/earlier-texts'
import {
  describeAsset,
  isSameText,
  readAssetTexts,
  sourceOfImage,
  withAssetTexts,
  withoutAssetTexts,
} from '#schema/worlds/image-version-texts'
import { newEntityId } from '../entity-id'
import { readJsonObject, toJsonText } from '../json-column'
import { timestamp } from '../timestamp'
import { storeEarlierTexts } from './asset-facts'
import { normalizePreviewUrl } from './world-blobs'
import type { WorldConnection } from './world-connection'
import { requireWorld } from './world-records'

/**
 * A version id counts only together with its owner: the right id under another entity or world is
 * reported as not found.
 */
export interface ImageVersionKey {
  worldId: string
  entityKind: WorldAssetKind
  entityId: string
  versionId: string
}

export interface NewImageVersion {
  worldId: string
  entityKind: WorldAssetKind
  entityId: string
  blobHash: string
  source: 'generated' | 'uploaded'
  /**
   * When the image is already recorded and becomes current, null or nothing here keeps the stored
   * text. The same holds for `basePrompt`.
   */
  description?: string | null
  basePrompt?: string | null
  generationPrompt?: string | null
  generationSource?: JsonRecord | null
  /**
   * Used for a new row only, with the present time as its default; an image that is already
   * recorded keeps its first time.
   */
  createdAt?: string | null
  /** False: the entity goes on showing the image that it has. */
  isCurrent?: boolean | undefined
}

/**
 * A row as SQLite returns it: the source is still JSON text and the flags are 0 or 1.
 */
type VersionRow = Omit<WorldAssetImageVersion, 'previewUrl' | 'generationSource' | 'isCurrent'> & {
  generationSource: string
  isCurrent: number
  isStored: number
}

/**
 * `isStored` is 1 when at least one file row of the blob is marked available. It is no column of
 * the version but is worked out at each read, for the preview address.
 */
const SELECT_VERSIONS = `SELECT id, world_id AS worldId, entity_kind AS entityKind, entity_id AS entityId, blob_hash AS blobHash,
  source, description, base_prompt AS basePrompt, generation_prompt AS generationPrompt, generation_source_json AS generationSource,
  is_current AS isCurrent, created_at AS createdAt,
  EXISTS (SELECT 1 FROM asset_files WHERE blob_hash = versions.blob_hash AND availability = 'available') AS isStored
  FROM world_asset_image_versions AS versions`

/**
 * Statements with this condition must bind exactly these three names. The columns carry no table
 * name, so inside a statement with a subquery it belongs in the outer WHERE, where it means the
 * outer table.
 */
const OF_ENTITY = 'world_id = @worldId AND entity_kind = @entityKind AND entity_id = @entityId'

/**
 * Newest first; the id decides between versions with the same time, which keeps the order stable.
 */
export function listAssetImageVersions(connection: WorldConnection, worldId: string): WorldAssetImageVersion[] {
  return connection
    .prepare<VersionRow>(`${SELECT_VERSIONS} WHERE world_id = @worldId ORDER BY created_at DESC, id DESC`)
    .all({ worldId })
    .map(toImageVersion)
}

export function requireAssetImageVersion(connection: WorldConnection, key: ImageVersionKey): WorldAssetImageVersion {
  const row = connection.prepare<VersionRow>(`${SELECT_VERSIONS} WHERE id = @versionId AND ${OF_ENTITY}`).get(key)
  if (!row) throw new Error(`World asset image version ${key.versionId} was not found.`)
  return toImageVersion(row)
}

/** The recorded image becomes the entity's current one unless told otherwise; the same image made in the same way is recorded once. */
export function recordAssetImageVersion(connection: WorldConnection, input: NewImageVersion): WorldAssetImageVersion {
  // Throws for a world that is unknown, archived or outside the accessible workspaces, before
  // anything is written.
  requireWorld(connection, input.worldId)
  const { worldId, entityKind, entityId } = input
  // Missing texts become null and a missing source becomes {}, so the lookup, the update and the
  // insert work with the same values.
  const version = {
    worldId,
    entityKind,
    entityId,
    blobHash: input.blobHash,
    source: input.source,
    description: input.description ?? null,
    basePrompt: input.basePrompt ?? null,
    generationPrompt: input.generationPrompt ?? null,
    generationSource: input.generationSource ?? {},
  }
  const isCurrent = input.isCurrent !== false
  return connection.transaction(() => {
    // Must come before the new flag is set, or it would clear that one too.
    if (isCurrent) clearCurrentAssetImageVersion(connection, worldId, entityKind, entityId)
    const known = findRecordedImage(connection, version)
    // A known image takes the newer texts, but `coalesce` keeps the old where the new is null:
    // stored 'Old rope' with null stays 'Old rope'. The generation source is replaced as a whole.
    // With `isCurrent` false the known row is not touched at all, and its flag stays as it was.
    if (known && isCurrent) {
      connection
        .prepare(
          `UPDATE world_asset_image_versions
           SET description = coalesce(@description, description), base_prompt = coalesce(@basePrompt, base_prompt),
             generation_source_json = @generationSource, is_current = 1
           WHERE id = @id`,
        )
        .run({ ...version, id: known.id, generationSource: toJsonText(version.generationSource) })
    }
    const versionId = known?.id ?? newEntityId('asset_version')
    if (!known) {
      insertAssetImageVersion(connection, { ...version, id: versionId, isCurrent, createdAt: input.createdAt ?? timestamp() })
    }
    // Runs after the flag has moved, since it compares only versions that are not current: the
    // picture shown until now has just become one of them.
    forgetRepeatedTexts(connection, version)
    return requireAssetImageVersion(connection, { worldId, entityKind, entityId, versionId })
  })
}

/** Once another picture is shown, the earlier one may tell by itself what an agent had replaced. */
function forgetRepeatedTexts(connection: WorldConnection, { worldId, entityKind, entityId }: Omit<NewImageVersion, 'createdAt'>): void {
  // Drops a version with `agentTexts` when another one of the same entity and blob, also not
  // current and without `agentTexts`, holds the same `assetTexts`. `->>` yields the JSON text of
  // an object, so the comparison is by text. Where `assetTexts` is missing on both sides, NULL =
  // NULL is not true and the row stays.
  connection
    .prepare(
      `DELETE FROM world_asset_image_versions AS kept
       WHERE ${OF_ENTITY} AND is_current = 0 AND generation_source_json ->> '$.agentTexts' IS NOT NULL AND EXISTS (
         SELECT 1 FROM world_asset_image_versions AS earlier
         WHERE earlier.world_id = kept.world_id AND earlier.entity_kind = kept.entity_kind AND earlier.entity_id = kept.entity_id
           AND earlier.id <> kept.id AND earlier.is_current = 0 AND earlier.blob_hash = kept.blob_hash
           AND earlier.generation_source_json ->> '$.agentTexts' IS NULL
           AND earlier.generation_source_json ->> '$.assetTexts' = kept.generation_source_json ->> '$.assetTexts'
       )`,
    )
    .run({ worldId, entityKind, entityId })
}

/** The same image made in the same way, whatever its asset said then. */
function findRecordedImage(connection: WorldConnection, version: Omit<NewImageVersion, 'createdAt'>): { id: string } | undefined {
  // The prompt is compared with IS, because = would never match one NULL prompt with another.
  const { generationSource, ...image } = version
  const rows = connection
    .prepare<{ id: string; generationSource: string }>(
      `SELECT id, generation_source_json AS generationSource FROM world_asset_image_versions
       WHERE ${OF_ENTITY} AND blob_hash = @blobHash AND source = @source AND generation_prompt IS @generationPrompt
       ORDER BY created_at DESC, id DESC`,
    )
    .all(image)
  // An exact match of the source text wins, so the row with the same asset texts is preferred.
  // Otherwise the newest row is taken whose source is equal once the asset texts are left out on
  // both sides.
  const wanted = generationSource ?? {}
  return (
    rows.find((row) => row.generationSource === toJsonText(wanted)) ??
    rows.find((row) => toJsonText(withoutAssetTexts(readJsonObject(row.generationSource))) === toJsonText(withoutAssetTexts(wanted)))
  )
}

/** Before others take their place, the texts of an asset join the version of the image that it shows. */
export function keepAssetTexts(connection: WorldConnection, entityKind: WorldAssetKind, asset: CharacterRecord | SceneRecord): void {
  const shown = connection
    .prepare<{ id: string; generationSource: string }>(
      `SELECT id, generation_source_json AS generationSource FROM world_asset_image_versions WHERE ${OF_ENTITY} AND is_current = 1`,
    )
    .get({ worldId: asset.worldId, entityKind, entityId: asset.id })
  // Without a shown image there is no version that could take the texts.
  if (!shown) return
  const generationSource = toJsonText(withAssetTexts(readJsonObject(shown.generationSource), asset))
  // OR IGNORE leaves the row as it was, without an error, if the new values would break a
  // uniqueness rule of the table.
  connection
    .prepare(
      `UPDATE OR IGNORE world_asset_image_versions
       SET description = @description, base_prompt = @basePrompt, generation_source_json = @generationSource WHERE id = @id`,
    )
    .run({ ...describeAsset(asset), id: shown.id, generationSource })
}

/**
 * The texts in whose place others are written stay in the history, with the picture that they went with, if there was one. While an agent
 * goes on with its own texts, nothing is added.
 */
export function keepReplacedTexts(
  connection: WorldConnection,
  entityKind: WorldAssetKind,
  before: CharacterRecord | SceneRecord,
  after: CharacterRecord | SceneRecord,
  { byAgent }: { byAgent: boolean } = { byAgent: false },
): void {
  const [replaced, written] = [readAssetTexts(before), readAssetTexts(after)]
  if (isSameText(replaced, written)) return
  const versions = connection
    .prepare<VersionRow>(`${SELECT_VERSIONS} WHERE ${OF_ENTITY} ORDER BY created_at DESC, id DESC`)
    .all({ worldId: before.worldId, entityKind, entityId: before.id })
    .map(toImageVersion)
  const earlier = versions.filter(({ isCurrent }) => !isCurrent)
  // An agent that replaces its own texts needs no new version. Say a user wrote A and the agent B:
  // the version holds `assetTexts` A and `agentTexts` B. When the agent now writes C, the replaced
  // B matches `agentTexts`, which becomes C, while A stays as the text to go back to.
  const own = byAgent && earlier.find(({ generationSource }) => isSameText(generationSource.agentTexts, replaced))
  if (own) {
    const generationSource = toJsonText({ ...own.generationSource, agentTexts: written })
    connection
      .prepare('UPDATE world_asset_image_versions SET generation_source_json = @generationSource WHERE id = @id')
      .run({ id: own.id, generationSource })
    return
  }
  const shown = versions.find(({ isCurrent }) => isCurrent)
  // A version needs a blob, which is otherwise copied from the shown one. Without a picture the
  // texts are stored with the entity itself instead.
  if (!shown) {
    const { earlierTexts } = withEarlierTexts(after, before, { byAgent })
    if (earlierTexts) storeEarlierTexts(connection, entityKind, after.id, earlierTexts)
    return
  }
  // Texts that an earlier version already holds are not added twice, whichever picture that
  // version has.
  if (earlier.some(({ generationSource }) => isSameText(generationSource.assetTexts, replaced))) return
  // Copies the shown version under a new id, with the old texts and not current; the shown row
  // itself is unchanged and stays current. `agentTexts` is added only for an agent, and it is what
  // the check for its own texts finds next time.
  insertAssetImageVersion(connection, {
    ...shown,
    ...describeAsset(before),
    id: newEntityId('asset_version'),
    generationSource: {
      ...withAssetTexts(sourceOfImage(shown.generationSource), before, { isOverwritten: !byAgent }),
      ...(byAgent && { agentTexts: written }),
    },
    isCurrent: false,
    createdAt: timestamp(),
  })
}

/**
 * Inserts the version as given and clears no other flag, so a caller that passes `isCurrent` true
 * has to clear the entity's current one first. The blob must already be registered, or the foreign
 * key fails. The flag becomes a number because better-sqlite3 cannot bind booleans.
 */
export function insertAssetImageVersion(connection: WorldConnection, version: Omit<WorldAssetImageVersion, 'previewUrl'>): void {
  connection
    .prepare(
      `INSERT INTO world_asset_image_versions
         (id, world_id, entity_kind, entity_id, blob_hash, source, description, base_prompt, generation_prompt,
          generation_source_json, is_current, created_at)
       VALUES (@id, @worldId, @entityKind, @entityId, @blobHash, @source, @description, @basePrompt, @generationPrompt,
          @generationSource, @isCurrent, @createdAt)`,
    )
    .run({ ...version, generationSource: toJsonText(version.generationSource), isCurrent: Number(version.isCurrent) })
}

export function markAssetImageVersionCurrent(
  connection: WorldConnection,
  version: Pick<WorldAssetImageVersion, 'id' | 'worldId' | 'entityKind' | 'entityId'>,
): WorldAssetImageVersion {
  const { id: versionId, worldId, entityKind, entityId } = version
  return connection.transaction(() => {
    clearCurrentAssetImageVersion(connection, worldId, entityKind, entityId)
    const key = { versionId, worldId, entityKind, entityId }
    // An id that does not belong to the entity changes no row here; the read below then throws,
    // which also undoes the clearing above.
    connection.prepare(`UPDATE world_asset_image_versions SET is_current = 1 WHERE id = @versionId AND ${OF_ENTITY}`).run(key)
    return requireAssetImageVersion(connection, key)
  })
}

/**
 * Leaves the entity without a current version. That is a valid state, and calling this again
 * changes nothing.
 */
export function clearCurrentAssetImageVersion(
  connection: WorldConnection,
  worldId: string,
  entityKind: WorldAssetKind,
  entityId: string,
): void {
  connection
    .prepare(`UPDATE world_asset_image_versions SET is_current = 0 WHERE ${OF_ENTITY} AND is_current = 1`)
    .run({ worldId, entityKind, entityId })
}

function toImageVersion({ isStored, ...row }: VersionRow): WorldAssetImageVersion {
  const generationSource = readJsonObject(row.generationSource)
  return {
    ...row,
    previewUrl: normalizePreviewUrl(row.blobHash, isStored === 1, generationSource),
    generationSource,
    isCurrent: row.isCurrent === 1,
  }
}
