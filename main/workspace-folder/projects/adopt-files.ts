/*
 * Takes what has changed among a project folder's files over to its canvas, and answers the
 * entries for the manifest. It works in rounds: a file whose stamp and blob still fit its entry is
 * passed over, one that has already been read is merged, and the others are handed back as
 * `readOn`. Running that only puts results into `context.fileReadings`, where the next adoption
 * finds them by path and stamp. So slow reading happens apart from the canvas, and the merge
 * itself runs from loading the document to saving it without a pause.
 */
import { join } from 'node:path'
import { type CanvasDocument, type CanvasWindow, createEmptyDocument } from '#schema/canvas/canvas-document'
import { followStoryboardEdits } from '#schema/canvas/removed-shots'
import { replaceCanvasWork } from '#schema/canvas/replaced-work/index'
import { createId } from '#schema/canvas/create-id'
import { runWithConcurrency } from '#schema/run-with-concurrency'
import { describeRefusedWorkbook } from '#schema/scripts/spreadsheets/refused-workbook'
import { ScriptSpreadsheetImportError } from '#schema/scripts/spreadsheets/spreadsheet-import-error'
import { hashFile } from '../../store/blobs/blob-files'
import { classifyProjectFile, isMediaKind, type ProjectAsset, type ProjectFileKind } from '../formats'
import { hasBeenHere, listRecent } from '../mirror/arrivals'
import { describeUnread } from '../mirror/held-files'
import {
  createTurnLimit,
  followSpelling,
  hasStamp,
  hasStayed,
  type ListedFile,
  listFiles,
  listMissing,
  readStamp,
  undoHalfMoves,
} from '../mirror/indexed-files'
import { recycleFile, removeWhenDoubled } from '../mirror/media-files'
import type { AdoptedFolder, Adoption } from '../mirror/mirror-entity'
import { copyIdOf, holdsBlob, listTrashedEntityIds, registerVerifiedFile } from '../recycle-bin'
import type { FileReading, FolderContext } from '../service/folder-context'
import { type ChangedFile, FileMerge } from './file-merge'
import { importProjectFile } from './import-file'
import { contentHashOf, listFileKinds, listNodes } from './node-content'
import { ownEntriesOf, type ProjectFolder } from './project-folder'
import { noteRemovedNodes } from './removed-nodes'
import { noteTakenEdits, withTakenEdit } from './taken-edits'

export type ProjectFile = ListedFile & { kind: ProjectFileKind }

/**
 * Holds for readings that failed. One that succeeded stays good for as long as the file keeps its
 * stamp.
 */
const RETRY_AFTER_MS = 60_000
const FILES_AT_ONCE = 4

/** Scripts come first and workbooks last, so that a workbook finds its script's node. */
export async function listProjectFiles({ directory, manifest }: ProjectFolder): Promise<ProjectFile[]> {
  // The manifest's kind goes before the one that the name suggests. A name with a leading dot
  // counts only when it is indexed.
  const indexed = new Map(manifest.assets.map(({ relativePath, kind }) => [relativePath, kind]))
  const kindOf = (name: string) => indexed.get(name) ?? (name.startsWith('.') ? undefined : classifyProjectFile(name))
  const rank = ({ kind }: ProjectFile) => (kind === 'script' ? 0 : kind === 'storyboard' ? 2 : 1)
  const files = await listFiles(directory, '', (name) => kindOf(name) !== undefined)
  return files
    .flatMap((file) => {
      const kind = kindOf(file.relativePath)
      return kind ? { ...file, kind } : []
    })
    .sort((one, other) => rank(one) - rank(other))
}

/** Folder to store, for the files of nodes. With `isNewToStore` none of them is taken on trust. */
export async function adoptProjectFiles(
  context: FolderContext,
  folder: ProjectFolder,
  files: readonly ProjectFile[],
  { isNewToStore, unsettledPaths, startedAt }: Pick<Adoption, 'unsettledPaths' | 'startedAt'> & { isNewToStore: boolean },
): Promise<Omit<AdoptedFolder, 'directory'> & { assets: ProjectAsset[] }> {
  const { store, fileReadings } = context
  const { directory, manifest } = folder
  const { projectId } = manifest
  // For a project new to the store, entries count only if the canvas has their node. Otherwise
  // this is undefined, and `known` keeps them all.
  const nodeIds = isNewToStore ? new Set(listNodes(store.canvas.peekCanvasDocument(projectId)).map(({ id }) => id)) : undefined
  const known = manifest.assets.filter(({ windowId }) => nodeIds?.has(windowId) ?? true)
  const entries = new Map(followSpelling(known, files).map((entry) => [entry.relativePath, withTakenEdit(context, folder, entry)]))
  const failures: string[] = []
  const unreadKinds = new Set<ProjectFileKind>()
  // One unreadable file doesn't stop the others. Its kind is noted as well, since `merge.finish`
  // has to know of which kinds something is still unread. The path is added only where the message
  // doesn't name the file already.
  const fail = (file: ListedFile & { kind: ProjectFileKind }, error: unknown) => {
    unreadKinds.add(file.kind)
    const path = join(directory, file.relativePath)
    const message = error instanceof ScriptSpreadsheetImportError ? describeRefusedWorkbook(error, path) : describeUnread(error, path)
    failures.push(message.includes(file.relativePath) ? message : `${message}: ${path}`)
  }

  // Media whose blob isn't found here is read again even if its stamp fits. With an empty list, as
  // for a new project, that is so for all media.
  const present = store.blobs.findPresentAssets(
    isNewToStore ? [] : known.flatMap((entry) => (isMediaKind(entry.kind) ? entry.blobHash : [])),
  )
  const changed: ChangedFile[] = []
  const unread: ProjectFile[] = []
  let isUnsettled = false
  for (const file of await undoHalfMoves(context, directory, files, manifest.assets)) {
    const entry = entries.get(file.relativePath)
    const isTrusted = entry && hasStamp(file, entry) && (!isMediaKind(file.kind) || present.has(entry.blobHash))
    if (isTrusted) continue
    const path = join(directory, file.relativePath)
    // A result from an earlier `readFiles`, given only when the stamp is still that of the file as
    // listed now.
    const result = findReading(context, path, file, startedAt)
    if (result && 'file' in result) changed.push(result.file)
    else if (result) fail(file, result.error)
    else {
      unreadKinds.add(file.kind)
      // These changed while they were being read. They aren't queued again in this adoption but
      // reported, or a file that is still being written would be read over and over.
      if (unsettledPaths.has(path)) isUnsettled = true
      else unread.push(file)
    }
  }
  const absent = await listMissing(folder, [...entries.values()], files)
  const hasOthers = !isNewToStore && folder.histories.isShared
  // The computer that has deleted a node has made its item, too.
  const recorded = new Set<unknown>(hasOthers && absent.length > 0 ? await listTrashedEntityIds(folder.scope, 'node') : [])
  // Another computer has deleted the whole project while this one went on with it. That takes nothing off the canvas.
  const isProjectRecorded = !isNewToStore && absent.length > 0 && (await listTrashedEntityIds(folder.scope, 'project')).includes(projectId)
  // What its user has deleted there is told by its canvas.
  const unseen = absent.filter((entry) => isProjectRecorded || recorded.has(entry.windowId) || !hasBeenHere(context, directory, entry))
  for (const { relativePath } of files) context.seenFiles.add(join(directory, relativePath))
  const recent = listRecent(context, directory, { missing: absent, changed: [...changed, ...unread] })
  // What doesn't come either is written anew.
  for (const { relativePath, kind, windowId } of unseen)
    if (isProjectRecorded || ((recorded.has(windowId) || !isMediaKind(kind)) && !recent.has(relativePath))) entries.delete(relativePath)
  const awaited = hasOthers ? recent : new Set<string>()
  // Goes into the answer on both ways out. `failures` is the same array that `fail` fills, so what
  // the merge refuses further down is told, too. The caller takes a missing `readOn` as the sign
  // that everything has been read.
  const left = {
    failures,
    isUnsettled,
    ...(awaited.size > 0 && { isArriving: true }),
    ...(unread.length > 0 && { readOn: () => readFiles(context, folder, unread, entries, unsettledPaths) }),
  }
  // `unseen` is a part of `absent`, so equal lengths mean that no file is missing by a user's
  // doing. With nothing changed either, the canvas stays as it is, though `entries` may have lost
  // some to be written anew.
  if (changed.length === 0 && absent.length === unseen.length) return { assets: [...entries.values()], ...left }
  // Only a file with imported content and no entry needs the former nodes. The lookup has to be
  // done here, before the document is loaded.
  const hasNewFile = changed.some(({ content, relativePath }) => content && !entries.has(relativePath))
  const formerNodeIds = hasNewFile ? await listFormerNodeIds(context, folder) : new Set<string>()

  // Nothing is awaited from here on, so no other save comes between this reading and this writing.
  const stored = store.canvas.getCanvasDocument(projectId) ?? createEmptyDocument('solo')
  // Entries taken out above are to be written again, so the merge must not see them as missing.
  const missing = absent.filter(({ relativePath }) => entries.has(relativePath))
  const merge = new FileMerge(stored, [...entries.values()], missing, store.workspaces.getWrittenFiles(projectId) ?? {}, {
    projectId,
    recentCanvases: hasOthers ? (context.keptDocuments.get(projectId) ?? []).map(({ document }) => document) : [],
    hasArrived: (entry) => hasStayed(context, directory, entry),
    storedAs: (entry) => context.takenEdits.get(join(directory, entry.relativePath))?.storedAs,
    former: hasOthers ? ownEntriesOf(context, directory) : new Map(),
    changed,
    formerNodeIds,
    readWorld: () => {
      const worldId = store.repositories.projects.get(projectId)?.activeWorldId
      return worldId ? store.worlds.getWorld(worldId) : null
    },
  })
  // A file that the merge refuses becomes a failure of its own, and those after it are still
  // taken.
  for (const file of changed) {
    try {
      merge.take(file, awaited.has(file.relativePath))
      if (file.content?.kind === 'storyboard') context.earlierWorkbooks.set(join(directory, file.relativePath), [file.content.bytes])
    } catch (error) {
      fail(file, error)
    }
  }
  const merged = merge.finish(unreadKinds, new Set([...awaited, ...unseen.map(({ relativePath }) => relativePath)]))
  // Compared by identity: as long as it is the very object that was loaded, there is nothing to
  // save. The versions and the canvas are written together in one `store.write`.
  if (merged.document !== stored) {
    store.write(() => {
      // First, since what a node without a history shows becomes the version before.
      for (const edited of merge.editedMedia) addEditedVersion(context, projectId, edited)
      const [before, after] = [listNodes(stored), merged.document] as unknown as [CanvasWindow[], CanvasDocument]
      const followed = replaceCanvasWork(stored, { ...followStoryboardEdits(before, after) }, 'folder')
      // It may be the half of what another computer has edited, whose canvas then takes its place.
      store.canvas.saveCanvasDocument(projectId, followed, { updateProjectModifiedAt: !hasOthers })
    })
    // Nodes that already have an item in the recycle bin are left out of the state before, so that
    // they don't count as removed by this merge.
    const before = recorded.size > 0 ? { ...stored, windows: listNodes(stored).filter(({ id }) => !recorded.has(id)) } : stored
    noteRemovedNodes(context, projectId, before, merged.document)
  }
  noteTakenEdits(context, folder, changed, { before: stored, after: merged.document, entries: merged.entries })
  // Comes after the save: if that throws, the copies are still in the folder.
  for (const copy of merge.spareCopies) await removeSpareCopy(context, folder, copy, merged.entries)
  // Whoever was to have a file of the studio's own may be gone by now: then it is read as any other.
  const settled = [...merged.entries, ...changed.filter(({ content }) => !content)]
  // As long as others are to be read, nobody may have written down what has become of these, and both would be read in turns for ever.
  if (unread.length === 0) for (const { relativePath } of settled) fileReadings.delete(join(directory, relativePath))
  return { assets: merged.entries, ...left }
}

/** Of the nodes that are in the recycle bin or have a history. */
async function listFormerNodeIds({ store }: FolderContext, { scope, manifest }: ProjectFolder): Promise<Set<string>> {
  const withHistory = store.repositories.canvasMediaVersions.listWindowIds(manifest.projectId)
  return new Set([...(await listTrashedEntityIds(scope, 'node')), ...withHistory])
}

async function removeSpareCopy(
  context: FolderContext,
  { directory, scope, manifest }: ProjectFolder,
  { relativePath, blobHash, kind, windowId }: FileMerge['spareCopies'][number],
  entries: readonly ProjectAsset[],
): Promise<void> {
  const filePath = join(directory, relativePath)
  const own = entries.find((entry) => entry.windowId === windowId && entry.kind === kind && entry.blobHash === blobHash)
  // Only the studio numbers files so. Any other name may be that of a copy that the user has made.
  const isNumbered = /-\d+\.[^.]+$/.test(relativePath)
  // `clip-2.png` counts as numbered, `clip2.png` and `clip-2 final.png` don't. Where the double
  // can't simply be removed, the copy goes to the recycle bin and can be had back.
  if (own && isNumbered && (await removeWhenDoubled(context.store, { blobHash, filePath }, join(directory, own.relativePath)))) return
  const parent = { parentId: manifest.projectId, parentName: manifest.name }
  // The id is made from the content. Under the node's own id, the item would tell
  // `adoptProjectFiles` that the node has been deleted, while it is still on the canvas.
  await recycleFile(context, { scope, sourcePath: filePath, kind: 'node', entityId: copyIdOf(blobHash), ...parent })
}

/**
 * Runs inside the caller's `store.write`. The media came out of the folder, so no run, task or
 * snapshot belongs to it.
 */
function addEditedVersion({ store }: FolderContext, projectId: string, { windowId, mediaKind, media }: FileMerge['editedMedia'][number]) {
  const { blobHash, mimeType, sizeBytes, width, height, durationSeconds } = media
  store.mediaVersions.upsertCanvasMediaVersion({
    ...{ projectId, windowId, mediaKind, blobHash, mimeType, sizeBytes, width, height, durationSeconds },
    source: 'edited',
    generationRunId: null,
    generationTaskId: null,
    generationSnapshot: {},
    createdAt: new Date().toISOString(),
  })
}

/**
 * A failure is kept if it is less than a minute old or came after the scan began, so that one scan
 * doesn't try the same file twice. With the scan begun at 190,000 and now 200,000, the limit is
 * 140,000: a failure from 130,000 is tried again, one from 150,000 isn't. With the scan begun at
 * 100,000, the limit is 100,000, and one from 110,000 still holds.
 */
function findReading(
  { fileReadings }: FolderContext,
  path: string,
  file: ProjectFile,
  scanStartedAt: number,
): FileReading['result'] | undefined {
  const reading = fileReadings.get(path)
  const retriedBefore = Math.min(scanStartedAt, performance.now() - RETRY_AFTER_MS)
  const isValid = reading && hasStamp(file, reading) && ('file' in reading.result || reading.readAt > retriedBefore)
  return isValid ? reading.result : undefined
}

/** Reads for a while, so that what has been read shows on the canvas before the rest. A large video may take minutes. */
async function readFiles(
  context: FolderContext,
  folder: ProjectFolder,
  files: readonly ProjectFile[],
  entries: ReadonlyMap<string, ProjectAsset>,
  unsettledPaths: Set<string>,
): Promise<void> {
  // Files that don't get their turn are left without a reading, so the next adoption finds them
  // unread again.
  const isOver = createTurnLimit()
  const { signal } = context.reading
  const ownMedia = listOwnMedia(context, folder, entries)
  await runWithConcurrency(files, FILES_AT_ONCE, async (file) => {
    if (signal.aborted || isOver()) return
    const path = join(folder.directory, file.relativePath)
    // An error is kept as a result like any other, so one bad file neither ends the round nor is
    // read again at once.
    const result = await readChangedFile(context, folder, file, { entry: entries.get(file.relativePath), own: ownMedia.get(path) }).then(
      (read) => ({ file: read }),
      (error: unknown) => ({ error }),
    )
    // After an abort, the error may come from the abort and not from the file, so nothing is kept.
    if (signal.aborted) return
    const { sizeBytes, modifiedAtMs } = file
    // The file may have changed while it was read, and then the result fits neither state. A file
    // that is gone by now gives no stamp and counts as changed.
    const present = await readStamp(path).catch(() => undefined)
    if (hasStamp(file, present)) context.fileReadings.set(path, { sizeBytes, modifiedAtMs, result, readAt: performance.now() })
    else {
      unsettledPaths.add(path)
      // The reading may have told the store that this path holds the blob, which is no longer
      // certain.
      if ('file' in result) context.store.blobs.removeAssetFilePath(result.file.blobHash, path)
    }
  })
}

/** By their paths, the blobs that the studio has written for nodes before it was killed, and not indexed. */
function listOwnMedia(
  { store }: FolderContext,
  { directory, manifest }: ProjectFolder,
  entries: ReadonlyMap<string, ProjectAsset>,
): Map<string, string> {
  const indexed = new Set([...entries.values()].map(({ kind, windowId }) => kind + windowId))
  // The media that nodes show and no entry covers. The key joins kind and node, since one node can
  // have files of several kinds. When nothing is awaited, the store isn't asked for its files at
  // all.
  const awaited = new Set(
    listNodes(store.canvas.peekCanvasDocument(manifest.projectId)).flatMap((node) =>
      listFileKinds(node).flatMap((kind) => (isMediaKind(kind) && !indexed.has(kind + node.id) ? (contentHashOf(node, kind) ?? []) : [])),
    ),
  )
  const written = awaited.size > 0 ? store.blobs.listAssetFilesBeginningWith(directory) : []
  return new Map(written.flatMap(({ filePath, blobHash }) => (awaited.has(blobHash) ? [[filePath, blobHash]] : [])))
}

/**
 * Tries the cheap answers first: the file still has its entry's content, or it is one that the
 * studio wrote itself. Both come back without `content`, by which `adoptProjectFiles` tells them
 * from files that were really imported.
 */
async function readChangedFile(
  context: FolderContext,
  { directory, manifest, scope }: ProjectFolder,
  file: ProjectFile,
  { entry, own }: { entry: ProjectAsset | undefined; own: string | undefined },
): Promise<ChangedFile> {
  const { store, reading } = context
  const { projectId } = manifest
  const filePath = join(directory, file.relativePath)
  if (entry && isMediaKind(file.kind)) {
    const { blobHash, windowId } = entry
    // The size is compared first, since another size spares hashing the whole file. This is the
    // way of a file that only got a new date, as by being copied back.
    if (file.sizeBytes === entry.sizeBytes && `sha256:${await hashFile(filePath, reading.signal)}` === blobHash) {
      await registerVerifiedFile(store, { blobHash, filePath })
      store.write(() => store.blobReferences.bindBlobToWorkspace(blobHash, scope.workspace.id, 'canvas_node', `${projectId}:${windowId}`))
      return { ...file, blobHash }
    }
    // The content is another one now, so the store must not go on finding the old blob at this
    // path.
    store.blobs.removeAssetFilePath(blobHash, filePath)
  }
  if (!entry && own && (await holdsBlob(filePath, own))) return { ...file, blobHash: own }
  // A file with an entry stays with its node, and one without gets a new id.
  const content = await importProjectFile(context, filePath, file.kind, {
    projectId,
    windowId: entry?.windowId ?? createId('window_workspace'),
  })
  return { ...file, blobHash: content.blobHash, content }
}
