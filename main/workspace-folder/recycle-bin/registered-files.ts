import { join, relative } from 'node:path'
import type { LocalStore } from '../../store'
import { hashFile } from '../../store/blobs/blob-files'
import { isMediaKind, mediaVersionsDirectoryName, readMediaVersionList, readProjectManifest, readWorldManifest } from '../formats'
import { assertSafeWorkspacePath, isInside, pathExists } from '../paths'
import { isWorldAssetTrashSnapshot, isWorldDraftTrashSnapshot, type TrashEntry } from './trash-item-format'

export interface MediaFile {
  blobHash: string
  filePath: string
}

export async function holdsBlob(filePath: string, blobHash: string): Promise<boolean> {
  return `sha256:${await hashFile(filePath)}` === blobHash
}

/** Tells the store that a file, or a folder with all its files, lies elsewhere now. */
export function relocateRegisteredFiles(store: LocalStore, sourcePath: string, targetPath: string): void {
  store.write(() => {
    for (const { blobHash, filePath } of listRegisteredFiles(store, sourcePath)) {
      if (filePath === sourcePath) store.blobs.forgetOtherBlobsAt(targetPath, blobHash)
      store.blobs.replaceAssetFilePath(blobHash, filePath, join(targetPath, relative(sourcePath, filePath)))
    }
  }, 'none')
}

/** For a file or folder that is gone. */
export function forgetRegisteredFiles(store: LocalStore, path: string): void {
  store.write(() => {
    for (const { blobHash, filePath } of listRegisteredFiles(store, path)) store.blobs.removeAssetFilePath(blobHash, filePath)
  }, 'none')
}

/** For a file that was found to hold the blob. The store may never have known it, as after a new installation. */
export async function registerVerifiedFile(store: LocalStore, { blobHash, filePath }: MediaFile, workspaceId?: string): Promise<void> {
  if (store.blobs.getAssetBlobRows([blobHash]).has(blobHash)) store.blobs.registerAssetFilePath(blobHash, filePath)
  else if ((await store.assets.importAssetFile(filePath, { preserveSourcePath: true })).blobHash !== blobHash) {
    throw new Error('Recovery media changed while rebuilding its index.')
  }
  if (workspaceId) store.write(() => store.blobReferences.bindBlobToWorkspace(blobHash, workspaceId, 'stored_asset', blobHash), 'none')
}

/**
 * Verifies and registers the media of a project, a world, a world asset or a draft, wherever its payload lies now. In a project's
 * or a world's folder, files may have been edited or deleted. They keep nothing from coming back, and the next scan takes that in.
 */
export async function registerRecycleMediaFiles(store: LocalStore, entry: TrashEntry, payloadPath = entry.payloadPath): Promise<void> {
  const isFolder = entry.manifest.kind !== 'asset'
  for (const file of await listPayloadMedia(entry, payloadPath)) {
    if (isFolder && !(await pathExists(file.filePath))) continue
    await assertSafeWorkspacePath(entry.scope.rootPath, file.filePath)
    if (await holdsBlob(file.filePath, file.blobHash)) await registerVerifiedFile(store, file, entry.scope.workspace.id)
    else if (!isFolder) throw new Error('Recovery media failed integrity verification. Files were preserved.')
  }
}

/** The media files that a project's or a world's folder lists; undefined without a manifest. A missing earlier video is left out. */
export async function listEntityMedia(directory: string, kind: 'project' | 'world'): Promise<MediaFile[] | undefined> {
  const assets =
    kind === 'world'
      ? (await readWorldManifest(directory))?.assets
      : (await readProjectManifest(directory))?.assets.filter((asset) => isMediaKind(asset.kind))
  const files = assets?.map(({ blobHash, relativePath }) => ({ blobHash, filePath: join(directory, relativePath) }))
  for (const { blobHash, fileName } of files && kind === 'project' ? await readMediaVersionList(directory) : []) {
    const filePath = join(directory, mediaVersionsDirectoryName, fileName)
    if (await pathExists(filePath)) files?.push({ blobHash, filePath })
  }
  return files
}

async function listPayloadMedia({ manifest: { kind, snapshot } }: TrashEntry, payloadPath: string): Promise<MediaFile[]> {
  if (kind === 'project' || kind === 'world') {
    const files = await listEntityMedia(payloadPath, kind)
    if (!files) throw new Error('Recovery directory manifest is unavailable. Files were preserved.')
    return files
  }
  const index = isWorldAssetTrashSnapshot(snapshot) || isWorldDraftTrashSnapshot(snapshot) ? snapshot.index : undefined
  return index ? [{ blobHash: index.blobHash, filePath: payloadPath }] : []
}

function listRegisteredFiles(store: LocalStore, path: string): MediaFile[] {
  return store.blobs.listAssetFilesBeginningWith(path).filter(({ filePath }) => isInside(path, filePath))
}
