/*
 * Marks a finished conflict resolution as completed and limits how many of its backups stay on
 * disk. Records lie in two places: the backups in the store's recovery directory, and the folders
 * moved aside under the conflict recovery root of the workspace. Completion writes or updates both
 * records first, then lists what is alike and prunes it. Before a folder is deleted, its media are
 * given a sound copy elsewhere in the workspace.
 */
import { rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { WORKSPACE_CONFLICT_RESOLUTIONS, type WorkspaceConflictResolution } from '#bridge/local-store/workspace-folder'
import { isOneOf, type JsonRecord } from '#schema/record-reading'
import type { LocalStore } from '../../store'
import { atomicWriteJson, conflictRecoveryRoot, hasFormat, hasTexts, readJson, readOptionalDirectoryEntries } from '../formats'
import { isInside } from '../paths'
import { copyIntoMediaStore, forgetRegisteredFiles, groupFileLocations } from '../recycle-bin'
import { inspectAssetFile } from './legacy-media'

export const managedRecordName = 'managed-recovery.json'
export const CONFLICT_RECORD_FORMAT = 'tovan-workspace-conflict-recovery'
const CLIENT_RECORD_FORMAT = 'tovan-workspace-client-recovery'
/** For each account, folder and kind of resolution. */
const completedRecoveryRetention = 3

interface ManagedRecovery {
  path: string
  record: JsonRecord & { rootPath: string; recoveryPath: string; createdAt: string }
}

export async function listManagedRecoveries(parent: string, format: string): Promise<ManagedRecovery[]> {
  const found: ManagedRecovery[] = []
  for (const entry of await readOptionalDirectoryEntries(parent)) {
    const path = join(parent, entry.name)
    // Whatever is no directory, or has no record of the wanted format with all three texts, is
    // left out here, so pruning never touches it.
    const record = entry.isDirectory() ? await readJson(join(path, managedRecordName)) : undefined
    if (!hasFormat(record, format) || !hasTexts(record, 'rootPath', 'recoveryPath', 'createdAt')) continue
    if (isOneOf(WORKSPACE_CONFLICT_RESOLUTIONS, record.resolution)) found.push({ path, record })
  }
  return found
}

/** Marks the backups of a resolution as completed and removes the oldest of their kind. Those of failed ones stay for ever. */
export async function completeAndPruneRecoveryArtifacts(
  store: LocalStore,
  rootPath: string,
  resolution: WorkspaceConflictResolution,
  recoveryPath: string,
): Promise<void> {
  const { workspaces } = store
  const { userId: ownerId } = store.getAccessContext()
  const now = new Date().toISOString()
  const completion = {
    format: CLIENT_RECORD_FORMAT,
    version: 1,
    ownerId,
    rootPath,
    resolution,
    recoveryPath,
    createdAt: now,
    completedAt: now,
  }
  // Written before the backups are listed below, so that this one can count among the completed.
  await atomicWriteJson(join(recoveryPath, managedRecordName), completion)
  const isAlike = ({ record }: ManagedRecovery) =>
    record.ownerId === ownerId && record.resolution === resolution && resolve(record.rootPath) === resolve(rootPath)
  // Records of another account, folder or kind of resolution neither use up the three places nor
  // get pruned.
  const movedAside = (await listManagedRecoveries(conflictRecoveryRoot(rootPath), CONFLICT_RECORD_FORMAT)).filter(isAlike)
  // The folder that was moved aside names its backup in `recoveryPath`, which is how the two are
  // paired.
  const own = movedAside.find(({ record }) => record.recoveryPath === recoveryPath)
  if (own) {
    own.record.completedAt = now
    await atomicWriteJson(join(own.path, managedRecordName), own.record)
  }
  // A backup counts only if its record names the very folder it lies in.
  const backups = (await listManagedRecoveries(workspaces.getWorkspaceRecoveryDirectory(), CLIENT_RECORD_FORMAT)).filter(
    (backup) => isAlike(backup) && resolve(backup.record.recoveryPath) === backup.path,
  )
  // These stay even when they are older than the three newest.
  const kept = [recoveryPath, own?.path, workspaces.getWorkspaceUpgradeBackup(), workspaces.getWorkspaceRelocation()?.recoveryDirectory]
  for (const recoveries of [backups, movedAside]) {
    // Newest first, since ISO times sort as text. Of five completed, `slice(3)` leaves the two
    // oldest to be pruned; uncompleted ones are neither counted nor removed.
    const completed = recoveries
      .filter(({ record }) => record.completedAt)
      .sort((one, other) => other.record.createdAt.localeCompare(one.record.createdAt))
    for (const { path } of completed.slice(completedRecoveryRetention)) if (!kept.includes(path)) await prune(store, rootPath, path)
  }
}

/** Sees to it that each of the blobs that has a sound copy anywhere has one in the workspace for which `counts` holds. */
export async function keepInWorkspace(
  store: LocalStore,
  rootPath: string,
  blobHashes: ReadonlySet<string>,
  counts: (path: string) => boolean,
) {
  for (const [blobHash, paths] of groupFileLocations(store)) {
    if (!blobHashes.has(blobHash)) continue
    const lasting = paths.filter((path) => isInside(rootPath, path) && counts(path))
    // The lasting copies come first, so that a sound one ends the search without any copying. A
    // damaged copy is skipped and the next path tried.
    for (const filePath of new Set([...lasting, ...paths])) {
      if ((await inspectAssetFile(filePath, blobHash)) !== 'valid') continue
      if (!lasting.includes(filePath))
        store.blobs.registerAssetFilePath(blobHash, await copyIntoMediaStore(rootPath, { blobHash, filePath }))
      break
    }
  }
}

/** Backups hold registered copies of media, and may hold the last. */
async function prune(store: LocalStore, rootPath: string, folder: string): Promise<void> {
  const blobHashes = new Set(store.blobs.listAssetFilesBeginningWith(folder).map(({ blobHash }) => blobHash))
  // Must precede the deletion: if copying fails, the folder and its media are still there.
  await keepInWorkspace(store, rootPath, blobHashes, (path) => !isInside(folder, path))
  await rm(folder, { recursive: true, force: true })
  forgetRegisteredFiles(store, folder)
}
