/*
 * Works out what a push or pull of a world would do, and which versions of both sides that answer
 * rests on. A world of one's own is compared with the cloud; a shared one goes through its
 * personal copy, or gets a preview of the copy to be made if there is none yet. Execution calls
 * the same functions again and matches the two previews by their version fields. Comparing is not
 * read-only: it can settle queued operations and record a conflict.
 */
import type { WorldSyncPreview } from '#bridge/sync'
import type { JsonRecord } from '#schema/record-reading'
import type { SyncEntityKey } from '#schema/records/sync-operation'
import type { WorldRecord } from '#schema/records/world'
import { fingerprint } from '../db'
import { acceptDeliveredOperation, acceptMatchingOperation, markConflict } from './conflicts'
import { fetchRemoteEntity, type RemoteEntity } from './sync-cloud'
import type { SyncRun } from './sync-run'
import { readWorldName, summarizeWorldSnapshotChanges } from './world-changes'

type Direction = WorldSyncPreview['direction']

/**
 * The change list and the flags are not compared. A null equals a null here, so previews of a copy
 * that does not exist yet can be matched as well.
 */
const VERSION_FIELDS = ['worldId', 'localRevision', 'localUpdatedAt', 'localSnapshotHash', 'remoteRevision'] as const

export async function previewWorld(run: SyncRun, direction: Direction, requestedWorldId: string): Promise<WorldSyncPreview> {
  const { sync, repositories } = run.store
  const world = repositories.worlds.getWorldRecordIncludingDeleted(requestedWorldId)
  // A world unknown to this device counts as not shared, which lets a pull preview go on with the
  // requested id for a world that only the cloud has.
  const isShared = world !== null && sync.isSharedWorkspace(world.workspaceId)
  // A deleted personal world may still be pushed, since its deletion is itself a change to send. A
  // shared one must still exist, because it is the source of the copy.
  if (direction === 'push' && !(isShared ? repositories.worlds.getWorldRecord(requestedWorldId) : world)) {
    throw new Error(`World ${requestedWorldId} was not found.`)
  }
  const worldId = isShared ? sync.getPersonalWorldForkTarget(requestedWorldId) : requestedWorldId
  if (worldId !== null) return (await compareWorld(run, direction, requestedWorldId, worldId)).preview
  if (direction === 'pull') throw new Error('PERSONAL_WORLD_COPY_REQUIRED')
  return previewPersonalCopy(run, requestedWorldId)
}

export function previewPersonalCopy({ store, workspace }: SyncRun, requestedWorldId: string): WorldSyncPreview {
  const world = store.repositories.worlds.requireWorld(requestedWorldId)
  const snapshot = store.sync.getWorldSyncSnapshot(requestedWorldId)
  return {
    direction: 'push',
    requestedWorldId,
    worldId: null,
    worldName: world.name,
    workspaceId: workspace.id,
    createsPersonalCopy: true,
    localChanged: true,
    remoteChanged: false,
    conflict: false,
    ...localVersion(world, snapshot),
    remoteRevision: null,
    changes: summarizeWorldSnapshotChanges(null, snapshot),
  }
}

/** On its way it settles a change that the cloud has already, and records a conflict. */
export async function compareWorld(run: SyncRun, direction: Direction, requestedWorldId: string, worldId: string) {
  const { sync, repositories } = run.store
  const entity = worldKey(run, worldId)
  const remote = await fetchRemoteEntity(run, entity)
  const world = repositories.worlds.getWorldRecordIncludingDeleted(worldId)
  if (world && world.workspaceId !== run.workspace.id) throw new Error('Only the active account personal World can be synchronized.')
  // Settling has to come before the state and the operation are read; otherwise a change that the
  // cloud already holds would still count as local.
  if (remote) settleWhatTheCloudHas(run, remote)

  const state = repositories.syncState.getEntityState(entity)
  const operation = sync.getSyncEntityOperation(entity)
  const localChanged = world !== null && (state.dirty || operation !== null)
  // The cloud has changed if its revision is not the one that the local edit was based on: with a
  // base of 3, revision 4 is a change and 3 is not. Without an open operation the last known
  // server revision serves as the base. A world missing from the cloud counts as unchanged.
  const remoteChanged = remote !== undefined && remote.serverRevision !== (operation?.baseServerRevision ?? state.serverRevision)
  const local = repositories.worlds.getWorldRecord(worldId) && sync.getWorldSyncSnapshot(worldId)
  // A deleted cloud world and a missing one both become null, so either is compared as empty.
  const cloud = remote?.deletedAt === null ? remote.payload : null
  if (remoteChanged && local && operation) markConflict(run, operation, remote)
  // The changes are listed the way they would be applied: from cloud to local for a plain push,
  // otherwise from local to cloud. A push that meets a changed cloud therefore shows what the
  // cloud's side would bring.
  const isOnlyLocalNews = direction === 'push' && !remoteChanged
  const preview: WorldSyncPreview = {
    direction,
    requestedWorldId,
    worldId,
    worldName: world?.name ?? readWorldName(remote?.payload) ?? worldId,
    workspaceId: run.workspace.id,
    createsPersonalCopy: false,
    localChanged,
    remoteChanged,
    conflict: localChanged && remoteChanged,
    ...localVersion(world, local),
    remoteRevision: remote?.serverRevision ?? null,
    changes: isOnlyLocalNews ? summarizeWorldSnapshotChanges(cloud, local) : summarizeWorldSnapshotChanges(local, cloud),
  }
  return { preview, remote }
}

export function samePreviewVersion(one: WorldSyncPreview, other: WorldSyncPreview): boolean {
  return VERSION_FIELDS.every((field) => one[field] === other[field])
}

export function worldKey({ workspace }: SyncRun, worldId: string): SyncEntityKey {
  return { workspaceId: workspace.id, entityType: 'world', entityId: worldId }
}

function settleWhatTheCloudHas(run: SyncRun, remote: RemoteEntity): void {
  acceptDeliveredOperation(run, remote)
  // Read only now, so that it reflects whatever the call above has left open.
  const operation = run.store.sync.getSyncEntityOperation(remote)
  if (operation) acceptMatchingOperation(run, operation, remote)
}

/**
 * A missing world or snapshot gives nulls, which take part in the version check like other values:
 * a world that appears after the preview makes it stale.
 */
function localVersion(world: WorldRecord | null, snapshot: JsonRecord | null) {
  return {
    localRevision: world?.revision ?? null,
    localUpdatedAt: world?.updatedAt ?? null,
    localSnapshotHash: snapshot && `sha256:${fingerprint(snapshot)}`,
  }
}
