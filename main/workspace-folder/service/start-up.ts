/*
 * Brings back the remembered folder when the service starts and reports the outcome through the
 * state. `startFolder` clears what the context held, may show the library early from the stored
 * baseline, and hands the mounting to the lifecycle queue. There `initializeSavedPath` settles an
 * interrupted move or recovery before it calls `mount`, since either can change the path or the
 * records that mounting relies on.
 */
import { toRecord } from '#schema/record-reading'
import { sameWorkspaceDirectory } from '../../store/folders/folder-bindings'
import { parseWorkspaceSnapshot } from '../formats'
import { restoreRecoveryClientRecords } from '../recovery'
import { finishWorkspaceRelocation } from '../relocation/finish-relocation'
import { hasFinishedSilentRepair } from '../repair'
import { readStoredBaseline } from '../scanning/stored-baseline'
import { failureStatus } from '../structure/root-validation'
import type { FolderContext } from './folder-context'
import { mount } from './mount'
import { describeFailure } from './public-errors'

export interface StartOptions {
  waitForScan?: boolean
  /** Answers before the folder was looked at, so that the library shows at once. Nothing can be changed until it was. */
  deferRememberedValidation?: boolean
}

export const PREPARING = { phase: 'preparing', percent: 5, completed: null, total: null } as const

/** Mounts the folder that is remembered for the account. What fails shows in the state. */
export async function startFolder(context: FolderContext, { waitForScan = false, deferRememberedValidation }: StartOptions): Promise<void> {
  const { store } = context
  const rootPath = store.workspaces.getLocalWorkspaceFolderPath()
  const baseline = rootPath && deferRememberedValidation ? readStoredBaseline(store, rootPath) : undefined
  // An early answer needs both a stored baseline and a finished repair; otherwise the caller waits
  // for the mount.
  const defers = baseline !== undefined && (await isRepaired(context, baseline.rootPath, baseline.workspaceId))
  const mustRepairFirst = rootPath !== null && deferRememberedValidation === true && !defers
  // Has to happen before `backgroundInitialization` is read below, or the state would announce
  // background work that the caller is in fact waiting for.
  if (mustRepairFirst && context.accountInitialization) context.accountInitialization.background = false

  context.closeWatchers()
  context.pending.take()
  context.conflictBaseline = null
  const backgroundInitialization = context.accountInitialization?.background ?? false
  const unmounted = { rootPath, workspaceId: null, lastScanAt: null, conflict: null, message: null, backgroundInitialization }
  // Resets the fields of the previous mount first, even when a folder is about to follow.
  context.updateState({ ...unmounted, status: 'not_configured' })
  if (!rootPath) return
  if (defers) {
    // `ready` goes together with `initializing: true` here: the stored id and scan time can be
    // shown while the mount is still ahead.
    context.updateState({
      workspaceId: baseline.workspaceId,
      status: 'ready',
      initializing: true,
      backgroundInitialization: true,
      initializationProgress: context.state.initializationProgress ?? PREPARING,
      lastScanAt: baseline.capturedAt,
    })
  }
  // A needed repair also waits for the scan, whatever the caller passed.
  const mounting = context.lifecycle.run(() => initializeSavedPath(context, rootPath, waitForScan || mustRepairFirst))
  // A deferred mount runs on unawaited; its failure is caught in `initializeSavedPath` and appears
  // in the state.
  if (!defers) await mounting
}

/** First finishes the move, or takes back the conflict resolution, in which the program was killed. */
export async function initializeSavedPath(context: FolderContext, savedPath: string, waitForScan: boolean): Promise<void> {
  const { store } = context
  let rootPath = savedPath
  try {
    await context.runMaintenance(async () => {
      const relocation = store.workspaces.getWorkspaceRelocation()
      // A recorded move that touches neither end of this path is left alone.
      if (relocation && [relocation.sourceRoot, relocation.targetRoot].some((root) => sameWorkspaceDirectory(root, savedPath))) {
        await finishWorkspaceRelocation(context, relocation)
        // A finished move may have changed the remembered path, so the recovery check and the
        // mount below must use the new one.
        rootPath = store.workspaces.getLocalWorkspaceFolderPath() ?? savedPath
      }
      const recovery = toRecord(store.workspaces.getWorkspaceRecoveryState())
      if (
        recovery.silentRepairVersion === 1 &&
        recovery.completed === false &&
        typeof recovery.path === 'string' &&
        recovery.rootPath === rootPath
      ) {
        await restoreRecoveryClientRecords(store, rootPath, recovery.path)
        // The client records are back by now, but with a readable baseline the mount is still
        // called off, and the error reaches the state through the catch below. Without one,
        // mounting goes on.
        if (parseWorkspaceSnapshot(recovery.baseline)) throw new Error('WORKSPACE_RECOVERY_INTERRUPTED')
      }
      await mount(context, rootPath, { isChosen: false, waitForScan })
    })
  } catch (error) {
    console.error('[TovanStudio][local-workspace] The folder could not be mounted.', error)
    // Read again because the failure may have come after the remembered path was changed.
    rootPath = store.workspaces.getLocalWorkspaceFolderPath() ?? rootPath
    context.updateState({
      rootPath,
      workspaceId: readStoredBaseline(store, rootPath)?.workspaceId ?? null,
      status: failureStatus(error),
      initializing: false,
      lastScanAt: null,
      message: describeFailure(error),
      conflict: null,
    })
  }
}

async function isRepaired({ store, userId }: FolderContext, rootPath: string, rootWorkspaceId: string): Promise<boolean> {
  const localWorkspaceId = store.workspaces.getRegisteredLocalWorkspaceScope(rootPath)
  // A folder with no registered local workspace counts as not repaired, which rules out the early
  // answer.
  return localWorkspaceId !== null && hasFinishedSilentRepair(store, { rootPath, rootWorkspaceId, localWorkspaceId, ownerId: userId })
}
