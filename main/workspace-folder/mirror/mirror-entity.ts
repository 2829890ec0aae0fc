import { join } from 'node:path'
import { canvasFileName, type EntityKind, readEntityId, readProjectManifest, readWorldManifest, worldFileName } from '../formats'
import { lstatOrNull, pathExists } from '../paths'
import { adoptProjectDirectory } from '../projects/adopt-project'
import { recycleRemovedNodes } from '../projects/removed-nodes'
import { reconcileProjectFromStore } from '../projects/write-project'
import { findLiveEntity, moveDeletedEntityToTrash, type RecycleBinHost } from '../recycle-bin'
import { captureEntityFolder, type EntityFolder } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { adoptWorldDirectory } from '../worlds/adopt-world'
import { reconcileWorldFromStore } from '../worlds/write-world'
import { findEntityDirectory, provideEntityFolder, scopeOfDirectory } from './entity-folders'

/** How a scan takes in what it finds. */
export interface Adoption {
  folderWins: boolean
  /** To be asked before an unknown file becomes something new: it may be one that was deleted. True when anything may have changed. */
  takeBackFromRecycleBin(): Promise<boolean>
}

export interface AdoptedFolder {
  /** It may have followed its entity's name. */
  directory: string
  /** Of files that could not be read. All else is done. */
  failures: string[]
  /** Some files are left for another turn. */
  isPartial: boolean
}

/**
 * Takes in what was changed in the folder, and then writes what was changed in the store. Answers the folder when it has so many
 * new files that it needs another turn.
 */
export async function mirrorFolder(context: FolderContext, folder: EntityFolder, adoption: Adoption): Promise<EntityFolder | undefined> {
  const { store, baseline } = context
  const { kind, scope } = folder
  if (!(await lstatOrNull(folder.directory))?.isDirectory()) return undefined
  const knownId = baseline.get(folder.directory)?.id
  if (knownId !== undefined && !findLiveEntity(store, kind, knownId) && (await readEntityId(folder.directory, kind)) === knownId) {
    context.watchers.unwatchEntity(folder.directory)
    await moveDeletedEntityToTrash(recycleBinHost(context), scope, kind, knownId, folder.directory)
    acknowledgeDeletion(context, kind, knownId)
    return undefined
  }
  if (kind === 'project' && knownId !== undefined && findLiveEntity(store, kind, knownId))
    await recycleRemovedNodes(context, recycleBinHost(context), folder, knownId)
  if (knownId === undefined && (await isBeingFilled(context, folder))) return undefined
  const adopt = kind === 'project' ? adoptProjectDirectory : adoptWorldDirectory
  const { directory, failures, isPartial } = await adopt(context, folder, adoption)
  context.watchers.watchEntity(directory)
  if (isPartial) return { ...folder, directory }
  if (failures.length > 0) throw new Error(failures.join('\n'))
  baseline.set(directory, await captureEntityFolder(directory, kind))
  return undefined
}

/** Another computer that shares the folder has just made it. Its document comes last, and is seen when it does. */
async function isBeingFilled({ store }: FolderContext, { directory, kind }: EntityFolder): Promise<boolean> {
  const { projects, worlds } = store.repositories
  if (kind === 'project') {
    const manifest = await readProjectManifest(directory)
    if (!manifest || manifest.assets.length > 0 || projects.getIncludingDeleted(manifest.projectId)) return false
  } else {
    const manifest = await readWorldManifest(directory)
    if (!manifest || manifest.assets.length > 0 || worlds.findWorldStanding(manifest.worldId)) return false
  }
  return !(await pathExists(join(directory, kind === 'project' ? canvasFileName : worldFileName)))
}

/** As `mirrorFolder`, for an entity of the store, which may be new or just deleted. */
export async function mirrorEntity(
  context: FolderContext,
  kind: EntityKind,
  id: string,
  adoption: Adoption,
): Promise<EntityFolder | undefined> {
  if (findLiveEntity(context.store, kind, id)) {
    const folder = await provideEntityFolder(context, kind, id)
    return folder && mirrorFolder(context, folder, adoption)
  }
  const directory = context.baseline.findDirectory(kind, id)
  const scope = directory && scopeOfDirectory(context, directory)
  return scope ? mirrorFolder(context, { scope, kind, directory }, adoption) : undefined
}

export function reconcileFromStore(context: FolderContext, kind: EntityKind, id: string): Promise<void> {
  return (kind === 'project' ? reconcileProjectFromStore : reconcileWorldFromStore)(context, id)
}

export function recycleBinHost(context: FolderContext): RecycleBinHost {
  return {
    store: context.store,
    requireActiveRoot: () => context.requireActiveRoot(),
    findEntityDirectory: (scope, kind, id) => findEntityDirectory(context, scope, kind, id),
    reconcileFromStore: (kind, id) => reconcileFromStore(context, kind, id),
    acknowledgeClientEntityDeletion: (kind, id) => acknowledgeDeletion(context, kind, id),
    markDirty(kind, id) {
      context.unknownFolders = null
      context.pending.markDirty(kind, id)
    },
    requestFullScan() {
      context.unknownFolders = null
      context.pending.requestFullScan()
    },
  }
}

/** At once, since a folder that the baseline knows and the store doesn't goes to the recycle bin. */
function acknowledgeDeletion(context: FolderContext, kind: EntityKind, id: string): void {
  const directory = context.baseline.findDirectory(kind, id)
  if (!directory) return
  context.watchers.unwatchEntity(directory)
  context.baseline.forget(directory)
  context.saveBaseline()
}
