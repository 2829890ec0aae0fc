import { randomUUID } from 'node:crypto'
import type { SyncEntityKey, SyncEntityType } from '#schema/records/sync-operation'
import type { StoreCore } from '../store-core'
import { changeLeftOut } from './left-out'

/** A project or world whose newest state the cloud should get. */
export interface SyncRequest {
  entityType: SyncEntityType
  entityId: string
  /** The workspace that the entity was deleted from. */
  deletedFrom?: string
}

const CLIENT_ID_KEY = 'sync.client_id'

/** Queues the last request of each entity. Only the active account's personal workspace is kept in the cloud. */
export function queueForCloud(core: StoreCore, requests: readonly SyncRequest[]): void {
  const latest = new Map(requests.map((request) => [`${request.entityType}:${request.entityId}`, request]))
  for (const { entityType, entityId, deletedFrom } of latest.values()) {
    const workspaceId = deletedFrom ?? workspaceOf(core, entityType, entityId)
    const workspace = core.requireExecutionWorkspace(workspaceId)
    if (workspace.kind !== 'personal') continue
    const { userId } = core.getAccessContext()
    if (userId === null || workspace.ownerId !== userId) {
      throw new Error(`Personal workspace ${workspaceId} is not owned by the active account.`)
    }
    if (deletedFrom) noteUnsentEdits(core, { workspaceId, entityType, entityId })
    core.repositories.syncOperations.enqueue({
      workspaceId,
      entityType,
      entityId,
      operationType: deletedFrom ? 'delete' : 'upsert',
      // The snapshot is taken when it is sent.
      payload: {},
      actorId: userId,
      clientId: getSyncClientId(core),
    })
  }
}

/** A deletion takes the place of the edits that wait. */
function noteUnsentEdits(core: StoreCore, { workspaceId, entityType, entityId }: SyncEntityKey): void {
  const { syncOperations, syncState } = core.repositories
  const waiting = syncOperations.getLatestActionable(workspaceId, entityType, entityId)?.operationType
  // One deletion after another says nothing new.
  if (waiting === 'delete') return
  const isUnsent = waiting !== undefined || syncState.isBeingPushed({ workspaceId, entityType, entityId })
  changeLeftOut(core, workspaceId, { unsentBeforeDeletion: { [`${entityType}:${entityId}`]: isUnsent || undefined } })
}

/** For content that came into the personal workspace as a whole. */
export function enqueuePersonalWorkspaceSnapshot(core: StoreCore, userId: string): void {
  if (core.getAccessContext().userId !== userId) throw new Error('The migrated personal workspace is not active.')
  const { workspaces, projects, worlds } = core.repositories
  core.write(() => {
    const { id } = workspaces.ensurePersonal(userId)
    for (const project of projects.list()) if (project.workspaceId === id) core.enqueueProjectSync(project.id)
    for (const world of worlds.listWorlds()) if (world.workspaceId === id) core.enqueueWorldSync(world.id)
  }, 'none')
}

/** Names this installation's queue to the cloud. */
function getSyncClientId({ repositories: { settings } }: StoreCore): string {
  const stored = settings.getString(CLIENT_ID_KEY)
  if (stored) return stored
  const created = `desktop_${randomUUID()}`
  settings.setJson(CLIENT_ID_KEY, created)
  return created
}

function workspaceOf(core: StoreCore, entityType: SyncRequest['entityType'], entityId: string): string {
  return entityType === 'project' ? core.requireProject(entityId).workspaceId : core.repositories.worlds.requireWorld(entityId).workspaceId
}
