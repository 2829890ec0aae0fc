/*
 * Takes a folder from a bare path to the active, scanned folder. `mount` validates it, ties it to
 * a local workspace, settles its id and last baseline, and then either opens a conflict and stops,
 * or activates the folder and queues a full scan. The steps share the `FolderContext`, whose
 * baseline, watchers and state are replaced on the way. Order matters: the backup comes before the
 * store is changed here, and activation before the scan. `recoveryHost` lends the same activation
 * and conflict steps to the recovery code.
 */
import { randomUUID } from 'node:crypto'
import { toRecord } from '#schema/record-reading'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import type { LocalStore } from '../../store'
import { sameWorkspaceDirectory } from '../../store/folders/folder-bindings'
import { readWorkspaceMarker, workspaceMediaRoot, type WorkspaceSnapshot } from '../formats'
import { ensureUpgradeBackup, readWorkspaceMigrationReceipt, type RecoveryHost } from '../recovery'
import { followIsolation, isolatedId, isolateLocalScope, runSilentUpgradeRepair } from '../repair'
import { Baseline } from '../scanning/baseline'
import { createExpectedClientSnapshot, reviewChosenFolder } from '../scanning/conflict-review'
import { enqueueScan } from '../scanning/scan'
import { readStoredBaseline } from '../scanning/stored-baseline'
import { ensureWorkspaceStructure } from '../structure/folder-structure'
import { migratePersonalScopeDirectories } from '../structure/layout-migrations'
import { assertMountedRoot } from '../structure/mounted-root'
import { asMountError, validateRoot } from '../structure/root-validation'
import type { FolderContext } from './folder-context'

interface MountOptions {
  /** The user has just chosen it, so it is remembered from now on. */
  isChosen: boolean
  /**
   * When false, `mount` may resolve while the scan is still running.
   */
  waitForScan: boolean
}

const SCANNING = { phase: 'scanning_local', percent: 10, completed: null, total: null } as const

/** Makes the folder the active one and has it scanned, unless it is found to be in conflict with the store. */
export async function mount(context: FolderContext, rootPath: string, { isChosen, waitForScan }: MountOptions): Promise<void> {
  const { store } = context
  const { workspaces } = store
  await asMountError(() => validateRoot(rootPath, context.deps.forbiddenFolders, { probeWrite: isChosen }))
  // Awaited before scopes are bound or directories migrated, so a failure here ends the mount with
  // neither begun.
  await ensureUpgradeBackup(store)

  const remembered = workspaces.getLocalWorkspaceFolderPath()
  // With `/a` remembered, choosing `/b` gives true; choosing `/a` again, or choosing a first
  // folder, gives false.
  const isAnother = isChosen && remembered !== null && remembered !== rootPath
  // Another folder is only checked at this point. Its scope is bound by `rememberFolder`, once a
  // conflict is open or the activation has succeeded.
  if (isAnother) assertNotIndependentRoot(store, rootPath)
  else await bindLocalScope(store, rootPath)
  const marker = await readWorkspaceMarker(rootPath)
  if (marker) await migratePersonalScopeDirectories(store, rootPath)

  // A folder without a baseline of its own borrows that of the remembered one, which is how a
  // moved folder is recognized. The borrowed baseline still carries the old `rootPath`.
  const stored = readStoredBaseline(store, rootPath) ?? (remembered ? readStoredBaseline(store, remembered) : undefined)
  // The marker inside the folder outranks what the store remembers, and a new id is made only when
  // neither has one.
  const folderId = marker?.workspaceId ?? stored?.workspaceId ?? `local_workspace_${randomUUID()}`
  const recovery = toRecord(workspaces.getWorkspaceRecoveryState())
  const isRecoveryUnfinished = recovery.completed === false && recovery.rootPath === rootPath
  // A restart must not settle a conflict in the user's place.
  const wasInConflict = toRecord(workspaces.getLocalWorkspaceFolderSnapshot()).inConflict === true
  const isInDoubt = isRecoveryUnfinished || ['unavailable', 'conflict'].includes(context.state.status)
  // Choosing a folder while the state is in doubt, or any mount after a stored conflict, goes
  // through the review. An ordinary mount with a baseline only has its root checked, in the last
  // branch.
  if (remembered && (wasInConflict || (isChosen && isInDoubt))) {
    const baseline = stored ? { ...stored, rootPath } : createExpectedClientSnapshot(store, rootPath, folderId)
    // A mount that the user did not ask for is reviewed as if it were another folder, even when
    // the path is the same.
    const conflict = await reviewChosenFolder(store, baseline, { isAnother: isAnother || !isChosen })
    if (conflict) {
      // The path is remembered although nothing gets activated, so that the next start comes back
      // to this folder and its open conflict.
      rememberFolder(store, rootPath)
      openConflict(context, baseline)
      context.updateState({ rootPath, workspaceId: baseline.workspaceId, status: 'conflict', initializing: false, message: null, conflict })
      return
    }
    if (wasInConflict && stored) workspaces.setLocalWorkspaceFolderSnapshot(stored)
    // Otherwise the next start would put back the backup of the resolution that failed.
    if (isRecoveryUnfinished) workspaces.setWorkspaceRecoveryState(null)
    // The user has moved the folder, and with it the files whose places the store knows.
    if (isAnother && folderId === stored?.workspaceId && !(await holdsWorkspace(remembered, folderId)))
      workspaces.commitWorkspaceRelocation(remembered, rootPath)
  } else if (stored) await assertMountedRoot(store, rootPath, stored.workspaceId)

  // A baseline borrowed from `/a` is not used for `/b`: the store is asked again for `/b`, and may
  // have none.
  const baseline = stored?.rootPath === rootPath ? stored : readStoredBaseline(store, rootPath)
  await activate(context, rootPath, folderId, baseline)
  // Must follow `activate`, which sets `legacyMedia`. A prepared folder has been mounted before
  // with nothing left to migrate, so it shows no initial progress unless an account is being
  // initialized.
  const isPrepared = !isChosen && baseline !== undefined && context.legacyMedia === 'migrated'
  const account = context.accountInitialization
  context.updateState({
    status: 'scanning',
    message: null,
    conflict: null,
    lastScanAt: baseline?.capturedAt ?? null,
    initializing: account !== null || !isPrepared,
    backgroundInitialization: account?.background ?? false,
    initializationProgress: account ? context.state.initializationProgress : isPrepared ? null : SCANNING,
  })
  // Done only after activation, so a chosen folder that fails earlier leaves the previous path
  // remembered.
  if (isChosen) rememberFolder(store, rootPath)
  else workspaces.claimInheritedLocalWorkspaceFolderPath(rootPath)

  const finishRepair = await runSilentUpgradeRepair(
    { ...recoveryHost(context), isStopping: () => context.stopping, markDirty: (kind, id) => context.pending.markDirty(kind, id) },
    rootPath,
  )
  const scan = enqueueScan(context, { full: true })
  // The finishing step of a repair needs the scan's result, so its presence forces the wait even
  // if the caller did not ask for one. It is skipped when the scan resolves to something falsy.
  if ((waitForScan || finishRepair) && (await scan)) await finishRepair?.()
}

/** False for the empty folder that is left where a drive was. */
async function holdsWorkspace(rootPath: string, workspaceId: string): Promise<boolean> {
  // An unreadable marker counts as a missing one, which lets `mount` treat the folder as moved
  // away.
  const marker = await readWorkspaceMarker(rootPath).catch(() => undefined)
  return marker?.workspaceId === workspaceId
}

export function assertNotIndependentRoot(store: LocalStore, rootPath: string): void {
  const registered = store.workspaces.getRegisteredLocalWorkspaceScope(rootPath)
  // An unregistered folder passes, as does one registered to the active local workspace.
  if (registered !== null && registered !== store.getActiveLocalWorkspaceId()) throw new Error('WORKSPACE_INDEPENDENT_ROOT_REQUIRES_SWITCH')
}

export function recoveryHost(context: FolderContext): RecoveryHost {
  return {
    store: context.store,
    getState: () => context.getState(),
    updateState: (patch) => context.updateState(patch),
    assertMountedRoot: (rootPath, workspaceId) => assertMountedRoot(context.store, rootPath, workspaceId),
    reopenConflict: (baseline) => openConflict(context, baseline),
    async scanAfresh(rootPath, { workspaceId }, { restoringClientVersion }) {
      // Passing no baseline makes the following scan start without an earlier snapshot.
      await activate(context, rootPath, workspaceId, undefined)
      await enqueueScan(context, { full: true, folderWins: !restoringClientVersion, staysInitializing: true })
    },
  }
}

/**
 * Replaces what the context holds for the previous folder. The id returned by
 * `ensureWorkspaceStructure` is used from there on, not the `folderId` passed in.
 */
async function activate(
  context: FolderContext,
  rootPath: string,
  folderId: string,
  baseline: WorkspaceSnapshot | undefined,
): Promise<void> {
  const { store } = context
  const { workspaces } = store
  const { workspaceId } = await ensureWorkspaceStructure(store, rootPath, folderId, baseline)
  workspaces.setAssetStorageRoot(workspaceMediaRoot(rootPath))
  const receipt = await readWorkspaceMigrationReceipt(rootPath, workspaces.getLegacyAssetStorageRoot(), context.userId ?? 'anonymous')
  const recovery = toRecord(workspaces.getWorkspaceRecoveryState())
  // Either a receipt or a completed recovery of this very root is enough; a recovery of another
  // root does not count.
  context.legacyMedia = receipt || (recovery.completed === true && recovery.rootPath === rootPath) ? 'migrated' : 'waiting'
  context.closeWatchers()
  context.writtenDocuments.clear()
  context.conflictBaseline = null
  context.baseline = new Baseline({ rootPath, workspaceId }, baseline)
  context.state = { ...context.state, rootPath, workspaceId }
}

function openConflict(context: FolderContext, baseline: WorkspaceSnapshot): void {
  context.closeWatchers()
  context.conflictBaseline = baseline
  // The flag is what `mount` reads as `wasInConflict` after a restart, when the baseline kept in
  // the context is gone.
  context.store.workspaces.setLocalWorkspaceFolderSnapshot({ ...baseline, inConflict: true })
}

/** A folder that was filled under the local workspace of another folder, such as a copy of that one, gets its own. */
async function bindLocalScope(store: LocalStore, rootPath: string): Promise<void> {
  const marker = await readWorkspaceMarker(rootPath)
  const known = readStoredBaseline(store, rootPath)
  if (marker && known) followIsolation(store, known, marker)
  const source = marker?.logicalWorkspaceId ?? store.workspaces.getRegisteredLocalWorkspaceScope(rootPath) ?? LOCAL_SHARED_WORKSPACE_ID
  const other = store.folderBindings.getScopeRoots()[source]
  // If the scope is bound to `/a` and a marked copy is opened at `/b`, the copy is not the owner
  // and gets an isolated id.
  const isOwn = !marker || other === undefined || sameWorkspaceDirectory(other, rootPath)
  // Computers that open the copy at once choose the same.
  const wanted = isOwn ? source : isolatedId(marker.workspaceId, source)
  // The binding is an argument, so it is made before `isolateLocalScope` starts, which receives
  // its result.
  await isolateLocalScope(store, rootPath, source, store.workspaces.bindLocalWorkspaceScope(rootPath, wanted))
}

function rememberFolder(store: LocalStore, rootPath: string): void {
  const localWorkspaceId = store.getActiveLocalWorkspaceId() ?? LOCAL_SHARED_WORKSPACE_ID
  store.workspaces.setLocalWorkspaceFolderPath(rootPath)
  store.workspaces.bindLocalWorkspaceScope(rootPath, localWorkspaceId, true)
}
