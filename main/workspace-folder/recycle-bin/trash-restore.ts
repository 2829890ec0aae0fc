import { rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { RecycleBinBatchResult, RecycleBinItem } from '#bridge/local-store/workspace-folder'
import { failureMessage } from '#schema/generation/technical-message'
import {
  atomicWriteJson,
  cleanEntityName,
  entityDirectoryName,
  readWorldManifest,
  type WorldAsset,
  type WorldManifest,
  worldManifestName,
} from '../formats'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, isInside, manifestPath, numberedName } from '../paths'
import { moveWithoutOverwrite } from '../paths/safe-move'
import { listDeletedHomes } from './deleted-homes'
import { listIds } from './node-document'
import { restoreCanvasNodeTrashItem } from './node-restore'
import { findLiveEntity, type RecycleBinHost } from './recycle-bin-host'
import { toRecycleBinItem } from './recycle-previews'
import { registerRecycleMediaFiles, relocateRegisteredFiles } from './registered-files'
import { listAssetNodes, returnReplacedWork } from './replaced-work'
import { listOthersOf } from './same-things'
import { prepareStoreRestore, type StoreRestore } from './store-restore'
import { isCanvasNodeTrashSnapshot, type TrashEntry, type TrashItemKind } from './trash-item-format'
import { pickEntries, resolveRecycleBinItems } from './trash-listing'
import { removeTrashItems } from './trash-removal'
import { cleanupRestoredTrashItem, moveToRestoredTarget } from './trash-moves'

/** A project finds its world again, and a node its project. */
const RESTORE_ORDER: readonly TrashItemKind[] = ['world', 'project', 'node', 'asset']

/** An item that fails stays in the recycle bin, and the others go on. */
export async function restoreTrashItems(
  host: RecycleBinHost,
  itemIds: readonly string[],
  kinds = RESTORE_ORDER,
): Promise<RecycleBinBatchResult> {
  if (itemIds.length === 0) return { items: [], failures: [] }
  const all = await resolveRecycleBinItems(host, kinds)
  const { entries: chosen, failures } = pickEntries(all, itemIds)
  const entries = [...new Set([...chosen, ...chosen.flatMap((entry) => listAssetNodes(entry, all))])]
  // Of two states of the same content, the last one comes back.
  entries.sort(
    ({ manifest: one }, { manifest: other }) =>
      kinds.indexOf(one.kind) - kinds.indexOf(other.kind) || other.deletedAt.localeCompare(one.deletedAt),
  )
  const restored: { entry: TrashEntry; restoredName: string }[] = []
  for (const entry of entries) {
    try {
      requireParent(
        host,
        entry,
        all.filter((other) => !restored.some((back) => back.entry === other)),
      )
      const restoredName = await (entry.manifest.kind === 'node' ? restoreNode(host, entry) : restorePayload(host, entry))
      restored.push({ entry, restoredName })
    } catch (error) {
      failures.push({ id: entry.manifest.id, message: failureMessage(error) })
    }
  }
  const others = listOthersOf(
    restored.map(({ entry }) => entry),
    all,
  )
  await removeTrashItems(
    host,
    others.map(({ manifest }) => manifest.id),
    null,
  )
  host.requestFullScan()
  const countSkipped = createSkippedConnectionCounter(host)
  return {
    items: restored.map(({ entry, restoredName }) => ({ ...toRecycleBinItem(entry), restoredName, ...countSkipped(entry) })),
    failures,
  }
}

/** Enters a restored image into its world's manifest, in place of any other of that asset. */
export async function indexRestoredImage(directory: string, manifest: WorldManifest, index: WorldAsset, path: string, name: string) {
  const { size, mtimeMs } = await stat(path)
  const restored = { ...index, relativePath: manifestPath(directory, path), sourceTitle: name, sizeBytes: size, modifiedAtMs: mtimeMs }
  const assets = [...manifest.assets.filter(({ entityId }) => entityId !== index.entityId), restored]
  await atomicWriteJson(join(directory, worldManifestName), { ...manifest, assets })
}

function requireParent(host: RecycleBinHost, entry: TrashEntry, deleted: readonly TrashEntry[]): void {
  const { store } = host
  const { kind, parentId, parentName = parentId } = entry.manifest
  if (!parentId) return
  if (kind === 'node' && !findLiveEntity(store, 'project', parentId)) throw new Error(`Restore project “${parentName}” first.`)
  if (kind === 'asset' && !findLiveEntity(store, 'world', parentId)) throw new Error(`Restore World “${parentName}” first.`)
  const [home] = listDeletedHomes(host, entry, deleted)
  if (home) throw new Error(`Restore “${home.manifest.displayName}” first.`)
}

const restoreNode = async (host: RecycleBinHost, entry: TrashEntry) =>
  (await returnReplacedWork(host, entry)) ?? restoreCanvasNodeTrashItem(host, entry)

async function restorePayload(host: RecycleBinHost, entry: TrashEntry): Promise<string> {
  const { kind, entityId, parentId = '' } = entry.manifest
  const record = prepareStoreRestore(host.store, entry)
  await registerRecycleMediaFiles(host.store, entry)
  const name =
    kind === 'asset' ? await restoreWorldImage(host, entry, record, parentId) : await moveBack(host, entry, record, entry.scope.rootPath)
  host.markDirty(kind === 'project' ? 'project' : 'world', kind === 'asset' ? parentId : entityId)
  await cleanupRestoredTrashItem(entry)
  return name
}

async function restoreWorldImage(host: RecycleBinHost, entry: TrashEntry, record: StoreRestore, worldId: string): Promise<string> {
  if (!record.image) return restoreWithoutImage(entry, record)
  const { folderName, index } = record.image
  const directory = await host.findEntityDirectory(entry.scope, 'world', worldId)
  if (!directory) throw new Error('Original World folder was not found.')
  const manifest = await readWorldManifest(directory)
  if (!manifest) throw new Error('Original World manifest is unavailable.')
  try {
    return await moveBack(host, entry, record, join(directory, folderName), (path, name) =>
      indexRestoredImage(directory, manifest, index, path, name),
    )
  } catch (error) {
    await atomicWriteJson(join(directory, worldManifestName), manifest)
    throw error
  }
}

/** The payload is a placeholder, which has no place in the world's folder. */
async function restoreWithoutImage({ payloadPath }: TrashEntry, record: StoreRestore): Promise<string> {
  const name = record.findFreeName(record.name)
  record.restore(name, payloadPath)
  await rm(payloadPath)
  return name
}

/** What comes back keeps its name as far as that is free, unless the user has renamed the payload. */
async function moveBack(
  { store }: RecycleBinHost,
  { manifest, payloadPath, scope }: TrashEntry,
  record: StoreRestore,
  folder: string,
  index?: (path: string, name: string) => Promise<void>,
): Promise<string> {
  const { kind, payloadName, originalRelativePath } = manifest
  const suffix = kind === 'asset' ? '' : `.${kind}`
  const payload = payloadName.toLowerCase().endsWith(suffix) ? payloadName : payloadName + suffix
  const name = record.findFreeName(payload === basename(originalRelativePath) ? record.name : cleanEntityName(payload))
  const requested = join(folder, kind === 'project' || kind === 'world' ? entityDirectoryName(name, `.${kind}`) : payload)
  if (!isInside(scope.rootPath, requested)) throw new Error('Recycle-bin restore target escaped its Workspace scope.')
  await ensureSafeWorkspaceDirectory(scope.rootPath, dirname(requested))
  await assertSafeWorkspacePath(scope.rootPath, payloadPath)
  // A folder names its project or World.
  const path = await moveToRestoredTarget(payloadPath, requested, kind === 'asset' ? undefined : (number) => numberedName('', number + 1))
  try {
    await index?.(path, name)
    store.write(() => {
      record.restore(name, path)
      relocateRegisteredFiles(store, payloadPath, path)
    })
  } catch (error) {
    await moveWithoutOverwrite(path, payloadPath)
    throw error
  }
  return name
}

/** Counted when the whole batch is back, and each connection for the first of its nodes only. */
function createSkippedConnectionCounter({ store }: RecycleBinHost): (entry: TrashEntry) => Pick<RecycleBinItem, 'skippedConnectionCount'> {
  const settled = new Map<string, Set<unknown>>()
  return ({ manifest: { snapshot } }) => {
    if (!isCanvasNodeTrashSnapshot(snapshot)) return {}
    const ids = settled.get(snapshot.projectId) ?? listIds(store.canvas.getCanvasDocument(snapshot.projectId)?.connections)
    const skipped = snapshot.connections.filter(({ id }) => !ids.has(id))
    for (const { id } of skipped) ids.add(id)
    settled.set(snapshot.projectId, ids)
    return { skippedConnectionCount: skipped.length }
  }
}
