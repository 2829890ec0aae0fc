import { join } from 'node:path'
import { createEmptyDocument } from '#schema/canvas/canvas-document'
import { classifyProjectFile, isMediaKind, type ProjectAsset, type ProjectFileKind } from '../formats'
import { createTurnLimit, followSpelling, hasStamp, type ListedFile, listFiles, listMissing, undoHalfMoves } from '../mirror/indexed-files'
import type { AdoptedFolder } from '../mirror/mirror-entity'
import { holdsBlob, registerVerifiedFile } from '../recycle-bin'
import type { FolderContext } from '../service/folder-context'
import { describeFailure } from '../service/public-errors'
import { type ChangedFile, createFileNodeId, FileMerge } from './file-merge'
import { importProjectFile } from './import-file'
import { listNodes } from './node-content'
import type { ProjectFolder } from './project-folder'

export type ProjectFile = ListedFile & { kind: ProjectFileKind }

const RETRY_AFTER_MS = 60_000

/** Scripts come first and workbooks last, so that a workbook finds its script's node. */
export async function listProjectFiles({ directory, manifest }: ProjectFolder): Promise<ProjectFile[]> {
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
  { isNewToStore }: { isNewToStore: boolean },
): Promise<Omit<AdoptedFolder, 'directory'> & { assets: ProjectAsset[] }> {
  const { store } = context
  const { directory, manifest } = folder
  const { projectId } = manifest
  const nodeIds = isNewToStore ? new Set(listNodes(store.canvas.peekCanvasDocument(projectId)).map(({ id }) => id)) : undefined
  const known = manifest.assets.filter(({ windowId }) => nodeIds?.has(windowId) ?? true)
  const entries = new Map(followSpelling(known, files).map((entry) => [entry.relativePath, entry]))
  const failures: string[] = []
  const unreadKinds = new Set<ProjectFileKind>()
  const fail = (file: ProjectFile, error: unknown) => {
    unreadKinds.add(file.kind)
    const message = describeFailure(error)
    failures.push(message.includes(file.relativePath) ? message : `${message}: ${join(directory, file.relativePath)}`)
  }

  const present = await undoHalfMoves(directory, files, manifest.assets)
  const changed: ChangedFile[] = []
  const isTurnOver = createTurnLimit()
  let isPartial = false
  for (const file of present) {
    const entry = entries.get(file.relativePath)
    const isTrusted =
      entry && hasStamp(file, entry) && (!isMediaKind(file.kind) || (!isNewToStore && store.blobs.getAssetFile(entry.blobHash)))
    if (isTrusted) continue
    // A workbook without a script is met again in every turn.
    if (file.kind !== 'storyboard' && changed.length > 0 && isTurnOver()) {
      isPartial = true
      unreadKinds.add(file.kind)
      continue
    }
    await readUnlessUnreadable(context, folder, file, entry).then(
      (read) => changed.push(read),
      (error: unknown) => fail(file, error),
    )
  }
  const missing = await listMissing(folder, [...entries.values()], files)
  if (changed.length === 0 && missing.length === 0) return { assets: [...entries.values()], failures, isPartial }

  // Nothing is awaited from here on, so no other save comes between this reading and this writing.
  const stored = store.canvas.getCanvasDocument(projectId) ?? createEmptyDocument('solo')
  const merge = new FileMerge(stored, [...entries.values()], missing)
  for (const file of changed) {
    try {
      merge.take(file)
    } catch (error) {
      fail(file, error)
    }
  }
  const merged = merge.finish(unreadKinds)
  if (merged.document !== stored) store.canvas.saveCanvasDocument(projectId, merged.document)
  return { assets: merged.entries, failures, isPartial }
}

async function readUnlessUnreadable(
  context: FolderContext,
  folder: ProjectFolder,
  file: ProjectFile,
  entry: ProjectAsset | undefined,
): Promise<ChangedFile> {
  const { unreadableFiles } = context
  const path = join(folder.directory, file.relativePath)
  const known = unreadableFiles.get(path)
  if (known && hasStamp(file, known) && performance.now() - known.triedAt < RETRY_AFTER_MS) throw known.error
  unreadableFiles.delete(path)
  return readChangedFile(context, folder, file, entry).catch((error: unknown) => {
    const { sizeBytes, modifiedAtMs } = file
    unreadableFiles.set(path, { sizeBytes, modifiedAtMs, error, triedAt: performance.now() })
    throw error
  })
}

async function readChangedFile(
  context: FolderContext,
  { directory, manifest, scope }: ProjectFolder,
  file: ProjectFile,
  entry: ProjectAsset | undefined,
): Promise<ChangedFile> {
  const { store } = context
  const { projectId } = manifest
  const filePath = join(directory, file.relativePath)
  if (entry && isMediaKind(file.kind)) {
    const { blobHash, windowId } = entry
    if (await holdsBlob(filePath, blobHash)) {
      await registerVerifiedFile(store, { blobHash, filePath })
      store.write(() => store.blobReferences.bindBlobToWorkspace(blobHash, scope.workspace.id, 'canvas_node', `${projectId}:${windowId}`))
      return { ...file, blobHash }
    }
    store.blobs.removeAssetFilePath(blobHash, filePath)
  }
  const content = await importProjectFile(context, filePath, file.kind, { projectId, windowId: entry?.windowId ?? createFileNodeId() })
  return { ...file, blobHash: content.blobHash, content }
}
