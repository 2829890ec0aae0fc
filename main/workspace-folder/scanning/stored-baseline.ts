import { sep } from 'node:path'
import type { LocalStore } from '../../store'
import { parseWorkspaceSnapshot, workspaceMarkerName, type WorkspaceSnapshot } from '../formats'
import { listRenamedScopes } from '../structure/layout-migrations'

/** What the store keeps of this folder for the active account. */
export function readStoredBaseline(store: LocalStore, rootPath: string): WorkspaceSnapshot | undefined {
  const { userId } = store.getAccessContext()
  const read = (owner: string | null) => parseWorkspaceSnapshot(store.workspaces.getLocalWorkspaceFolderSnapshotForUser(owner))
  const own = read(userId)
  if (!own) return undefined
  // Earlier versions kept only the personal folder for an account, and all else for nobody in particular.
  const isPartial = userId !== null && !own.entries.some(({ relativePath }) => relativePath === workspaceMarkerName)
  const [first, second] = [own, isPartial ? read(null) : undefined].filter((snapshot) => snapshot?.rootPath === rootPath)
  return first && normalizeSnapshotScopeRoots(store, second ? merge(first, second) : first)
}

function merge(first: WorkspaceSnapshot, second: WorkspaceSnapshot): WorkspaceSnapshot {
  const entries = new Map([...first.entries, ...second.entries].map((entry) => [entry.relativePath, entry]))
  return { ...(second.capturedAt > first.capturedAt ? second : first), entries: [...entries.values()] }
}

/** Follows a personal folder that has got its account's name since. */
function normalizeSnapshotScopeRoots(store: LocalStore, snapshot: WorkspaceSnapshot): WorkspaceSnapshot {
  const renamed = listRenamedScopes(store, snapshot.rootPath)
  if (renamed.length === 0) return snapshot
  const entries = snapshot.entries.map((entry) => {
    const move = renamed.find(({ formerName }) => (entry.relativePath + sep).startsWith(formerName + sep))
    return move ? { ...entry, relativePath: move.scope.relativeRoot + entry.relativePath.slice(move.formerName.length) } : entry
  })
  return { ...snapshot, entries }
}
