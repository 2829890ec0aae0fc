/*
 * Deletes chosen characters, scenes and props of a world and returns what a restore needs to bring
 * them back. The snapshot is put together from the live rows first; only then does one transaction
 * mark the assets deleted and touch the world, all with the snapshot's own time. That order
 * matters, because marking removes the image versions, which the snapshot has to hold by then.
 * Nothing here stores the snapshot, so keeping it is up to the caller.
 */
import { dedupeWorldAssetSelections, type WorldAssetSelection } from '#schema/records/new-world-records'
import type {
  ArrivingCharacter,
  AssetAttachmentRecord,
  SceneRecord,
  WorldAssetGenerationState,
  WorldAssetImageVersion,
  WorldAssetRevisionSnapshot,
  WorldBundle,
} from '#schema/records/world'
import { timestamp } from '../timestamp'
import { WorldAssetGenerationStateRepository } from './world-asset-generation-state-repository'
import { markWorldAssetDeleted } from './world-assets'
import { getWorld } from './world-bundle'
import type { WorldConnection } from './world-connection'
import { requireWorld, touchWorld } from './world-records'
import { listAssetRevisionSnapshots } from './world-revision-snapshots'

/**
 * All that is needed to bring deleted world assets back, even after their rows are gone. The recycle bin stores it;
 * what is optional is missing in older records.
 */
export interface WorldAssetDeletionSnapshot {
  worldId: string
  workspaceId?: string
  /** Written to every row that the deletion marked; a restore finds the rows by it. */
  deletedAt: string
  assets: WorldAssetDeletionEntry[]
}

export interface WorldAssetDeletionEntry {
  selection: WorldAssetSelection
  /**
   * Goes back into the row on restore, which accepts draft, ready and archived and refuses
   * anything else.
   */
  previousStatus: string
  /**
   * Needed, with `attachments` and the snapshot's `workspaceId`, when the asset's row is gone.
   * While the row exists, a restore manages without them.
   */
  entity?: ArrivingCharacter | SceneRecord
  attachments?: AssetAttachmentRecord[]
  revisionSnapshots?: WorldAssetRevisionSnapshot[]
  generationState?: WorldAssetGenerationState
  imageVersions: WorldAssetImageVersion[]
}

export function deleteWorldAssets(
  connection: WorldConnection,
  worldId: string,
  selections: readonly WorldAssetSelection[],
): WorldAssetDeletionSnapshot {
  const { workspaceId } = requireWorld(connection, worldId)
  const distinct = dedupeWorldAssetSelections(selections)
  if (distinct.length === 0) throw new Error('At least one World asset must be selected for deletion.')
  // An asset that can't be found throws while this is built, before the first write, so one bad
  // selection leaves the others unmarked.
  const snapshot: WorldAssetDeletionSnapshot = {
    worldId,
    workspaceId,
    deletedAt: timestamp(),
    assets: describeAssets(connection, worldId, distinct),
  }
  connection.transaction(() => {
    for (const { selection } of snapshot.assets) markWorldAssetDeleted(connection, worldId, selection, snapshot.deletedAt)
    touchWorld(connection, worldId, snapshot.deletedAt)
  })
  return snapshot
}

function describeAssets(
  connection: WorldConnection,
  worldId: string,
  selections: readonly WorldAssetSelection[],
): WorldAssetDeletionEntry[] {
  const bundle = getWorld(connection, worldId) as WorldBundle
  const revisionSnapshots = listAssetRevisionSnapshots(connection, worldId)
  // Looked up by kind, so an id counts only under its own kind: a scene's id selected as a prop is
  // not found and throws.
  const entities = { character: bundle.characters, scene: bundle.scenes, prop: bundle.props }
  const attachments = { character: bundle.characterAssets, scene: bundle.sceneAssets, prop: bundle.propAssets }
  const generationStates = new WorldAssetGenerationStateRepository(connection.db).list(worldId)
  return selections.map(({ kind, entityId }) => {
    const entity = entities[kind].find((candidate) => candidate.id === entityId)
    if (!entity) throw new Error(`World ${kind} ${entityId} was not found.`)
    // Compares kind and id together. Revision snapshots and image versions call the kind
    // `entityKind`, generation states call it `entityType`, hence the separate test below.
    const isOfAsset = (row: { entityKind: string; entityId: string }) => row.entityKind === kind && row.entityId === entityId
    const generationState = generationStates.find((state) => state.entityType === kind && state.entityId === entityId)
    return {
      selection: { kind, entityId },
      previousStatus: entity.status,
      entity,
      attachments: attachments[kind].filter((attachment) => attachment.parentId === entityId),
      revisionSnapshots: revisionSnapshots.filter(isOfAsset),
      ...(generationState && { generationState }),
      imageVersions: bundle.assetImageVersions.filter(isOfAsset),
    }
  })
}
