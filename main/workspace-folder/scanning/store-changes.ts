/*
 * Turns the store's change notices into work for the next scan. A settings change can mean another
 * account or other scope folders, so it is compared with what the context remembers; the mirrored
 * scopes mark projects or worlds as dirty. What the service writes itself is passed over, or each
 * scan would give rise to the next.
 */
import type { LocalStoreChange, LocalStoreScope } from '#schema/records/local-store-change'
import { accessibleScopes, type EntityKind, type WorkspaceScope } from '../formats'
import type { FolderContext } from '../service/folder-context'

const MIRRORED: Partial<Record<LocalStoreScope, EntityKind>> = {
  projects: 'project',
  canvas: 'project',
  media_versions: 'project',
  worlds: 'world',
  draft_assets: 'world',
}

/** Has the next scan write what reached the store without passing through the folder service. */
export function noteStoreChange(context: FolderContext, change: LocalStoreChange): void {
  const { store, state } = context
  if (!state.rootPath) return
  if (change.scope === 'settings') return followAccount(context, state.rootPath)
  const kind = MIRRORED[change.scope]
  if (!kind || context.ownWork.mirrorsItself) return
  const [id, ids = []] = kind === 'project' ? [change.projectId, change.projectIds] : [change.worldId, change.worldIds]
  const listAll = () => (kind === 'project' ? store.projects.listProjects() : store.worlds.listWorlds()).map((entity) => entity.id)
  // A single id goes before the list. A `canvas` change with neither marks each project that the
  // store lists.
  for (const dirtyId of id ? [id] : ids.length > 0 ? ids : listAll()) context.pending.markDirty(kind, dirtyId, { canWait: true })
}

export function scopeSignature(scopes: readonly WorkspaceScope[]): string {
  return scopes.map(({ relativeRoot }) => relativeRoot).join('|')
}

function followAccount(context: FolderContext, rootPath: string): void {
  if (!context.isSameAccount) {
    context.closeWatchers()
    // Taken and dropped, so that no later scan writes the former account's changes.
    context.pending.take()
    context.updateState({ rootPath: null, lastScanAt: null, status: 'not_configured', conflict: null })
  } else if (context.scopeSignature !== scopeSignature(accessibleScopes(context.store, rootPath))) {
    // Even after `migrated`, the full scan then looks for legacy media again.
    context.legacyMedia = 'waiting'
    context.pending.requestFullScan()
  }
}
