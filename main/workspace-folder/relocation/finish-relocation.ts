import { existsSync } from 'node:fs'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import type { WorkspaceRelocation } from '../../store/folders/workspace-folders'
import { workspaceMediaRoot } from '../formats'
import type { FolderContext } from '../service/folder-context'
import { relocateWorkspaceRoot } from './relocate-root'

/** Moves the folder with the gate closed. Results that arrive meanwhile wait, and are then stored in the new place. */
export async function finishWorkspaceRelocation(context: FolderContext, relocation: WorkspaceRelocation): Promise<void> {
  const { store } = context
  const { workspaces } = store
  const { sourceRoot, targetRoot } = relocation
  const { userId } = store.getAccessContext()
  const isMoved = () => workspaces.getLocalWorkspaceFolderPath() === targetRoot
  const onMoved = () => {
    if (store.getAccessContext().userId !== userId)
      throw workspaceFailure('WORKSPACE_ACCOUNT_CHANGED', 'Account changed during Workspace relocation.')
    workspaces.commitWorkspaceRelocation(sourceRoot, targetRoot)
  }
  context.relocation = 'pending'
  await store.holdWritesInSteps(async () => {
    context.relocation = 'running'
    try {
      await relocateWorkspaceRoot(relocation, { isMoved, onMoved })
      workspaces.setWorkspaceRelocation(null)
    } catch (error) {
      // Otherwise it is half done, and the next start goes on with it.
      if (existsSync(sourceRoot) && workspaces.getLocalWorkspaceFolderPath() === sourceRoot) workspaces.setWorkspaceRelocation(null)
      throw error
    } finally {
      context.relocation = null
      if (isMoved()) {
        workspaces.setAssetStorageRoot(workspaceMediaRoot(targetRoot))
        context.updateState({ rootPath: targetRoot, initializing: true })
      }
    }
  })
}
