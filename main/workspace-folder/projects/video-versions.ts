import { join } from 'node:path'
import { isEqual } from '#schema/is-equal'
import type { JsonRecord } from '#schema/record-reading'
import type { EarlierVideo } from '../../db'
import {
  type MediaVersionFile,
  mediaVersionsDirectoryName,
  type ProjectAsset,
  readMediaVersionList,
  readOptionalDirectoryEntries,
  sha256Hex,
  writeMediaVersionList,
} from '../formats'
import { unlessHeld } from '../mirror/held-files'
import { materializeMediaFile, mediaExtension, removeWhenDoubled } from '../mirror/media-files'
import { writeNewFiles } from '../mirror/new-files'
import { lstatOrNull, uniquePath } from '../paths'
import { holdsBlob, registerVerifiedFile } from '../recycle-bin'
import type { FolderContext } from '../service/folder-context'
import { contentHashOf, fileTitleOf, listNodes, type StoredNode } from './node-content'

/** The list of a folder says nothing of how a video was made. */
const UNKNOWN_FACTS = {
  mediaKind: 'video',
  source: 'generated',
  width: null,
  height: null,
  durationSeconds: null,
  generationRunId: null,
  generationTaskId: null,
  generationSnapshot: {},
} as const

/** Keeps a copy of each earlier version of the project's videos, with a list of them. Answers whether all are there. */
export async function exportProjectVideoVersions(
  context: FolderContext,
  directory: string,
  { projectId, document, assets }: { projectId: string; document: JsonRecord; assets: readonly ProjectAsset[] },
  canWait: () => boolean,
): Promise<boolean> {
  const { store } = context
  const folder = join(directory, mediaVersionsDirectoryName)
  const histories = store.mediaVersions.listEarlierVideos(projectId, document)
  const before = await readMediaVersionList(directory)
  const listedNames = new Map(before.toReversed().map((copy) => [copyKey(copy), copy.fileName]))
  const present = new Set((await readOptionalDirectoryEntries(folder)).filter((entry) => entry.isFile()).map(({ name }) => name))
  const versions = listNodes(document).flatMap((node) => (histories.get(node.id) ?? []).map((version) => ({ ...version, node })))
  const names = new Map<EarlierVideo, string | undefined>()
  for (const version of versions) {
    const listedName = listedNames.get(copyKey(version))
    // A listed copy isn't read again, and keeps its name when its node gets another title. Some drives spell names in
    // another way than the list, and find them all the same.
    if (listedName !== undefined && (present.has(listedName) || (await isFile(join(folder, listedName))))) names.set(version, listedName)
  }
  const missing = versions.filter((version) => !names.has(version))
  const { entries, isFinished } = await writeNewFiles(missing, canWait, (version) =>
    unlessHeld(context, () => provideCopy(context, folder, version.node, version), undefined),
  )
  for (const [index, version] of missing.entries()) names.set(version, entries[index])
  const copies = versions.flatMap((version): MediaVersionFile[] => {
    const { id: versionId, windowId, blobHash, createdAt } = version
    const fileName = names.get(version)
    return fileName ? [{ fileName, versionId, windowId, blobHash, isCurrent: false, createdAt }] : []
  })
  if (isEqual(copies, before)) return isFinished
  await writeMediaVersionList(directory, projectId, copies)
  // A version that is shown again needs no second file.
  for (const former of before.filter(({ fileName }) => !copies.some((copy) => copy.fileName === fileName))) {
    const [shown, filePath] = [assets.find(isCopyOf(former)), join(folder, former.fileName)]
    if (!shown || !(await isFile(filePath))) continue
    const remove = () => removeWhenDoubled(store, { blobHash: former.blobHash, filePath }, join(directory, shown.relativePath))
    await unlessHeld(context, remove, false, filePath)
  }
  return isFinished
}

/** Where the list has a copy of the video that this file holds. */
export async function findVersionCopy(directory: string, entry: ProjectAsset): Promise<string | undefined> {
  const copy = entry.kind === 'video' ? (await readMediaVersionList(directory)).find(isCopyOf(entry)) : undefined
  return copy && join(directory, mediaVersionsDirectoryName, copy.fileName)
}

/** Gives the videos of a project that the store has got from its folder their histories back. */
export async function adoptVideoVersions({ store }: FolderContext, directory: string, projectId: string): Promise<void> {
  const copies = await readMediaVersionList(directory)
  const document = store.canvas.getCanvasDocument(projectId)
  if (copies.length === 0 || !document) return
  const { workspaceId } = store.requireProject(projectId)
  // The history of each node begins with the video that it shows.
  store.mediaVersions.seedVideoVersions(projectId, document)
  const videoIds = new Set(listNodes(document).flatMap((node) => (contentHashOf(node, 'video') ? node.id : [])))
  for (const { fileName, windowId, blobHash, createdAt = new Date().toISOString() } of copies) {
    const filePath = join(directory, mediaVersionsDirectoryName, fileName)
    if (!videoIds.has(windowId) || !(await isFile(filePath)) || !(await holdsBlob(filePath, blobHash))) continue
    await registerVerifiedFile(store, { blobHash, filePath }, workspaceId)
    const { mimeType = null, sizeBytes = null } = store.blobs.getAssetFile(blobHash) ?? {}
    const version = { ...UNKNOWN_FACTS, projectId, windowId, blobHash, mimeType, sizeBytes, createdAt }
    store.write(() => {
      const id = store.repositories.canvasMediaVersions.insertRecovered(version, false, () => true)
      if (id) store.blobReferences.bindBlobToWorkspace(blobHash, workspaceId, 'canvas_media_history', `${projectId}:${id}`)
    })
  }
}

/** Answers the copy's name. */
async function provideCopy(context: FolderContext, folder: string, node: StoredNode, version: EarlierVideo) {
  const { blobHash, createdAt, id } = version
  const file = context.store.blobs.getAssetFile(blobHash)
  if (!file) return undefined
  const extension = mediaExtension(file, 'video')
  const name = `${fileTitleOf(node).slice(0, 50)}-${createdAt.replace(/\D/g, '').slice(0, 14)}-${sha256Hex(id).slice(0, 8)}`
  const usual = join(folder, name + extension)
  if ((await isFile(usual)) && (await holdsBlob(usual, blobHash))) {
    context.store.blobs.registerAssetFilePath(blobHash, usual)
    return name + extension
  }
  const path = await uniquePath(folder, name, extension)
  return (await materializeMediaFile(context, file, path)) ? path.slice(folder.length + 1) : undefined
}

function copyKey({ windowId, blobHash }: { windowId: string; blobHash: string }): string {
  return `${windowId} ${blobHash}`
}

function isCopyOf({ windowId, blobHash }: { windowId: string; blobHash: string }) {
  return (other: { windowId: string; blobHash: string }) => other.windowId === windowId && other.blobHash === blobHash
}

async function isFile(path: string): Promise<boolean> {
  return (await lstatOrNull(path))?.isFile() === true
}
