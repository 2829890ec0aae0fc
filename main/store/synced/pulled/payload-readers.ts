/*
 * Turns the untyped payload of a pulled entity into checked rows, hashes, a project or a world
 * bundle before the store takes them. Each reader throws on a shape it can't accept and repairs
 * nothing. For a world, the bundle is read first and then held against the entity's ids, while the
 * generation states are read on their own. The callers run these readers within a write, so a
 * throw here ends the whole pull.
 */
import { isBlobHash } from '#schema/blob-hash'
import { isOneOf, isRecord, type JsonRecord, toRecord } from '#schema/record-reading'
import { isStorableProject, type LocalProject } from '#schema/records/project'
import type { ArrivingWorldBundle, WorldAssetGenerationState } from '#schema/records/world'

type PulledWorldBundle = ArrivingWorldBundle & { world: { workspaceId: string } }

/**
 * A bundle must carry each of these as an array, though it may be empty.
 */
const BUNDLE_LISTS = ['characters', 'characterAssets', 'scenes', 'sceneAssets', 'props', 'propAssets', 'sharedAssets']

/**
 * Only a missing value counts as no rows: null throws like other values that aren't arrays. One
 * bad row rejects the whole list. The array is returned as it came, not copied.
 */
export function readSyncRows(value: unknown, label: string): JsonRecord[] {
  if (value === undefined) return []
  if (!Array.isArray(value)) throw new Error(`Pulled ${label} must be an array.`)
  if (!value.every(isRecord)) throw new Error(`Pulled ${label} contains an invalid row.`)
  return value
}

/** The media that travel with a snapshot. It may name other hashes, which its sender never uploaded. */
export function readSyncAssetBlobHashes(payload: JsonRecord): string[] {
  // Blobs may be listed on the payload itself and under its production. A hash that is in both
  // comes out once, through the Set below.
  const rows = [payload, toRecord(payload.production)].flatMap(({ assetBlobs }) => readSyncRows(assetBlobs, 'asset blobs'))
  const hashes = rows.map(({ hash }) => hash)
  if (!hashes.every(isBlobHash)) throw new Error('Pulled asset blob hash is invalid.')
  return [...new Set(hashes)]
}

export function readLocalProjectFromSyncPayload({ project }: JsonRecord, workspaceId: string): LocalProject {
  if (!isStorableProject(project)) throw new Error('Pulled project payload is invalid.')
  // Only these fields are taken over. The workspace comes from the caller, not from the payload,
  // and a project without an active world gets null.
  const { id, name, documentStorageKey, activeWorldId = null, createdAt, updatedAt } = project
  return { id, workspaceId, name, documentStorageKey, activeWorldId, createdAt, updatedAt }
}

export function readLocalWorldBundleFromSyncPayload({ bundle }: JsonRecord): PulledWorldBundle {
  if (!isRecord(bundle)) throw new Error('Pulled World payload is invalid.')
  if (!isCompleteBundle(bundle)) throw new Error('Pulled World bundle is incomplete.')
  return bundle
}

/**
 * Checks what the shape alone can't show: that the bundle is the world the sync entity names, and
 * that its parts belong to each other. It returns nothing and throws on the first mismatch.
 */
export function validateSyncWorldBundle(bundle: PulledWorldBundle, worldId: string, workspaceId: string): void {
  const { world, characters, scenes, props, sharedAssets } = bundle
  if (world.id !== worldId || world.workspaceId !== workspaceId) throw new Error('Pulled World identity does not match its sync entity.')
  // Parents are looked up in the list of their own kind within the bundle. A character asset whose
  // parentId is the id of a scene fails, and so does one whose character was left out. Shared
  // assets have no parent here, so just their world is checked.
  const haveParents = (assets: readonly { parentId: string }[], parents: readonly { id: string }[]) => {
    const ids = new Set(parents.map(({ id }) => id))
    return assets.every(({ parentId }) => ids.has(parentId))
  }
  const isWhole =
    [...characters, ...scenes, ...props, ...sharedAssets].every((child) => child.worldId === worldId) &&
    haveParents(bundle.characterAssets, characters) &&
    haveParents(bundle.sceneAssets, scenes) &&
    haveParents(bundle.propAssets, props)
  if (!isWhole) throw new Error('Pulled World bundle contains a cross-World child.')
}

export function readWorldGenerationStatesFromSyncPayload(
  { generationStates = [] }: JsonRecord,
  worldId: string,
): Omit<WorldAssetGenerationState, 'updatedAt'>[] {
  // Left out, the states count as an empty list; null gets here and throws.
  if (!Array.isArray(generationStates)) throw new Error('Pulled World generation states must be an array.')
  return generationStates.map((item: unknown) => {
    if (!isRecord(item)) throw new Error('Pulled World generation state is invalid.')
    const { entityType, entityId, sourceProjectId, sourceWindowId, state } = item
    // A state has to name this very world and one of the three kinds. Whether the entity itself
    // exists isn't looked at.
    const hasEntity = item.worldId === worldId && isOneOf(['character', 'scene', 'prop'], entityType) && typeof entityId === 'string'
    if (!hasEntity || !isRecord(state) || !isTextOrNull(sourceProjectId) || !isTextOrNull(sourceWindowId)) {
      throw new Error('Pulled World generation state is incomplete.')
    }
    return { worldId, entityType, entityId, sourceProjectId, sourceWindowId, state }
  })
}

/**
 * Undefined is neither, so a row that lacks the field is refused rather than read as null.
 */
export function isTextOrNull(value: unknown): value is string | null {
  return value === null || typeof value === 'string'
}

/** The fields of the parts are checked by the tables that take them. */
function isCompleteBundle(bundle: unknown): bundle is PulledWorldBundle {
  const record = toRecord(bundle)
  const { id, workspaceId } = toRecord(record.world)
  return typeof id === 'string' && typeof workspaceId === 'string' && BUNDLE_LISTS.every((list) => Array.isArray(record[list]))
}
