import { constants, copyFile, rm, unlink } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import { isBlobHash } from '#schema/blob-hash'
import { extensionFromMimeType } from '#schema/media-types'
import { isWindowsSharingFailure } from '../../platform/shared-files'
import type { LocalStore } from '../../store'
import { blobFilePath } from '../../store/blobs/blob-files'
import type { AssetFile } from '../../store/blobs/blob-store'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { readOptionalDirectoryEntries, temporaryPathFor, workspaceMediaRoot } from '../formats'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, isInside, pathExists, uniquePath, withoutExtension } from '../paths'
import { assertFree, moveWithoutOverwrite } from '../paths/safe-move'
import { holdsBlob, type MediaFile, moveToTrash, registerVerifiedFile, relocateRegisteredFiles } from '../recycle-bin'
import type { TrashRequest } from '../recycle-bin/trash-moves'
import type { FolderContext } from '../service/folder-context'
import { hasStamp, readStamp } from './indexed-files'

const FALLBACK_EXTENSIONS = { image: '.png', video: '.mp4', audio: '.mp3' }

export function mediaExtension({ filePath, mimeType }: AssetFile, kind: keyof typeof FALLBACK_EXTENSIONS): string {
  const candidates = [extname(filePath).toLowerCase(), extensionFromMimeType(mimeType)]
  return candidates.find((extension) => /^\.[a-z0-9]{1,8}$/.test(extension) && extension !== '.bin') ?? FALLBACK_EXTENSIONS[kind]
}

/**
 * Gives the blob a file at a free path. One in the media store is moved there, so that it takes its space once; any other is
 * copied, since it is somebody's. False when the copy that the store names no longer holds the blob.
 */
export async function materializeMediaFile(context: FolderContext, { blobHash, filePath }: MediaFile, target: string): Promise<boolean> {
  const rootPath = context.requireActiveRoot()
  if (!isInside(rootPath, target)) throw new Error('Media materialization target escaped the active Workspace.')
  // The folder around it is there, unless all went with the drive: nothing may be copied to where that was.
  const folder = dirname(target)
  await assertSafeWorkspacePath(rootPath, dirname(folder))
  await ensureSafeWorkspaceDirectory(dirname(folder), folder)
  if (await pathExists(target)) throw new Error(`Workspace media target already exists: ${target}`)
  if (isInside(rootPath, filePath)) await assertSafeWorkspacePath(rootPath, filePath)
  if (isInside(workspaceMediaRoot(rootPath), filePath)) {
    await moveMediaFile(context.store, { blobHash, filePath }, target)
    return true
  }
  const [source, stamp] = [`${blobHash} ${filePath}`, await readStamp(filePath)]
  if (hasStamp(stamp, context.brokenMedia.get(source))) return false
  context.store.blobs.forgetOtherBlobsAt(target, blobHash)
  const temporary = temporaryPathFor(target)
  let isMoved = false
  try {
    await copyFile(filePath, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    if (!(await holdsBlob(temporary, blobHash))) {
      context.brokenMedia.set(source, stamp)
      return false
    }
    await moveWithoutOverwrite(temporary, target)
    isMoved = true
  } finally {
    if (!isMoved) await rm(temporary, { force: true })
  }
  context.store.blobs.registerAssetFilePath(blobHash, target)
  return true
}

/** Moves a file to the first free name for its new title, and answers that path. The hash is given for a blob's file. */
export async function followTitle(
  store: LocalStore,
  filePath: string,
  { folder, title, extension, isReserved }: { folder: string; title: string; extension: string; isReserved: (path: string) => boolean },
  blobHash: string | undefined,
): Promise<string> {
  if ([title, withoutExtension(title, extension)].some((name) => filePath === join(folder, name + extension))) return filePath
  const target = await uniquePath(folder, title, extension, isReserved)
  const isRegistered = blobHash !== undefined && store.blobs.getAssetBlobRows([blobHash]).has(blobHash)
  await (isRegistered ? moveMediaFile(store, { blobHash, filePath }, target) : moveWithoutOverwrite(filePath, target))
  return target
}

/** The store knows both places meanwhile, so that neither a reader nor a start after a kill finds the blob gone. */
async function moveMediaFile({ blobs }: LocalStore, { blobHash, filePath }: MediaFile, target: string): Promise<void> {
  blobs.forgetOtherBlobsAt(target, blobHash)
  blobs.registerAssetFilePath(blobHash, target)
  await moveWithoutOverwrite(filePath, target).catch((error: unknown) => {
    blobs.removeAssetFilePath(blobHash, target)
    throw error
  })
  blobs.replaceAssetFilePath(blobHash, filePath, target)
}

/**
 * Takes a file out of sight whose node or asset shows other media now. It may be the only copy of something paid for, so it
 * goes back to the media store, unless that or the `twin` holds the same.
 */
export async function retireMediaFile(context: FolderContext, file: MediaFile, twin?: string): Promise<void> {
  const { store } = context
  const rootPath = context.requireActiveRoot()
  const { blobHash, filePath } = file
  if (!isBlobHash(blobHash))
    throw workspaceFailure('WORKSPACE_BACKUP_INTEGRITY_FAILED', `Workspace media failed integrity verification: ${filePath}`)
  const kept = blobFilePath(workspaceMediaRoot(rootPath), blobHash, extname(filePath).toLowerCase())
  await assertSafeWorkspacePath(rootPath, filePath)
  if (!store.blobs.getAssetBlobRows([blobHash]).has(blobHash)) await registerVerifiedFile(store, file)
  for (const copy of twin ? [twin, kept] : [kept]) if (await removeWhenDoubled(store, file, copy)) return
  // A file that no longer is the blob must not take the place of a sound copy. It stays, and is taken in as a new one.
  if ((await pathExists(kept)) && (await holdsBlob(kept, blobHash))) return store.blobs.replaceAssetFilePath(blobHash, filePath, kept)
  await ensureSafeWorkspaceDirectory(rootPath, dirname(kept))
  // What has the blob's name there and isn't the blob is damaged.
  await rm(kept, { force: true })
  await moveMediaFile(store, file, kept)
}

/** For the file of a node or an asset that is gone. When it stays, it must keep its entry, or it would be taken for a new one. */
export async function recycleFile(context: FolderContext, request: Omit<TrashRequest, 'rootPath'>): Promise<boolean> {
  const { sourcePath } = request
  try {
    await assertFree(sourcePath)
    const { payloadPath } = await moveToTrash({ ...request, rootPath: context.requireActiveRoot() })
    relocateRegisteredFiles(context.store, sourcePath, payloadPath)
    return true
  } catch (error) {
    if (isWindowsSharingFailure(error)) context.heldFiles.add(sourcePath)
    console.warn('[TovanStudio][local-workspace] A file could not be moved to the recycle bin.', error)
    return false
  }
}

/** Deletes the file when the other one is proved to hold its blob. */
export async function removeWhenDoubled({ blobs }: LocalStore, { blobHash, filePath }: MediaFile, other: string): Promise<boolean> {
  if (!(await pathExists(other)) || !(await holdsBlob(other, blobHash)) || !(await holdsBlob(filePath, blobHash))) return false
  // Texts are no blobs.
  if (blobs.getAssetBlobRows([blobHash]).has(blobHash)) blobs.replaceAssetFilePath(blobHash, filePath, other)
  await unlink(filePath)
  return true
}

/** After a new installation the store knows nothing of what lies in the media store, such as earlier images. */
export async function registerStoredMedia(context: FolderContext, blobHashes: Iterable<string>, workspaceId: string): Promise<void> {
  const mediaRoot = workspaceMediaRoot(context.requireActiveRoot())
  for (const blobHash of blobHashes) {
    if (!isBlobHash(blobHash) || context.store.blobs.getAssetFile(blobHash)) continue
    const path = blobFilePath(mediaRoot, blobHash, '')
    for (const entry of await readOptionalDirectoryEntries(dirname(path))) {
      const filePath = join(dirname(path), entry.name)
      if (entry.isFile() && filePath.startsWith(path) && (await holdsBlob(filePath, blobHash))) {
        await registerVerifiedFile(context.store, { blobHash, filePath }, workspaceId)
      }
    }
  }
}
