import { join } from 'node:path'
import { canvasFileName, type EntityKind, readEntityId, readProjectManifest, readWorldManifest, worldFileName } from '../formats'
import { lstatOrNull, pathExists } from '../paths'
import { adoptProjectDirectory } from '../projects/adopt-project'
import { reconcileProjectFromStore } from '../projects/write-project'
import { findLiveEntity, moveDeletedEntityToTrash, type RecycleBinHost } from '../recycle-bin'
import { captureEntityFolder, type EntityFolder } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { adoptWorldDirectory } from '../worlds/adopt-world'
import { reconcileWorldFromStore } from '../worlds/write-world'
import { findEntityDirectory, provideEntityFolder, scopeOfDirectory } from './entity-folders'

/** How a scan takes in what it finds. */
export interface Adoption {
  host: RecycleBinHost
  folderWins: boolean
  /** The files that were changed while they were being read. They are left for the next scan. */
  unsettledPaths: Set<string>
  /** Of projects that the store is getting from their folders. */
  newProjectIds: Set<string>
  /** To be asked before an unknown file becomes something new: it may be one that was deleted. True when anything may have changed. */
  takeBackFromRecycleBin(): Promise<boolean>
}

export interface AdoptedFolder {
  /** It may have followed its entity's name. */
  directory: string
  /** Of files that could not be read. All else is done. */
  failures: string[]
  /** Set when the folder needs another turn. To be awaited before that, outside of any. */
  readOn?: () => Promise<void>
  /** The next scan has to look at it again. */
  isUnsettled?: boolean
}

export interface UnfinishedFolder extends EntityFolder {
  readOn: () => Promise<void>
}

/**
 * Takes in what was changed in the folder, and then writes what was changed in the store. Answers the folder when it has files
 * that must be read first.
 */
export async function mirrorFolder(
  context: FolderContext,
  folder: EntityFolder,
  adoption: Adoption,
): Promise<UnfinishedFolder | undefined> {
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
  if (knownId === undefined && (await isBeingFilled(context, folder))) return undefined
  const adopt = kind === 'project' ? adoptProjectDirectory : adoptWorldDirectory
  const { directory, failures, readOn, isUnsettled } = await adopt(context, folder, adoption)
  context.watchers.watchEntity(directory)
  if (readOn) return { ...folder, directory, readOn }
  if (failures.length > 0) throw new Error(failures.join('\n'))
  if (isUnsettled) context.pending.noteChangeIn(directory)
  else baseline.set(directory, await captureEntityFolder(directory, kind))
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
): Promise<UnfinishedFolder | undefined> {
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
