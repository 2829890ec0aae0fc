import { join } from 'node:path'
import { WORLD_ASSET_KINDS, type WorldBundle } from '#schema/records/world'
import type { WorldAssetDeletionSnapshot } from '../../db'
import type { LocalStore } from '../../store'
import type { WorldAsset, WorkspaceScope } from '../formats'
import { isWorldAssetTrashSnapshot, readTrashEntry, type WorldAssetTrashSnapshot } from './trash-item-format'
import { listItemFolders, readItems } from './trash-listing'
import type { TrashRequest } from './trash-moves'
import { placeholderName, trashPlaceholder } from './world-asset-deletion'

/**
 * The assets, by their ids, that the world's file still describes and that the store has deleted without the recycle bin, as
 * agents, the cloud sync and deleted images do.
 */
export async function findUnrecordedDeletions(
  { repositories }: LocalStore,
  scope: WorkspaceScope,
  described: WorldBundle,
  { world, characters, scenes, props }: WorldBundle,
): Promise<Map<string, WorldAssetDeletionSnapshot>> {
  const present = new Set([...characters, ...scenes, ...props].map(({ id }) => id))
  const gone = WORLD_ASSET_KINDS.flatMap((kind) =>
    described[`${kind}s`].filter(({ id }) => !present.has(id)).map((entity) => ({ selection: { kind, entityId: entity.id }, entity })),
  )
  const recorded = gone.length > 0 ? await listRecordedDeletions(scope) : []
  return new Map(
    gone.flatMap(({ selection, entity }) => {
      const deletedAt = repositories.worlds.findWorldAssetDeletionTime(selection)
      // An earlier deletion that was undone, or a mere picture of the asset, brings nothing of the last state back.
      const isRecorded = recorded.some(({ assets, ...deletion }) => {
        const asset = assets.find((candidate) => candidate.selection.entityId === entity.id)
        return asset && (deletedAt === null ? asset.entity?.updatedAt === entity.updatedAt : deletion.deletedAt === deletedAt)
      })
      if (isRecorded) return []
      const asset = {
        selection,
        previousStatus: entity.status,
        entity,
        attachments: described[`${selection.kind}Assets`].filter(({ parentId }) => parentId === entity.id),
        imageVersions: described.assetImageVersions.filter(({ entityId }) => entityId === entity.id),
      }
      const { id: worldId, workspaceId } = world
      return [[entity.id, { worldId, workspaceId, deletedAt: deletedAt ?? new Date().toISOString(), assets: [asset] }] as const]
    }),
  )
}

async function listRecordedDeletions(scope: WorkspaceScope): Promise<WorldAssetDeletionSnapshot[]> {
  return readItems(await listItemFolders(scope, 'asset'), async (itemPath) => {
    const snapshot = (await readTrashEntry(scope, itemPath))?.manifest.snapshot
    return isWorldAssetTrashSnapshot(snapshot) ? snapshot.deletion : undefined
  })
}

/** For an asset that has no file in the world's folder, or none any more. */
export async function recordAssetDeletion(
  parent: Pick<TrashRequest, 'rootPath' | 'scope' | 'parentId' | 'parentName'>,
  directory: string,
  deletion: WorldAssetDeletionSnapshot,
  missingImage: WorldAsset | undefined,
): Promise<void> {
  for (const { selection, entity } of deletion.assets) {
    const { entityId } = selection
    const payloadName = placeholderName(entityId)
    const snapshot: WorldAssetTrashSnapshot = { type: 'world-asset', deletion, ...(missingImage && { missingImage }) }
    const sourcePath = join(directory, missingImage?.relativePath ?? payloadName)
    const item = { ...parent, kind: 'asset', entityId, displayName: entity?.name, sourcePath, payloadName, snapshot } as const
    await trashPlaceholder(item, selection)
  }
}
