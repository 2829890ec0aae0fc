import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { WorldAssetDeletionResult } from '#bridge/local-store/worlds'
import type { WorldStyleProfile } from '#schema/production/styles/world-style'
import type { DraftAsset, DraftStatus } from '#schema/records/draft-asset'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import type { LocalStore } from '../../store'
import { atomicWriteJson, readWorldManifest, worldManifestName } from '../formats'
import { pathExists, safeSegment } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { findLiveEntity, provideEntityDirectory, type RecycleBinHost, requireEntityPlace } from './recycle-bin-host'
import { relocateRegisteredFiles } from './registered-files'
import { isWorldDraftTrashSnapshot, type TrashEntry, type WorldAssetTrashSnapshot, type WorldStyleTrashSnapshot } from './trash-item-format'
import { resolveRecycleBinItems } from './trash-listing'
import { cleanupTrashItemMetadata, createTrashItem, moveToTrash, type TrashRequest } from './trash-moves'
import { restoreTrashItems } from './trash-restore'

export interface WorldAssetDeletion {
  worldId: string
  assets: WorldAssetSelection[]
}

export type DraftPatch = { label?: string | null; status?: DraftStatus }

/** Each character, scene and prop becomes an item of its own, with its image or with a placeholder. */
export async function archiveWorldAssets(
  host: RecycleBinHost,
  deletion: WorldAssetDeletion,
): Promise<{ result: WorldAssetDeletionResult; itemIds: string[] }> {
  const { store } = host
  const { worldId } = deletion
  const { rootPath, scope, name: parentName } = requireEntityPlace(host, 'world', worldId)
  await host.reconcileFromStore('world', worldId)
  const directory = await host.findEntityDirectory(scope, 'world', worldId)
  if (!directory) throw new Error('World folder was not found. Rescan the Workspace before deleting assets.')
  const manifest = await readWorldManifest(directory)
  if (!manifest) throw new Error('World manifest could not be read before deleting assets.')

  const { snapshot: deleted, result } = store.worldAssetDeletion.deleteWorldAssetsWithSnapshot(deletion)
  const entries: TrashEntry[] = []
  try {
    for (const asset of deleted.assets) {
      const { kind, entityId } = asset.selection
      const index = manifest.assets.find((file) => file.kind === kind && file.entityId === entityId)
      const snapshot: WorldAssetTrashSnapshot = { type: 'world-asset', deletion: { ...deleted, assets: [asset] } }
      const item = { rootPath, scope, kind: 'asset', entityId, displayName: asset.entity?.name, parentId: worldId, parentName } as const
      if (index && (await pathExists(join(directory, index.relativePath)))) {
        entries.push(
          await trashImage(store, { ...item, sourcePath: join(directory, index.relativePath), snapshot: { ...snapshot, index } }),
        )
      } else {
        entries.push(await trashPlaceholder({ ...item, sourcePath: join(directory, placeholderName(entityId)), snapshot }, asset.selection))
      }
    }
    // Whatever the world's file went on describing would come back into the recycle bin after its removal from there.
    await host.reconcileFromStore('world', worldId)
    return { result, itemIds: entries.map((entry) => entry.manifest.id) }
  } catch (error) {
    const blocked = new Map<string, unknown>()
    for (const entry of entries.toReversed()) {
      await takeBack(store, rootPath, entry).catch((undoError: unknown) => blocked.set(entry.manifest.entityId, undoError))
    }
    const assets = deleted.assets.filter(({ selection }) => !blocked.has(selection.entityId))
    if (assets.length > 0) store.worldAssetDeletion.restoreWorldAssetsFromRecycleBin({ ...deleted, assets })
    if (blocked.size === 0) throw error
    throw new AggregateError([error, ...blocked.values()], 'World asset deletion failed; retained files need reconciliation.')
  } finally {
    host.markDirty('world', worldId)
  }
}

/** The image of a world's draft goes to the recycle bin when the draft is dismissed, and comes back with it. */
export async function updateDraftAsset(host: RecycleBinHost, draftId: string, patch: DraftPatch): Promise<DraftAsset> {
  const { drafts } = host.store
  const draft = drafts.requireDraftAsset(draftId)
  const { worldId } = draft
  const world = worldId ? findLiveEntity(host.store, 'world', worldId) : null
  const isMapped = world !== null && host.store.requireExecutionWorkspace(world.workspaceId).kind !== 'team'
  if (!worldId || !isMapped) return drafts.updateDraftAsset(draftId, patch)
  try {
    if (draft.status === 'draft' && patch.status === 'dismissed') return await dismissDraft(host, draft, worldId, patch)
    if (draft.status === 'dismissed' && patch.status === 'draft') await restoreDraftImage(host, draftId)
    return drafts.updateDraftAsset(draftId, patch)
  } finally {
    host.markDirty('world', worldId)
  }
}

async function dismissDraft(host: RecycleBinHost, draft: DraftAsset, worldId: string, patch: DraftPatch): Promise<DraftAsset> {
  const { rootPath, scope, name } = requireEntityPlace(host, 'world', worldId)
  await host.reconcileFromStore('world', worldId)
  const directory = await host.findEntityDirectory(scope, 'world', worldId)
  const manifest = directory ? await readWorldManifest(directory) : undefined
  const index = manifest?.assets.find(({ kind, entityId }) => kind === 'draft' && entityId === draft.id)
  if (!directory || !manifest || !index) throw new Error('Draft file is unavailable. Rescan the Workspace first.')
  const entry = await trashImage(host.store, {
    rootPath,
    scope,
    sourcePath: join(directory, index.relativePath),
    kind: 'asset',
    entityId: draft.id,
    displayName: draft.label ?? undefined,
    parentId: worldId,
    parentName: name,
    snapshot: { type: 'world-draft', draft, index },
  })
  let dismissed: DraftAsset
  try {
    dismissed = host.store.drafts.updateDraftAsset(draft.id, patch)
  } catch (error) {
    await takeBack(host.store, rootPath, entry)
    throw error
  }
  await atomicWriteJson(join(directory, worldManifestName), { ...manifest, assets: manifest.assets.filter((file) => file !== index) })
  return dismissed
}

async function restoreDraftImage(host: RecycleBinHost, draftId: string): Promise<void> {
  const entries = await resolveRecycleBinItems(host, ['asset'])
  const entry = entries.find(({ manifest }) => manifest.entityId === draftId && isWorldDraftTrashSnapshot(manifest.snapshot))
  const [failure] = entry ? (await restoreTrashItems(host, [entry.manifest.id], ['asset'])).failures : []
  if (failure) throw new Error(failure.message)
}

/** A style is no more than a text in its world. */
export async function keepRemovedStyle(host: RecycleBinHost, worldId: string, style: WorldStyleProfile): Promise<void> {
  const { rootPath, scope, name: parentName } = requireEntityPlace(host, 'world', worldId)
  const directory = await provideEntityDirectory(host, scope, 'world', worldId)
  const payloadName = placeholderName(style.id)
  const snapshot: WorldStyleTrashSnapshot = { type: 'world-style', style }
  const item = { rootPath, scope, kind: 'asset', entityId: style.id, displayName: style.name, parentId: worldId, parentName } as const
  await trashPlaceholder({ ...item, sourcePath: join(directory, payloadName), payloadName, snapshot }, { styleId: style.id })
}

async function trashImage(store: LocalStore, request: TrashRequest): Promise<TrashEntry> {
  const entry = await moveToTrash(request)
  relocateRegisteredFiles(store, request.sourcePath, entry.payloadPath)
  return entry
}

export function placeholderName(entityId: string): string {
  return `.tovan-asset-${safeSegment(entityId, 'asset')}.json`
}

export function trashPlaceholder(request: TrashRequest, selection: WorldAssetSelection | { styleId: string }): Promise<TrashEntry> {
  return createTrashItem(request, {
    fill: (path) => atomicWriteJson(path, { format: 'tovan-world-asset-recycle-payload', version: 1, selection }),
    undo: (path) => rm(path, { force: true }),
  })
}

async function takeBack(store: LocalStore, rootPath: string, { manifest, itemPath, payloadPath }: TrashEntry): Promise<void> {
  const sourcePath = join(rootPath, manifest.originalRelativePath)
  if (manifest.payloadName.startsWith('.tovan-asset-')) await rm(payloadPath)
  else await moveWithoutOverwrite(payloadPath, sourcePath)
  relocateRegisteredFiles(store, payloadPath, sourcePath)
  await cleanupTrashItemMetadata(itemPath)
}
