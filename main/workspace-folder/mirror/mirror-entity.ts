import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isCanvasDocument } from '#schema/canvas/read-canvas-document'
import { isEqual } from '#schema/is-equal'
import { isRecord } from '#schema/record-reading'
import { readWorldBundle } from '#schema/worlds/read-world-bundle'
import { canvasFileName, type EntityKind, readEntityId, readJson, worldFileName } from '../formats'
import { lstatOrNull, pathExists } from '../paths'
import { adoptProjectDirectory } from '../projects/adopt-project'
import { holdsOnlyFiles, isFileNodeId } from '../projects/file-merge'
import { listNodes } from '../projects/node-content'
import { reconcileProjectFromStore } from '../projects/write-project'
import { findLiveEntity, moveDeletedEntityToTrash, type RecycleBinHost } from '../recycle-bin'
import { captureEntityFolder, type EntityFolder, manifestNames, readEntityManifest } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { holdsOnlyPictures } from '../worlds/adopt-images'
import { adoptWorldDirectory } from '../worlds/adopt-world'
import { reconcileWorldFromStore } from '../worlds/write-world'
import { ArrivingDocumentError, awaitRest, isJustWritten } from './arrivals'
import { findEntityDirectory, provideEntityFolder, scopeOfDirectory } from './entity-folders'
import { listHeldFiles } from './held-files'
import { hasStayed, readStamp } from './indexed-files'
import { holdsOnlyHistories, isSharedScope } from './shared-histories'

/** How a scan takes in what it finds. */
export interface Adoption {
  host: RecycleBinHost
  folderWins: boolean
  /** In the time of `performance.now`. No file that can't be read is tried twice. */
  startedAt: number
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
  /** More may come, and nothing is written until then. */
  isArriving?: boolean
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
  if (knownId !== undefined) await followLateManifest(context, folder, knownId)
  if (baseline.get(folder.directory)?.id === undefined && (await isBeingFilled(context, folder))) return undefined
  context.heldFiles.clear()
  const adopt = kind === 'project' ? adoptProjectDirectory : adoptWorldDirectory
  const adopted = await awaitManifest(context, folder)
    .then(() => adopt(context, folder, adoption))
    .catch((error: unknown) => {
      if (!(error instanceof ArrivingDocumentError)) throw error
    })
  if (!adopted) return lookAgain(context, folder)
  context.arrivals.delete(folder.directory)
  const { directory, readOn, isUnsettled, isArriving } = adopted
  context.watchers.watchEntity(directory)
  if (readOn) return { ...folder, directory, readOn }
  const failures = [...adopted.failures, ...listHeldFiles(context)]
  if (failures.length > 0) throw new Error(failures.join('\n'))
  if (isUnsettled) context.pending.noteChangeIn(directory)
  else baseline.set(directory, await captureEntityFolder(directory, kind))
  if (isArriving) lookAgain(context, folder)
  return undefined
}

function lookAgain({ pending }: FolderContext, { directory }: EntityFolder): undefined {
  pending.putBack({ changedFolders: new Set([directory]) })
  pending.retryLater()
}

/** Another computer that shares the folder has just made it, or a cloud drive is bringing it. Its document may come last. */
async function isBeingFilled(context: FolderContext, folder: EntityFolder): Promise<boolean> {
  const { projects, worlds } = context.store.repositories
  const { directory, kind } = folder
  const manifest = await readEntityManifest(directory, kind)
  if (!manifest && (await holdsOnlyHistories(context, folder))) return true
  if (!manifest || (await pathExists(join(directory, kind === 'project' ? canvasFileName : worldFileName)))) return false
  const isKnown = 'projectId' in manifest ? projects.getIncludingDeleted(manifest.projectId) : worlds.findWorldStanding(manifest.worldId)
  if (isKnown) return false
  if (manifest.assets.length === 0) return true
  // After a while without another file, it is a project that has lost its document.
  const found = await lstatOrNull(directory)
  if (!found || !isJustWritten(found.mtimeMs)) return false
  lookAgain(context, folder)
  return true
}

/** Where several computers use the folder, files without a manifest may be a part of what another one has renamed. */
async function awaitManifest(context: FolderContext, { scope, kind, directory }: EntityFolder): Promise<void> {
  if (context.baseline.get(directory)?.id !== undefined || (await pathExists(join(directory, manifestNames[kind])))) return
  if (await isSharedScope(context, scope)) awaitRest(context, directory)
}

/** A cloud drive has brought the files first. What was made of them meanwhile gives way to the project or world that they are of. */
async function followLateManifest(context: FolderContext, { directory, kind }: EntityFolder, knownId: string): Promise<void> {
  const { store, baseline, pending } = context
  const manifest = await readEntityManifest(directory, kind)
  if (!manifest) return
  const id = 'projectId' in manifest ? manifest.projectId : manifest.worldId
  if (id === knownId || baseline.findDirectory(kind, id)) return
  baseline.forget(directory)
  context.unknownFolders = null
  if (!findLiveEntity(store, kind, knownId)) return
  const path = join(directory, kind === 'project' ? canvasFileName : worldFileName)
  const document = await readJson(path)
  const inFolder = new Map(listNodes(isRecord(document) ? document : null).map((node) => [node.id, node]))
  const own = new Set('projectId' in manifest ? manifest.assets.map(({ windowId }) => windowId) : [])
  // The arriving one's own document may be here already, or a part of it.
  const isMadeHere =
    kind === 'world'
      ? readWorldBundle(document)?.world.id === knownId
      : isCanvasDocument(document) && [...inFolder.keys()].every((nodeId) => isFileNodeId(nodeId) && !own.has(nodeId))
  // It would pass for that of the arriving one, and the store holds all of it.
  if (isMadeHere) await rm(path, { force: true })
  const stored = kind === 'project' ? store.canvas.peekCanvasDocument(knownId) : null
  const staysInFolder = !isMadeHere && listNodes(stored).every((node) => isEqual(node, inFolder.get(node.id)))
  if (kind === 'project' && (staysInFolder || holdsOnlyFiles(stored))) store.projects.archiveProjectForRecycleBin(knownId)
  else if (kind === 'world' && holdsOnlyPictures(store, knownId, directory)) store.worldArchive.archiveWorld(knownId)
  // It gets a folder of its own.
  else pending.markDirty(kind, knownId)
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

/** What can wait has to be due for the next scan. */
export function reconcileFromStore(context: FolderContext, kind: EntityKind, id: string, canWait = () => false): Promise<void> {
  return (kind === 'project' ? reconcileProjectFromStore : reconcileWorldFromStore)(context, id, canWait)
}

export function recycleBinHost(context: FolderContext): RecycleBinHost {
  return {
    store: context.store,
    requireActiveRoot: () => context.requireActiveRoot(),
    findEntityDirectory: (scope, kind, id) => findEntityDirectory(context, scope, kind, id),
    unwatchEntity: (directory) => context.watchers.unwatchEntity(directory),
    hasStayed: async (directory, relativePath) =>
      hasStayed(context, directory, { relativePath, ...(await readStamp(join(directory, relativePath))) }),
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
