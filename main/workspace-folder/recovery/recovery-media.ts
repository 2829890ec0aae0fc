/*
 * Finds the media files of a workspace that provably hold a blob of the account, and forgets
 * registered locations that don't. Candidates come from the store's registered locations, from the
 * manifests of projects and worlds, and from the workspace's media store. They are merged and then
 * checked by content, so a name or a manifest is never taken at its word. `forgetLostMedia`
 * depends on the complete result of `discoverRecoveryMedia`, as it drops what is absent from it.
 */
import { lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isBlobHash } from '#schema/blob-hash'
import type { LocalStore } from '../../store'
import { blobFilePath } from '../../store/blobs/blob-files'
import {
  accessibleScopes,
  indexEntityDirectories,
  readOptionalDirectoryEntries,
  readScopeMarker,
  scopeMarkerName,
  workspaceMediaRoot,
  type WorkspaceScope,
  type WorkspaceSnapshot,
} from '../formats'
import { createPathCheck, isInside } from '../paths'
import { findLiveEntity, holdsBlob, listEntityMedia, type MediaFile } from '../recycle-bin'

const safeExistingPath = createPathCheck({
  escaped: 'Recovery media path escaped its scope.',
  linked: () => 'Recovery media discovery does not follow symbolic links.',
})

/** Every file of the workspace that is verified to hold a medium of the account. */
export async function discoverRecoveryMedia(store: LocalStore, rootPath: string, baseline: WorkspaceSnapshot): Promise<MediaFile[]> {
  // Folder paths are built from these hashes in `listStoredMedia`, hence only well-formed ones.
  const wanted = new Set(store.blobs.listAccessibleAssetBlobHashes().filter(isBlobHash))
  const locations = store.blobs.listAssetFileLocations()
  const candidates: MediaFile[] = []
  for (const scope of accessibleScopes(store, rootPath)) {
    // A scope that fails this check adds neither its registered locations nor its manifests.
    if (!(await isOwnScope(rootPath, scope, baseline))) continue
    candidates.push(...locations.filter(({ filePath }) => isInside(scope.rootPath, filePath)), ...(await listScopeMedia(store, scope)))
  }
  candidates.push(...(await listStoredMedia(rootPath, wanted)))
  // A file found by two ways is hashed once. One path claimed for two hashes remains two
  // candidates, each checked by itself.
  const distinct = new Map(candidates.map(({ blobHash, filePath }) => [blobHash + filePath, { blobHash, filePath }]))
  const verified: MediaFile[] = []
  for (const file of distinct.values()) {
    // The cheap look-up comes first, so that no file is hashed for a blob the account can't reach.
    if (wanted.has(file.blobHash) && (await verifyMediaFile(rootPath, file, safeExistingPath))) verified.push(file)
  }
  return verified
}

/** In an older copy of the folder another picture may lie where the store has one. `found` is all that was verified. */
export function forgetLostMedia(store: LocalStore, rootPath: string, found: readonly MediaFile[]): void {
  const sound = new Set(found.map(({ blobHash, filePath }) => blobHash + filePath))
  const accessible = new Set(store.blobs.listAccessibleAssetBlobHashes())
  const scopes = accessibleScopes(store, rootPath)
  for (const { blobHash, filePath } of store.blobs.listAssetFileLocations()) {
    // Locations outside the scope folders, and those of blobs the account can't reach, are left as
    // they are.
    const isLost = accessible.has(blobHash) && !sound.has(blobHash + filePath) && scopes.some((scope) => isInside(scope.rootPath, filePath))
    if (isLost) store.blobs.removeAssetFilePath(blobHash, filePath)
  }
}

/** A file that changes while it is read proves nothing. One that vanishes meanwhile fails with its "ENOENT". */
export async function verifyMediaFile(
  root: string,
  { blobHash, filePath }: MediaFile,
  checkPath: typeof safeExistingPath,
): Promise<boolean> {
  if (!(await checkPath(root, filePath))) return false
  const before = await lstat(filePath)
  if (!before.isFile() || !(await holdsBlob(filePath, blobHash))) return false
  // Checked again, since a link may have taken the place of the file or a folder above it during
  // the hashing.
  await checkPath(root, filePath)
  const after = await lstat(filePath)
  // `dev` and `ino` reveal a file that was replaced, `size` and `mtimeMs` one that was written to.
  return after.isFile() && (['dev', 'ino', 'size', 'mtimeMs'] as const).every((field) => before[field] === after[field])
}

async function isOwnScope(rootPath: string, scope: WorkspaceScope, baseline: WorkspaceSnapshot): Promise<boolean> {
  if (!(await safeExistingPath(rootPath, scope.rootPath))) return false
  if (!(await safeExistingPath(rootPath, join(scope.rootPath, scopeMarkerName)))) {
    // Without a marker, the scope is accepted if the baseline knew an entity inside it.
    return baseline.entries.some(({ entityId, relativePath }) => entityId && isInside(scope.rootPath, join(rootPath, relativePath)))
  }
  const marker = await readScopeMarker(scope.rootPath)
  const { id, kind, ownerId } = scope.workspace
  // Only a personal workspace must also match in its owner.
  return marker?.workspaceId === id && marker.kind === kind && (kind !== 'personal' || marker.ownerId === ownerId)
}

async function listScopeMedia(store: LocalStore, scope: WorkspaceScope): Promise<MediaFile[]> {
  const files: MediaFile[] = []
  for (const kind of ['project', 'world'] as const) {
    for (const [id, directories] of await indexEntityDirectories(scope.rootPath, kind)) {
      // Directories of an entity that is gone, or that now belongs to another workspace, add
      // nothing.
      if (findLiveEntity(store, kind, id)?.workspaceId !== scope.workspace.id) continue
      // A damaged manifest may be the very reason for the conflict.
      for (const directory of directories) files.push(...((await listEntityMedia(directory, kind).catch(() => [])) ?? []))
    }
  }
  return files
}

async function listStoredMedia(rootPath: string, wanted: ReadonlySet<string>): Promise<MediaFile[]> {
  const files: MediaFile[] = []
  // Only folders where a wanted blob could lie are read, and each once, however many hashes share
  // it.
  for (const folder of new Set([...wanted].map((blobHash) => dirname(blobFilePath(workspaceMediaRoot(rootPath), blobHash, ''))))) {
    for (const { name } of await readOptionalDirectoryEntries(folder)) {
      // The name must be 64 lowercase hex digits with at most one short extension. It only claims
      // a hash; `verifyMediaFile` has to confirm it.
      const digits = /^([0-9a-f]{64})(\.[A-Za-z0-9]{1,16})?$/.exec(name)?.[1]
      if (digits) files.push({ blobHash: `sha256:${digits}`, filePath: join(folder, name) })
    }
  }
  return files
}
