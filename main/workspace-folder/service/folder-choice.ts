/*
 * Changes which folder is mounted, or settles a conflict in it, while no scan, file reading or
 * turn is under way. Both entry points go through `changeLifecycle`, which makes running work end
 * early, waits for it and then runs the change as maintenance. A choice that fails is undone as
 * long as neither the saved path nor a recorded relocation has changed.
 */
import { isAbsolute, resolve } from 'node:path'
import type { WorkspaceConflictResolution } from '#bridge/local-store/workspace-folder'
import { sameWorkspaceDirectory } from '../../store/folders/folder-bindings'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { resolveConflict } from '../recovery'
import { finishWorkspaceRelocation } from '../relocation/finish-relocation'
import { assertMountedRoot } from '../structure/mounted-root'
import { validateRoot } from '../structure/root-validation'
import type { FolderContext } from './folder-context'
import { assertNotIndependentRoot, mount, recoveryHost } from './mount'
import { describeFailure } from './public-errors'
import { initializeSavedPath } from './start-up'

/** Moves a working folder's content into the chosen one. Without a working folder, the chosen one is taken as it is. */
export function selectRoot(context: FolderContext, folderPath: string): Promise<void> {
  return changeLifecycle(context, async () => {
    const { store } = context
    const { workspaces } = store
    const before = context.state
    const scopeRoots = store.folderBindings.getScopeRoots()
    const source = workspaces.getLocalWorkspaceFolderPath()
    const isWorking = source !== null && before.rootPath === source && !['unavailable', 'conflict'].includes(before.status)
    // Another spelling of the same folder becomes `source`, so that the comparison below starts no
    // move into itself. A relative path stays as it is, since `resolve` would complete it from the
    // process's current directory.
    const target = source && sameWorkspaceDirectory(source, folderPath) ? source : isAbsolute(folderPath) ? resolve(folderPath) : folderPath
    context.closeWatchers()
    context.updateState({ initializing: true })
    await context.turns.idle()
    try {
      if (isWorking && before.workspaceId && target !== source) {
        await assertMountedRoot(store, source, before.workspaceId)
        assertNotIndependentRoot(store, target)
        await validateRoot(target, context.deps.forbiddenFolders, { probeWrite: true })
        const relocation = { sourceRoot: source, targetRoot: target, recoveryDirectory: workspaces.getWorkspaceRecoveryDirectory() }
        // Recorded before anything moves: from here on, the catch below no longer takes a failure
        // for one that left all as it was.
        workspaces.setWorkspaceRelocation(relocation)
        await finishWorkspaceRelocation(context, relocation)
      }
      await mount(context, target, { isChosen: true, waitForScan: true })
    } catch (error) {
      const isUnchanged = workspaces.getLocalWorkspaceFolderPath() === source && !workspaces.getWorkspaceRelocation()
      // Projects that stayed bound to a refused folder would be out of sight.
      if (isUnchanged) store.folderBindings.setScopeRoots(scopeRoots)
      store.restoreLocalWorkspaceScope()
      // Once the move has begun, the former state no longer holds, so the error is shown.
      // Otherwise a folder that was working is opened again, as its watchers were closed above,
      // and any other gets its former state back.
      if (!isUnchanged) context.updateState({ status: 'error', initializing: false, lastScanAt: null, message: describeFailure(error) })
      else if (isWorking && (before.lastScanAt || before.status === 'scanning')) await initializeSavedPath(context, source, true)
      else context.updateState(before)
      throw error
    }
  })
}

export function resolveFolderConflict(context: FolderContext, resolution: WorkspaceConflictResolution): Promise<void> {
  const baseline = context.conflictBaseline
  const hasChanged = () => workspaceFailure('WORKSPACE_CONTENT_CHANGED', 'Workspace conflict changed; choose again.')
  // A scan that was broken off for it would not go on.
  if (!baseline) return Promise.reject(hasChanged())
  return changeLifecycle(context, async () => {
    // The wait for the queue may have brought another conflict, to which the user's answer doesn't
    // apply.
    if (context.conflictBaseline !== baseline) throw hasChanged()
    await resolveConflict(recoveryHost(context), baseline, resolution)
    // Only now: what was written before this could still have been rolled back.
    context.updateState({ initializing: context.accountInitialization !== null })
  })
}

function changeLifecycle(context: FolderContext, work: () => Promise<void>): Promise<void> {
  // Read before the wait, to be compared with the account after it.
  const { userId } = context.store.getAccessContext()
  // Filling a folder for the first time takes minutes.
  context.waitingChanges += 1
  context.reading.abort()
  return context.lifecycle.run(async () => {
    // Scans come first, because they start readings and take turns.
    await context.scans.idle()
    // Windows moves no folder while one of its files is open.
    await Promise.allSettled(context.folderReadings.values())
    await context.turns.idle()
    // Lowered before the work, as a scan started by it would otherwise end at once. With two
    // choices waiting, the count goes from 2 to 1, and scans still give way to the second.
    context.waitingChanges -= 1
    // An aborted controller stays aborted, so later readings need a new one.
    if (!context.stopping) context.reading = new AbortController()
    if (context.stopping || context.store.getAccessContext().userId !== userId) {
      throw workspaceFailure('WORKSPACE_ACCOUNT_CHANGED', 'The active account changed during Workspace selection.')
    }
    await context.runMaintenance(work)
  })
}
