import { join } from 'node:path'
import type { Workspace } from '#schema/records/workspace'
import type { LocalStore } from '../../store'
import { sha256Hex } from './atomic-files'
import { localScopeDirectoryName } from './folder-names'

/** A workspace of the store with the folder in which its projects and worlds lie side by side. */
export interface WorkspaceScope {
  workspace: Workspace
  /** The folder's name. */
  relativeRoot: string
  rootPath: string
}

/** What a personal folder is called as long as the account has no directory name. */
function workspaceStorageId(id: string): string {
  return sha256Hex(id).slice(0, 24)
}

export function workspaceScopeRelativeRoot({ id, kind, ownerId }: Workspace, accountDirectoryName: string | null): string {
  if (kind === 'local_shared') return localScopeDirectoryName
  if (kind === 'personal') return accountDirectoryName ?? workspaceStorageId(ownerId ?? id)
  throw new Error(`Workspace kind ${kind} is not mapped to the local folder in P0.`)
}

function workspaceScope(rootPath: string, workspace: Workspace, accountDirectoryName: string | null): WorkspaceScope {
  const relativeRoot = workspaceScopeRelativeRoot(workspace, accountDirectoryName)
  return { workspace, relativeRoot, rootPath: join(rootPath, relativeRoot) }
}

/** Team workspaces have no folder. */
export function accessibleScopes(store: LocalStore, rootPath: string): WorkspaceScope[] {
  return store
    .listWorkspaces()
    .filter(({ kind }) => kind !== 'team')
    .map((workspace) => {
      const name = workspace.ownerId === null ? null : store.workspaces.getLocalWorkspaceAccountDirectoryName(workspace.ownerId)
      return workspaceScope(rootPath, workspace, name)
    })
}

export function scopeForWorkspace(store: LocalStore, rootPath: string, workspaceId: string): WorkspaceScope | undefined {
  return accessibleScopes(store, rootPath).find(({ workspace }) => workspace.id === workspaceId)
}
