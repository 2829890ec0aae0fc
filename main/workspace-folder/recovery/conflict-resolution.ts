/*
 * Carries out the choice between folder and store once a Workspace is in conflict. The media are
 * listed and the records backed up first. Then either the folders are moved aside for the store's
 * version or the store gives way to the folder, and a fresh scan has to end in the ready state.
 * Any failure before the resolution is recorded as completed goes through one catch, which brings
 * back the backed-up records and puts the host in conflict again. Order matters throughout,
 * because each step relies on what the earlier ones have saved.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { WorkspaceConflictResolution } from '#bridge/local-store/workspace-folder'
import type { LocalStore } from '../../store'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import {
  accessibleScopes,
  atomicWriteJson,
  conflictRecoveryRoot,
  createScopeMarker,
  readJson,
  scopeMarkerName,
  type WorkspaceSnapshot,
} from '../formats'
import { ensureSafeWorkspaceDirectory, isInside } from '../paths'
import { type MediaFile } from '../recycle-bin'
import { describeFailure } from '../service/public-errors'
import { backUpFilesystemVersion } from './filesystem-version'
import { completeAndPruneRecoveryArtifacts, keepInWorkspace } from './managed-recoveries'
import { backUpRecoveryRecord } from './recovery-backup'
import type { RecoveryHost } from './recovery-host'
import { discoverRecoveryMedia, forgetLostMedia } from './recovery-media'
import { restoreRecoveryClientRecords } from './recovery-rollback'
import { completeSharedSilentRepair, isActiveIdentity, repairReceiptKey, writeOwnerReceipt } from './repair-receipts'
import { yieldToFilesystem } from './use-filesystem'

/** Lets the folder or the store win, after a backup of both. After a failure the user has the same choice again. */
export async function resolveConflict(
  host: RecoveryHost,
  baseline: WorkspaceSnapshot | null,
  resolution: WorkspaceConflictResolution,
): Promise<void> {
  const { store } = host
  const { rootPath, status, conflict } = host.getState()
  if (!rootPath || status !== 'conflict' || !baseline || !conflict) throw new Error('There is no local Workspace conflict to resolve.')
  // Clears the conflict in the host's state, so the value read above is the only one left for the
  // catch to put back.
  host.updateState({ workspaceId: baseline.workspaceId, status: 'scanning', initializing: true, message: null, conflict: null })
  let path: string | undefined
  // Handed in to be filled rather than returned, so that paths added before a throw still reach
  // the rollback. It stays empty for restore_client.
  const newItemPaths: string[] = []
  try {
    const media = await discoverRecoveryMedia(store, rootPath, baseline)
    forgetLostMedia(store, rootPath, media)
    for (const { blobHash, filePath } of media) store.blobs.registerAssetFilePath(blobHash, filePath)
    path = await backUpRecoveryRecord(store, rootPath, resolution)
    // Stored as unfinished before any marker, folder or scan is touched, and with the backup's
    // path already in it. The entry with completed set to true replaces it only after the scan,
    // the media check and the receipts have all passed.
    store.workspaces.setWorkspaceRecoveryState({ path, rootPath, baseline, resolution, completed: false, silentRepairVersion: 1 })

    const restoringClientVersion = resolution === 'restore_client'
    await restoreScopeMarkers(store, rootPath)
    if (restoringClientVersion) await backUpFilesystemVersion(store, rootPath, path)
    else await yieldToFilesystem(store, rootPath, newItemPaths)
    await host.scanAfresh(rootPath, baseline, { restoringClientVersion })
    const scanned = host.getState()
    // The scan can report its failure in the state instead of throwing. Throwing here sends that
    // case through the same rollback.
    if (scanned.status !== 'ready') throw new Error(scanned.message ?? 'Workspace recovery did not finish.')
    if (restoringClientVersion) await requireMediaRestored(store, rootPath, baseline, media)
    await markRepairUnneeded(host, rootPath, resolution)
    store.workspaces.setWorkspaceRecoveryState({ path, rootPath, resolution, completed: true })
  } catch (error) {
    host.reopenConflict(baseline)
    host.updateState({ status: 'scanning', initializing: true })
    // Without a path the failure came before the backup was finished, so there is nothing to
    // restore and the error is reported as it is.
    const failure = path ? await rollBack(store, rootPath, path, newItemPaths, error) : error
    host.updateState({ status: 'conflict', initializing: false, message: describeFailure(failure), conflict })
    throw failure
  }
  // Outside the try, since the resolution already counts as completed: a failure to prune is
  // logged and must not set off a rollback.
  await completeAndPruneRecoveryArtifacts(store, rootPath, resolution, path).catch((error: unknown) =>
    console.warn('[local-workspace] Failed to prune completed recovery artifacts.', error),
  )
}

/** Answers the failure to report. */
async function rollBack(
  store: LocalStore,
  rootPath: string,
  path: string,
  newItemPaths: readonly string[],
  error: unknown,
): Promise<unknown> {
  try {
    // Records come first. If this throws, the new items are not deleted, as they may then hold the
    // only copies.
    await restoreRecoveryClientRecords(store, rootPath, path)
    // They hold nothing but copies of records that are alive again.
    for (const itemPath of newItemPaths) await rm(itemPath, { recursive: true, force: true })
    return error
  } catch (rollbackError) {
    const message = 'Workspace recovery failed; recovery records were retained.'
    return workspaceFailure('WORKSPACE_ROLLBACK_FAILED', new AggregateError([error, rollbackError], message))
  }
}

async function restoreScopeMarkers(store: LocalStore, rootPath: string): Promise<void> {
  for (const scope of accessibleScopes(store, rootPath)) {
    const markerPath = join(scope.rootPath, scopeMarkerName)
    if ((await readJson(markerPath)) !== undefined) continue
    await ensureSafeWorkspaceDirectory(rootPath, scope.rootPath)
    await atomicWriteJson(markerPath, createScopeMarker(scope))
  }
}

/** A medium that the store's version shows nowhere has no file in the new folders, and is kept in the media store. */
async function requireMediaRestored(
  store: LocalStore,
  rootPath: string,
  baseline: WorkspaceSnapshot,
  before: readonly MediaFile[],
): Promise<void> {
  // Compares by hash, so several files of one medium count once. With A, B and C before and only A
  // and C found now, B is missing. It runs again after keepInWorkspace, and must then come out
  // empty.
  const listMissing = async () => {
    const missing = new Set(before.map(({ blobHash }) => blobHash))
    for (const { blobHash } of await discoverRecoveryMedia(store, rootPath, baseline)) missing.delete(blobHash)
    return missing
  }
  const missing = await listMissing()
  if (missing.size === 0) return
  await keepInWorkspace(store, rootPath, missing, (path) => !isInside(conflictRecoveryRoot(rootPath), path))
  if ((await listMissing()).size > 0)
    throw new Error('Workspace recovery did not restore all available media. Recovery records were retained.')
}

/** The user has chosen, so nothing of the losing side may come back by itself. */
async function markRepairUnneeded(host: RecoveryHost, rootPath: string, resolution: WorkspaceConflictResolution): Promise<void> {
  const { store } = host
  const [rootWorkspaceId, localWorkspaceId] = [host.getState().workspaceId, store.getActiveLocalWorkspaceId()]
  // The ids are read after the scan, which may have changed them, and both are needed to build the
  // receipt key.
  if (!rootWorkspaceId || !localWorkspaceId) throw new Error('Explicit recovery lost its Workspace identity.')
  const repair = { rootPath, rootWorkspaceId, localWorkspaceId, ownerId: store.getAccessContext().userId }
  store.silentRepair.applySilentWorkspaceRepair({
    receiptKey: repairReceiptKey(repair),
    receipt: { explicitResolution: resolution },
    expected: repair,
  })
  await completeSharedSilentRepair(store, repair, async () => {
    // Guards against a change of account or Workspace since the ids were read. The owner's receipt
    // is written only once this step has gone through.
    if (!isActiveIdentity(store, repair))
      throw workspaceFailure('WORKSPACE_CONTENT_CHANGED', 'Workspace changed during recovery completion.')
    await host.assertMountedRoot(rootPath, rootWorkspaceId)
  })
  await writeOwnerReceipt(repair)
}
