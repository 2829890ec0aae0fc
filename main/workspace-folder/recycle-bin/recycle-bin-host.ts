import type { LocalStore } from '../../store'
import { type EntityKind, scopeForWorkspace, type WorkspaceScope } from '../formats'

/** What the recycle bin needs of the folder service. Whoever calls one of its changes has waited for the folder's turn. */
export interface RecycleBinHost {
  store: LocalStore
  requireActiveRoot(): string
  findEntityDirectory(scope: WorkspaceScope, kind: EntityKind, entityId: string): Promise<string | undefined>
  /** Windows moves no folder any further while it is watched. The next full scan watches it again if it is still there. */
  unwatchEntity(directory: string): void
  /** Whether the file lies there as it did before, and hasn't been put back. */
  hasStayed(directory: string, relativePath: string): Promise<boolean>
  /** Writes what the store has of the entity into its folder. */
  reconcileFromStore(kind: EntityKind, entityId: string): Promise<void>
  /** Keeps the next scan from taking the missing folder for a removal made on disk. */
  acknowledgeClientEntityDeletion(kind: EntityKind, entityId: string): void | Promise<void>
  /** Has the entity's folder written by the next scan. */
  markDirty(kind: EntityKind, entityId: string): void
  requestFullScan(): void
}

export interface EntityPlace {
  rootPath: string
  scope: WorkspaceScope
  name: string
}

export const ENTITY_LABELS = { project: 'Project', world: 'World' } as const

/** Null for one that is deleted or out of the account's reach. */
export function findLiveEntity({ repositories }: LocalStore, kind: EntityKind, id: string): { name: string; workspaceId: string } | null {
  return kind === 'project' ? repositories.projects.get(id) : repositories.worlds.getWorldRecord(id)
}

export function requireEntityPlace(host: RecycleBinHost, kind: EntityKind, entityId: string): EntityPlace {
  const rootPath = host.requireActiveRoot()
  const entity = findLiveEntity(host.store, kind, entityId)
  if (!entity) throw new Error(`${ENTITY_LABELS[kind]} ${entityId} was not found.`)
  const scope = scopeForWorkspace(host.store, rootPath, entity.workspaceId)
  if (!scope) throw new Error(`${ENTITY_LABELS[kind]} Workspace is not available in the active folder.`)
  return { rootPath, scope, name: entity.name }
}

/** The folder of what was made a moment ago is still to be written. */
export async function provideEntityDirectory(host: RecycleBinHost, scope: WorkspaceScope, kind: EntityKind, id: string): Promise<string> {
  const find = () => host.findEntityDirectory(scope, kind, id)
  const directory = (await find()) ?? (await host.reconcileFromStore(kind, id).then(find))
  if (!directory) throw new Error(`${ENTITY_LABELS[kind]} folder was not found. Rescan the Workspace first.`)
  return directory
}
