import { readFile } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { JsonRecord } from '#schema/record-reading'
import {
  cleanProjectFileTitle,
  isMediaKind,
  mappedTitleIsUnchanged,
  type ProjectAsset,
  type ProjectFileKind,
  replaceFile,
  scriptFileExtension,
  storyboardFileExtension,
} from '../formats'
import { unlessHeld } from '../mirror/held-files'
import { compareWithEntry, createReservations, readStamp } from '../mirror/indexed-files'
import { followTitle, materializeMediaFile, mediaExtension, recycleFile, retireMediaFile } from '../mirror/media-files'
import { createNameChooser, writeNewFiles } from '../mirror/new-files'
import { findLastDocument, isArriving } from '../mirror/shared-histories'
import { isPlainName, pathExists } from '../paths'
import type { FolderContext } from '../service/folder-context'
import { isFileNodeId } from './file-merge'
import { contentHashOf, fileTitleOf, listFileKinds, listNodes, renderContent, type StoredNode } from './node-content'
import type { ProjectFolder } from './project-folder'
import { findVersionCopy } from './video-versions'

const EXTENSIONS = { text: '.md', script: scriptFileExtension, storyboard: storyboardFileExtension }

export interface NewNodeFile {
  node: StoredNode
  kind: ProjectFileKind
  blobHash: string
}

/**
 * Makes the files follow their nodes, but for the new ones that can wait, and answers their entries. The file of a node that
 * hasn't changed isn't even looked at.
 */
export async function writeNodeFiles(
  context: FolderContext,
  folder: ProjectFolder,
  document: JsonRecord,
  canWait: (file: NewNodeFile) => boolean,
): Promise<{ assets: ProjectAsset[]; isFinished: boolean }> {
  const nodes = new Map(listNodes(document).map((node) => [node.id, node]))
  const isOwnChange = findOwnChanges(context, folder, nodes)
  const assets = new Map<string, ProjectAsset>()
  for (const entry of followLateCanvas(folder.manifest.assets, nodes)) {
    const node = nodes.get(entry.windowId)
    const isCurrent = node && contentHashOf(node, entry.kind) === entry.blobHash && hasTitleOf(entry, node)
    // Its node's item takes the file along, as soon as nobody has that open.
    const isAwaited = !node && context.removedNodes.get(folder.manifest.projectId)?.has(entry.windowId)
    const follow = () => reconcileMappedFile(context, folder, entry, node)
    const isLeft = isCurrent || isAwaited || !isOwnChange(entry.windowId, entry.kind, entry)
    const next = isLeft ? entry : await unlessHeld(context, follow, entry, join(folder.directory, entry.relativePath))
    if (next) assets.set(`${entry.kind}:${entry.windowId}`, next)
  }
  const missing = [...nodes.values()].flatMap((node) =>
    listFileKinds(node).flatMap((kind): NewNodeFile[] => {
      const isLeft = assets.has(`${kind}:${node.id}`) || !isOwnChange(node.id, kind)
      const blobHash = isLeft ? undefined : contentHashOf(node, kind)
      return blobHash ? [{ node, kind, blobHash }] : []
    }),
  )
  const [choosePath, reserve] = [createNameChooser(), createReservations(folder.directory, folder.manifest.assets)]
  const { entries, isFinished } = await writeNewFiles(missing, canWait, (file) => {
    const isReserved = reserve(({ windowId }) => windowId === file.node.id)
    const write = () => exportNodeFile(context, folder, file, (...name) => choosePath(...name, isReserved))
    return unlessHeld(context, write, undefined)
  })
  return { assets: [...assets.values(), ...entries.filter((entry) => entry !== undefined)], isFinished }
}

/**
 * While another computer's work is arriving, its files may be here before its canvas. So each writes only those files that it alone has changed
 * since the two had a canvas in common.
 */
function findOwnChanges(context: FolderContext, folder: ProjectFolder, nodes: ReadonlyMap<string, StoredNode>) {
  const common = isArriving(context, folder) ? findLastDocument(context, folder.id) : undefined
  if (!common) return () => true
  const former = new Map(listNodes(common).map((node) => [node.id, node]))
  return (windowId: string, kind: ProjectFileKind, entry?: ProjectAsset) => {
    const [before, now] = [former.get(windowId), nodes.get(windowId)]
    const [hash, title] = [contentHashOf(before, kind), before && fileTitleOf(before)]
    const isChangedElsewhere = hash !== entry?.blobHash || (entry && before && !hasTitleOf(entry, before))
    return !isChangedElsewhere && (hash !== contentHashOf(now, kind) || title !== (now && fileTitleOf(now)))
  }
}

/** A cloud drive may bring files before the canvas that has their nodes. The nodes that they got meanwhile give them back. */
function followLateCanvas(entries: readonly ProjectAsset[], nodes: ReadonlyMap<string, StoredNode>): readonly ProjectAsset[] {
  const isOrphan = ({ windowId }: ProjectAsset) => isFileNodeId(windowId) && !nodes.has(windowId)
  if (!entries.some(isOrphan)) return entries
  const taken = new Set(entries.map(({ kind, windowId }) => kind + windowId))
  return entries.map((entry) => {
    const { kind, blobHash } = entry
    const owner =
      isOrphan(entry) && [...nodes.values()].find((node) => !taken.has(kind + node.id) && contentHashOf(node, kind) === blobHash)
    if (!owner) return entry
    taken.add(kind + owner.id)
    return { ...entry, windowId: owner.id }
  })
}

function hasTitleOf({ sourceTitle, relativePath, kind }: ProjectAsset, node: StoredNode): boolean {
  return sourceTitle === node.title || mappedTitleIsUnchanged(sourceTitle, cleanProjectFileTitle(relativePath, kind), fileTitleOf(node))
}

/** Undefined when the node has no file afterwards. */
async function reconcileMappedFile(
  context: FolderContext,
  folder: ProjectFolder,
  entry: ProjectAsset,
  node: StoredNode | undefined,
): Promise<ProjectAsset | undefined> {
  const { directory, scope, manifest } = folder
  const { kind, relativePath } = entry
  if (!isPlainName(relativePath)) return undefined
  const source = join(directory, relativePath)
  const blobHash = contentHashOf(node, kind)
  const onDisk = await compareWithEntry(directory, entry)
  if (onDisk === 'changed') return entry
  if (onDisk === 'missing') return blobHash === entry.blobHash ? entry : undefined
  if (node && isMediaKind(kind) && blobHash !== entry.blobHash && (blobHash || isInHistory(context, manifest.projectId, entry))) {
    await retireMediaFile(context, { blobHash: entry.blobHash, filePath: source }, await findVersionCopy(directory, entry))
    return undefined
  }
  if (!node || !blobHash) {
    const parent = { parentId: manifest.projectId, parentName: manifest.name }
    return (await recycleFile(context, { scope, sourcePath: source, kind: 'node', entityId: entry.windowId, ...parent }))
      ? undefined
      : entry
  }
  const sourceTitle = fileTitleOf(node)
  const extension = kind === 'script' || kind === 'storyboard' ? EXTENSIONS[kind] : extname(relativePath)
  const name = {
    folder: directory,
    title: sourceTitle,
    extension,
    isReserved: createReservations(directory, manifest.assets)((other) => other === entry),
  }
  const path = hasTitleOf(entry, node) ? source : await followTitle(context.store, source, name, isMediaKind(kind) ? blobHash : undefined)
  if (!isMediaKind(kind) && blobHash !== entry.blobHash) await writeContent(context, path, node, kind)
  return { ...entry, relativePath: basename(path), sourceTitle, blobHash, ...(await readStamp(path)) }
}

/** There the user can choose it again, though its node shows nothing at present. */
function isInHistory({ store }: FolderContext, projectId: string, { windowId, blobHash }: ProjectAsset): boolean {
  return store.mediaVersions.listCanvasMediaVersions(projectId, windowId).some((version) => version.blobHash === blobHash)
}

const MOST_EARLIER_WORKBOOKS = 10

async function writeContent(
  { earlierWorkbooks }: FolderContext,
  path: string,
  node: StoredNode,
  kind: Parameters<typeof renderContent>[1],
): Promise<void> {
  const content = renderContent(node, kind)
  if (typeof content === 'string') return replaceFile(path, content)
  const shown = earlierWorkbooks.get(path) ?? ((await pathExists(path)) ? [await readFile(path)] : [])
  // It stays as it is when a program holds it.
  earlierWorkbooks.set(path, shown)
  // Whoever opens it later sees the new one, and may type in it what an earlier one said.
  const earlier = (await isOpenInSpreadsheet(path)) ? shown : []
  await replaceFile(path, content)
  // The first is what the user has saved or found, and the last ones what they may have opened since.
  earlierWorkbooks.set(path, [...(earlier.length < MOST_EARLIER_WORKBOOKS ? earlier : earlier.toSpliced(1, 1)), content])
}

/** The locks that Excel, LibreOffice and WPS lay beside a workbook for as long as it is open. */
async function isOpenInSpreadsheet(path: string): Promise<boolean> {
  const name = basename(path)
  const locks = [`~$${name}`, `.~lock.${name}#`, `.~${name}`].map((lock) => pathExists(join(dirname(path), lock)))
  return (await Promise.all(locks)).includes(true)
}

/** Undefined for media of which the store has no file. */
async function exportNodeFile(
  context: FolderContext,
  { directory }: ProjectFolder,
  { node, kind, blobHash }: NewNodeFile,
  choosePath: (folder: string, title: string, extension: string) => Promise<string>,
): Promise<ProjectAsset | undefined> {
  const sourceTitle = fileTitleOf(node)
  let path: string
  if (isMediaKind(kind)) {
    const file = context.store.blobs.getAssetFile(blobHash)
    if (!file) return undefined
    path = await choosePath(directory, sourceTitle, mediaExtension(file, kind))
    if (!(await materializeMediaFile(context, file, path))) return undefined
  } else {
    path = await choosePath(directory, sourceTitle, EXTENSIONS[kind])
    await writeContent(context, path, node, kind)
  }
  return { relativePath: basename(path), windowId: node.id, sourceTitle, kind, blobHash, ...(await readStamp(path)) }
}
