/*
 * Carries out a preview that the user has confirmed, as a push or a pull of one world. It builds
 * the comparison afresh and stops with SYNC_PREVIEW_STALE if the versions have moved on since. A
 * disagreement without a resolution is handed back as a conflict with a new preview; with one, the
 * chosen side decides the direction. A push then works through the queue, while a pull downloads
 * first and replaces local state last.
 */
import type { WorldSyncInput, WorldSyncPreview, WorldSyncResult } from '#bridge/sync'
import { markConflict, takeRemote } from './conflicts'
import { downloadMissingAssets } from './media-transfer'
import { pushOperation } from './push'
import type { RemoteEntity } from './sync-cloud'
import type { SyncRun } from './sync-run'
import { compareWorld, previewPersonalCopy, samePreviewVersion, worldKey } from './world-preview'

/** Does what the user has confirmed, provided that both sides are still as the preview showed them. */
export async function executeWorldSync(run: SyncRun, { preview: confirmed, resolution }: WorldSyncInput): Promise<WorldSyncResult> {
  const { requestedWorldId } = confirmed
  // The resolution outranks the previewed direction: 'local_wins' on a pull preview turns it into
  // a push.
  const direction = resolution ? (resolution === 'local_wins' ? 'push' : 'pull') : confirmed.direction
  // The version check has to precede the fork, because the preview describes the shared world and
  // the push then runs under the id of the new copy.
  if (direction === 'push' && confirmed.createsPersonalCopy) {
    assertSameVersion(previewPersonalCopy(run, requestedWorldId), confirmed)
    return push(run, requestedWorldId, run.store.sync.createPersonalWorldFork(requestedWorldId).world.id)
  }
  if (direction === 'push' && confirmed.worldId === null) throw new Error('Personal World id is unavailable.')
  const worldId = confirmed.worldId ?? requestedWorldId
  const { preview, remote } = await compareWorld(run, direction, requestedWorldId, worldId)
  assertSameVersion(preview, confirmed)
  // A push asks as soon as the cloud has changed, even if nothing changed here, for it could
  // overwrite that change. A pull asks only when both sides changed, as otherwise there is no
  // local work to lose.
  const needsChoice = direction === 'push' ? preview.remoteChanged : preview.conflict
  if (needsChoice && !resolution) return { status: 'conflict', worldId, preview }
  if (!preview.localChanged && !preview.remoteChanged) return { status: 'synced', worldId }
  if (direction === 'pull') return pull(run, remote)
  // The choice must be recorded against the compared cloud revision before the push starts to send
  // the world's operations.
  if (remote && preview.remoteChanged) {
    run.store.sync.resolveWorldSyncLocalWins(worldId, remote.serverRevision)
    run.store.pulled.rememberPulledSnapshot(remote)
  }
  return push(run, requestedWorldId, worldId)
}

/** In the queue's order: an older push that is still open would later overwrite a newer one. */
async function push(run: SyncRun, requestedWorldId: string, worldId: string): Promise<WorldSyncResult> {
  // The queue is read again on each round, so the loop ends once no pending operation for this
  // world is left.
  const findNext = () => run.queue.listPending(run.workspace.id).find((next) => next.entityType === 'world' && next.entityId === worldId)
  if (!findNext()) throw new Error('The local World has no pending sync operation.')
  for (let operation = findNext(); operation; operation = findNext()) {
    const conflict = (await pushOperation(run, operation.id, 'Cloud sync did not accept the World operation.'))?.conflict
    if (!conflict) continue
    markConflict(run, operation, conflict)
    return { status: 'conflict', worldId, preview: (await compareWorld(run, 'push', requestedWorldId, worldId)).preview }
  }
  return { status: 'synced', worldId }
}

async function pull(run: SyncRun, remote: RemoteEntity | undefined): Promise<WorldSyncResult> {
  if (!remote) throw new Error('The cloud World no longer exists.')
  const { sync, pulled, repositories } = run.store
  const entity = worldKey(run, remote.entityId)
  const readRevision = () => repositories.syncState.getEntityState(entity).serverRevision
  // The operation id and revision are noted before the download, to be compared after it: a
  // differing value means that the world has changed meanwhile.
  const [operationId, revision] = [sync.getSyncEntityOperation(entity)?.id, readRevision()]
  await downloadMissingAssets(run, remote, { isAskedFor: true })
  // The user has agreed to give up what the preview showed, not what they did during the download.
  const isUnchanged = sync.getSyncEntityOperation(entity)?.id === operationId && readRevision() === revision
  if (!isUnchanged || repositories.syncState.isBeingPushed(entity)) throw new Error('SYNC_PREVIEW_STALE')
  // Local state is replaced only after the download and the checks, so a failure in either leaves
  // the local world as it was.
  takeRemote(run, remote)
  pulled.emitPulledSyncBatchChanges([remote])
  return { status: 'synced', worldId: remote.entityId }
}

function assertSameVersion(fresh: WorldSyncPreview, confirmed: WorldSyncPreview): void {
  if (!samePreviewVersion(fresh, confirmed)) throw new Error('SYNC_PREVIEW_STALE')
}
