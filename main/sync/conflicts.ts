import type { SyncResolution } from '#bridge/sync'
import { failureMessage } from '#schema/generation/technical-message'
import { isEqual } from '#schema/is-equal'
import { type JsonRecord, readString, toList, toRecord } from '#schema/record-reading'
import type { PersonalSyncConflict, PulledSyncEntity, SyncOperation } from '#schema/records/sync-operation'
import { downloadMissingAssets } from './media-transfer'
import { fetchRemoteEntity } from './sync-cloud'
import { SyncError } from './sync-error'
import { withRestoredParts } from '../store'
import { queueEntity, type SyncRun } from './sync-run'
import { uniteSnapshots } from './unite-snapshots'

function operationMatchesRemote(run: SyncRun, operation: SyncOperation, remote: PulledSyncEntity): boolean {
  const isDeletion = operation.operationType === 'delete'
  if (isDeletion || remote.deletedAt !== null) return isDeletion && remote.deletedAt !== null
  try {
    return isEqual(run.store.sync.withSnapshot(operation).payload, remote.payload)
  } catch {
    // A damaged canvas equals nothing. Its push tells of the damage.
    return false
  }
}

/** Settles a push whose answer was lost, when the cloud turns out to hold its content. Tells whether there was one. */
export function acceptDeliveredOperation(run: SyncRun, remote: PulledSyncEntity): boolean {
  const delivered = run.queue
    .listDeliveryUncertain(run.workspace.id, remote.entityType, remote.entityId)
    .find((operation) => operationMatchesRemote(run, operation, remote))
  if (delivered) run.queue.markAccepted(delivered.id, remote.serverRevision)
  return delivered !== undefined
}

/** Settles a local change that the cloud turns out to have. Tells whether it has it. */
export function acceptMatchingOperation(run: SyncRun, operation: SyncOperation, remote: PulledSyncEntity): boolean {
  if (!operationMatchesRemote(run, operation, remote)) return false
  const { workspaceId, entityType, entityId, serverRevision } = remote
  run.store.write(() => {
    run.queue.reconcileEntityMatch(workspaceId, entityType, entityId, serverRevision)
    run.store.pulled.rememberPulledSnapshot(remote)
  })
  return true
}

export function markConflict(run: SyncRun, operation: SyncOperation, { serverRevision, payload }: PulledSyncEntity): void {
  run.queue.markConflict({ operationId: operation.id, serverRevision, remotePayload: payload })
}

/**
 * What both devices have edited is united. Elsewhere local content wins unless it gives way. Tells whether any of the cloud's
 * content was applied.
 */
export async function automaticallyResolveConflict(run: SyncRun, operation: SyncOperation, remote: PulledSyncEntity): Promise<boolean> {
  const { store, queue } = run
  markConflict(run, operation, remote)
  if (givesWay(run, remote) || findProduction(run, remote) === 'remote') {
    await downloadMissingAssets(run, remote)
    if (givesWay(run, remote)) {
      if (findProduction(run, remote) !== 'local') return takeRemote(run, remote)
      return store.write(() => {
        const isTaken = takeRemote(run, { ...remote, payload: { ...remote.payload, production: undefined } })
        store.enqueueProjectSync(remote.entityId)
        return isTaken
      })
    }
  }
  if (isSharedWork(run, remote)) {
    await downloadMissingAssets(run, remote)
    if (isSharedWork(run, remote)) return unite(run, remote)
  }
  // The user may have decided meanwhile.
  if (!queue.getConflicted(remote.workspaceId, remote.entityType, remote.entityId)) return false
  return store.writeTogether(() => {
    const isJoined = findProduction(run, remote) === 'remote'
    if (isJoined) store.pulled.applyPulledProduction(remote)
    keepLocal(run, remote)
    return isJoined
  })
}

/** This device has had it from the cloud, sent it there or gone on with it out of a folder, and both have it still. */
function isSharedWork(run: SyncRun, remote: PulledSyncEntity): boolean {
  const { store, queue } = run
  const { workspaceId, entityType, entityId, deletedAt } = remote
  if (!findLocal(run, remote) || deletedAt !== null || !queue.getConflicted(workspaceId, entityType, entityId)) return false
  const isKnown = store.repositories.syncState.getEntityState(remote).serverRevision !== null
  return (
    (isKnown || (isEditedCopy(run, remote) && isCopyOf(run, remote))) &&
    store.sync.getSyncEntityOperation(remote)?.operationType === 'upsert'
  )
}

function findLocal({ store }: SyncRun, { entityType, entityId }: PulledSyncEntity): { updatedAt: string } | null {
  const { worlds, projects } = store.repositories
  return entityType === 'world' ? worlds.getWorldRecord(entityId) : projects.get(entityId)
}

/** Somebody has worked on it here since it came out of a folder. */
function isEditedCopy(run: SyncRun, remote: PulledSyncEntity): boolean {
  const arrivedAt = readChangeTime(run.queue.getArrivedSnapshot(remote))
  return arrivedAt !== undefined && findLocal(run, remote)?.updatedAt !== arrivedAt
}

/** Whether what came out of the folder is an earlier state of what the cloud has. Each state is later than the one that it goes back to. */
function isCopyOf({ queue }: SyncRun, remote: PulledSyncEntity): boolean {
  const [arrivedAt, changedAt] = [queue.getArrivedSnapshot(remote), remote.payload].map(readChangeTime)
  return arrivedAt !== undefined && changedAt !== undefined && changedAt >= arrivedAt
}

const readChangeTime = ({ project, bundle }: JsonRecord = {}) => readString(toRecord(project ?? toRecord(bundle).world), 'updatedAt')

/** The work of both devices stays. Where that can't be, the conflict waits for the user, and keeps nothing else from the cloud. */
function unite(run: SyncRun, remote: PulledSyncEntity): boolean {
  try {
    return storeUnited(run, remote)
  } catch (cause) {
    throw new SyncError('entity-skipped', failureMessage(cause), { cause })
  }
}

function storeUnited(run: SyncRun, remote: PulledSyncEntity): boolean {
  const { store, queue } = run
  const { entityType, entityId, payload } = remote
  return store.write(() => {
    const ours = store.sync.readSnapshot(entityType, entityId)
    const common = queue.getCommonSnapshot(remote) ?? queue.getArrivedSnapshot(remote)
    const base = common && withRestoredParts(common, queue.listDeletedParts(remote), [payload, ours])
    const united = uniteSnapshots(base, payload, ours)
    const isTaken = takeRemote(run, { ...remote, payload: united })
    // The cloud has its own part only until the rest is sent.
    store.pulled.rememberPulledSnapshot(remote)
    queueEntity(run, remote)
    return isTaken
  })
}

/**
 * Which side alone has episodes or drafts of a project that this device has not had from the cloud. They are in no file, so a
 * project that came out of a workspace folder has none, and must not take them from the other side.
 */
function findProduction({ store }: SyncRun, remote: PulledSyncEntity): 'local' | 'remote' | undefined {
  const { entityType, entityId, deletedAt, payload } = remote
  const isNew = store.repositories.syncState.getEntityState(remote).serverRevision === null
  if (entityType !== 'project' || deletedAt !== null || !isNew || !store.repositories.projects.get(entityId)) return undefined
  const projectId = entityId
  const { episodes, draftAssets } = toRecord(payload.production)
  const nodeIds = new Set(toList(toRecord(payload.canvas).windows).map((node) => toRecord(node).id))
  // Each device makes the episode of a storyboard itself. Once the user has clips made of it, it belongs to a show.
  const isRemote =
    toList(draftAssets).length > 0 ||
    toList(episodes)
      .map(toRecord)
      .some(({ show_id: showId, source_script_window_id: scriptId }) => showId !== null || !nodeIds.has(scriptId))
  const isLocal =
    store.drafts.listDraftAssets({ projectId }).length > 0 ||
    store.production
      .listEpisodes({ projectId })
      .some(({ showId, sourceScriptWindowId: scriptId }) => showId !== null || !scriptId || !store.canvas.mayHaveNode(projectId, scriptId))
  if (isLocal === isRemote) return undefined
  return isLocal ? 'local' : 'remote'
}

/**
 * A local deletion does to what lives in the cloud. So does what this device has from elsewhere, such as an old copy of a
 * workspace folder, unless that is later than what the cloud has, or was edited here.
 */
function givesWay(run: SyncRun, remote: PulledSyncEntity): boolean {
  const { store } = run
  const { deletedAt, payload } = remote
  const operation = store.sync.getSyncEntityOperation(remote)
  if (operation?.operationType === 'delete') return deletedAt === null
  if (!operation || store.repositories.syncState.getEntityState(remote).serverRevision !== null) return false
  if (deletedAt === null && isEditedCopy(run, remote)) return false
  const local = findLocal(run, remote)
  const changedAt = deletedAt ?? readChangeTime(payload)
  return local !== null && changedAt !== undefined && Date.parse(changedAt) >= Date.parse(local.updatedAt)
}

/** Local changes are given up only together with the arrival of the cloud's content, whose media must be there. */
export function takeRemote({ store, queue }: SyncRun, remote: PulledSyncEntity): boolean {
  return store.write(() => {
    queue.discardEntityChangesForRemoteWins(remote.workspaceId, remote.entityType, remote.entityId)
    return store.pulled.applyPulledSyncEntity(remote)
  })
}

/** What was decided against must not come back when another device is faster with its next push. */
function keepLocal({ store }: SyncRun, remote: PulledSyncEntity): void {
  store.writeTogether(() => {
    store.sync.resolvePersonalSyncLocalWins(remote, remote.serverRevision)
    store.pulled.rememberPulledSnapshot(remote)
  })
}

/** As the user chose, provided that both sides are still what they were shown. */
export async function resolveConflict(run: SyncRun, conflict: PersonalSyncConflict, resolution: SyncResolution): Promise<void> {
  const { sync, pulled } = run.store
  const requireOperation = () => {
    const operation = sync.getSyncEntityOperation({ ...conflict, workspaceId: run.workspace.id })
    if (operation?.id !== conflict.localOperationId) throw new Error('SYNC_CONFLICT_STALE')
    return operation
  }
  if (!sync.listPersonalSyncConflicts().some(({ id }) => id === conflict.id)) throw new Error('Sync conflict is no longer current.')
  requireOperation()
  const remote = await fetchRemoteEntity(run, conflict)
  if (!remote) throw new Error('The cloud content is no longer available.')
  const operation = requireOperation()
  if (remote.serverRevision !== conflict.serverRevision) {
    markConflict(run, run.queue.getConflicted(remote.workspaceId, remote.entityType, remote.entityId) ?? operation, remote)
    throw new Error('SYNC_CONFLICT_STALE')
  }
  if (resolution === 'local_wins') return keepLocal(run, remote)
  await downloadMissingAssets(run, remote, { isAskedFor: true })
  requireOperation()
  takeRemote(run, remote)
  pulled.emitPulledSyncBatchChanges([remote])
}
