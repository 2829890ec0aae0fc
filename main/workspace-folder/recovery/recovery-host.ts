import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import type { LocalStore } from '../../store'
import type { WorkspaceSnapshot } from '../formats'

/** What the resolution of a conflict needs of the folder service. It is called with the permit for maintenance. */
export interface RecoveryHost {
  store: LocalStore
  getState(): LocalWorkspaceState
  updateState(patch: Partial<LocalWorkspaceState>): void
  assertMountedRoot(rootPath: string, workspaceId: string): Promise<void>
  /** Mounts the folder as it is now, with nothing to compare it against, and waits for its first full scan. */
  scanAfresh(rootPath: string, baseline: WorkspaceSnapshot, options: { restoringClientVersion: boolean }): Promise<void>
  /** The folder waits for the user's choice again. */
  reopenConflict(baseline: WorkspaceSnapshot): void
}
