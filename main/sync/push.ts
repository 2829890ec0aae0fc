import { failureMessage } from '#schema/generation/technical-message'
import { isOneOf, isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { type FileAbsence, SYNC_ENTITY_TYPES, type SyncOperation } from '#schema/records/sync-operation'
import { AuthRequestError } from '../account'
import { automaticallyResolveConflict } from './conflicts'
import { areOnTheirWay, ensureRemoteAssets, forgetOldRefusals, noteAwaitedFiles } from './media-transfer'
import { changeLeftOut, packSnapshot, readLeftOut, readSyncAssetBlobHashes } from '../store'
import { createPushBody, entityKey, fetchRemotePages, passKnown, type PushAnswer, readEntityKey, sendOperation } from './sync-cloud'
import { logSkipped, SyncError } from './sync-error'
import { queueEntity, type SyncRun } from './sync-run'

export type ReportActivity = (activity: { entityType: string; entityId: string; active: boolean }) => void

/** The cloud has no room for the one, or takes none that is as large. Smaller ones may still go. */
const TOO_LARGE_STATUSES = [402, 413, 507]
const ENTITY_SCOPED_CODES = ['WORLD_SYNC_MEDIA_UNAVAILABLE', 'WORLD_SYNC_SNAPSHOT_INVALID', 'USER_ASSET_TOO_LARGE']

/** Each push of a project sends all of it. While somebody works in a large one, this is how much it may send on average. */
const BYTES_PER_SECOND = 200_000
const LARGE_BYTES = 2 * 2 ** 20
/** Who leaves a project may go to another computer. */
const LONGEST_REST_WHEN_LEFT_MS = 60_000

/** Tries each queued change once, also those that are queued meanwhile. Large projects rest between two pushes, except before the end. */
export async function pushPendingPersonalWorkspace(run: SyncRun, report: ReportActivity, isLast = false): Promise<void> {
  const attempted = new Set<string>()
  const isOpen = (operation: SyncOperation) =>
    !attempted.has(operation.id) && isOneOf(SYNC_ENTITY_TYPES, operation.entityType) && (isLast || !isResting(run, operation))
  // A device that pulls between two pushes must find the world of a project. Nothing waits for what is large.
  const goesFirst = (operation: SyncOperation) =>
    Number(operation.entityType === 'world' && operation.operationType === 'upsert') - Number(isLarge(run, operation))
  let isNewToCloud = run.store.repositories.syncState.getSyncCursor(run.workspace.id) === 0
  for (;;) {
    const operations = run.queue.listPending(run.workspace.id).filter(isOpen)
    if (operations.length === 0) return
    for (const operation of operations.toSorted((one, other) => goesFirst(other) - goesFirst(one))) {
      const { id, entityType, entityId } = operation
      attempted.add(id)
      report({ entityType, entityId, active: true })
      try {
        const conflict = (await pushOperation(run, id, 'Cloud sync did not accept the operation.'))?.conflict
        if (conflict && (await automaticallyResolveConflict(run, operation, conflict))) {
          run.store.pulled.emitPulledSyncBatchChanges([conflict])
        }
        if (isNewToCloud) await hearOfCompression(run)
        isNewToCloud = false
      } catch (error) {
        run.assertActiveOwner()
        if (!isEntityScopedSyncError(error)) throw error
        // The cloud may have lost a file that it was known to hold.
        run.media.inCloud.clear()
        logSkipped(operation, error)
      } finally {
        report({ entityType, entityId, active: false })
      }
    }
  }
}

/**
 * Uploads the media and sends the snapshot. The queue learns of an acceptance or a failure; a conflict is the caller's to
 * record. Null when a newer change has taken the operation's place.
 */
export async function pushOperation(run: SyncRun, operationId: string, unansweredMessage: string): Promise<PushAnswer | null> {
  const { queue } = run
  let isSent = false
  try {
    run.assertActiveOwner()
    const queued = queue.findSendable(operationId)
    if (!queued) return null
    const snapshot = await takeSnapshot(run, queued)
    const unsent = await ensureRemoteAssets(run, readSyncAssetBlobHashes(snapshot))
    // What may have arrived is sent again as it was.
    const isSentAnew = snapshot === queued.payload && unsent.length === 0
    const payload = isSentAnew ? snapshot : withoutFiles(snapshot, unsent, listAbsentFiles(run, queued, unsent))
    if (!queue.findSendable(operationId)) return null
    const packed = await packSnapshot(payload)
    const operation = queue.findSendable(operationId)
    if (!operation) return null
    // Under one key the cloud takes only one content.
    if (payload !== queued.payload) queue.storePayload(operationId, packed)
    queue.markPushing([operationId])
    isSent = true
    const body = createPushBody(run, operation, payload, isLarge(run, operation))
    const answer = await sendOperation(run, operation, body).finally(() => beginRest(run, operation, body.sentBytes))
    if (!answer) throw new Error(unansweredMessage)
    if (!answer.conflict) {
      queue.markAccepted(operationId, answer.acceptedAt)
      passSent(run)
      noteUnsentFiles(run, operation, unsent)
    }
    return answer
  } catch (error) {
    // The queue would read the words of a time-out as a push that may have arrived.
    const message = isSent ? failureMessage(error) : `Not sent: ${failureMessage(error)}`
    if (isSent || queue.findSendable(operationId)) {
      const deliveryUncertain = isSent && isPushDeliveryUncertain(error)
      queue.markFailed([operationId], { message, deliveryUncertain, isTooLarge: isTooLarge(error) })
    }
    throw error
  }
}

/** The cloud's answer to a pull tells whether it takes compressed pushes. There is none as long as it knows nothing of the workspace. */
async function hearOfCompression(run: SyncRun): Promise<void> {
  await fetchRemotePages(run, run.store.repositories.syncState.getSyncCursor(run.workspace.id)).next()
}

function isLarge({ store }: SyncRun, { entityType, entityId }: SyncOperation): boolean {
  return entityType === 'project' && store.repositories.canvasDocuments.getStoredBytes(entityId) > LARGE_BYTES
}

/** It needn't come back with the next pull. */
function passSent({ store, workspace }: SyncRun): void {
  const { syncState } = store.repositories
  syncState.setSyncCursor(workspace.id, passKnown(syncState.getSyncCursor(workspace.id), syncState.listKnownRevisions(workspace.id)))
}

function beginRest({ media }: SyncRun, operation: SyncOperation, sizeBytes: number): void {
  const key = entityKey(operation)
  if (sizeBytes < LARGE_BYTES) media.rests.delete(key)
  else media.rests.set(key, { from: performance.now(), ms: (sizeBytes / BYTES_PER_SECOND) * 1000 })
}

function isResting({ media, store }: SyncRun, operation: SyncOperation): boolean {
  const rest = media.rests.get(entityKey(operation))
  if (!rest || operation.operationType === 'delete') return false
  const isOpen = store.settings.getActiveProjectId() === operation.entityId
  return performance.now() < rest.from + (isOpen ? rest.ms : Math.min(rest.ms, LONGEST_REST_WHEN_LEFT_MS))
}

/** One file that can't go keeps nothing else from the other devices. */
function withoutFiles(payload: JsonRecord, unsent: readonly string[], absentFiles: Record<string, FileAbsence>): JsonRecord {
  const { assetBlobs, production } = payload
  const keep = (rows: unknown) => toList(rows).filter((row) => !isOneOf(unsent, toRecord(row).hash))
  return {
    ...payload,
    ...(Object.keys(absentFiles).length > 0 && { absentFiles }),
    ...(assetBlobs !== undefined && { assetBlobs: keep(assetBlobs) }),
    ...(isRecord(production) && { production: { ...production, assetBlobs: keep(production.assetBlobs) } }),
  }
}

/** The other devices are told of the files that this one has and they will miss, and of what it has been told itself. */
function listAbsentFiles(run: SyncRun, operation: SyncOperation, unsent: readonly string[]): Record<string, FileAbsence> {
  const isHere = (blobHash: string) => run.store.blobs.getAssetFile(blobHash) !== null
  const told = readLeftOut(run.store, run.workspace.id).absentFiles[entityKey(operation)] ?? {}
  return Object.fromEntries([
    ...Object.entries(told).filter(([blobHash]) => !isHere(blobHash)),
    ...unsent.filter(isHere).map((blobHash) => [blobHash, areOnTheirWay(run, [blobHash]) ? 'coming' : 'unsent'] as const),
  ])
}

function noteUnsentFiles(run: SyncRun, operation: Pick<SyncOperation, 'entityType' | 'entityId'>, unsent: string[]): void {
  changeLeftOut(run.store, run.workspace.id, { unsentFiles: { [entityKey(operation)]: unsent.length > 0 ? unsent : undefined } })
}

/** Files that have come back, or that the cloud takes by now, go with their project or world after all. */
export async function sendLeftOutFiles(run: SyncRun): Promise<void> {
  forgetOldRefusals(run)
  for (const [key, blobHashes] of Object.entries(readLeftOut(run.store, run.workspace.id).unsentFiles)) {
    const unsent = await ensureRemoteAssets(run, blobHashes)
    if (unsent.length === blobHashes.length) continue
    const { entityType, entityId } = readEntityKey(key)
    noteUnsentFiles(run, { entityType, entityId }, unsent)
    const awaited = readLeftOut(run.store, run.workspace.id).awaitedFiles[key] ?? []
    // What another device has sent anew may be missing here.
    noteAwaitedFiles(run, key, [...new Set([...awaited, ...blobHashes.filter((blobHash) => !isOneOf(unsent, blobHash))])])
    const { projects, worlds } = run.store.repositories
    if (entityType === 'project' ? projects.get(entityId) : worlds.getWorldRecord(entityId)) queueEntity(run, { entityType, entityId })
  }
}

/** Without one, the cloud keeps the copy that it has. */
async function takeSnapshot(run: SyncRun, operation: SyncOperation): Promise<JsonRecord> {
  try {
    return await run.store.sync.takeSnapshot(operation)
  } catch (cause) {
    throw new SyncError('entity-skipped', failureMessage(cause), { cause })
  }
}

function isPushDeliveryUncertain(error: unknown): boolean {
  return !isTooLarge(error) && !(error instanceof AuthRequestError && !error.transient && error.httpStatus > 0 && error.httpStatus < 500)
}

function isEntityScopedSyncError(error: unknown): boolean {
  if (error instanceof SyncError) return error.code === 'entity-skipped'
  return isTooLarge(error) || (error instanceof AuthRequestError && isOneOf(ENTITY_SCOPED_CODES, error.code))
}

function isTooLarge(error: unknown): boolean {
  return error instanceof AuthRequestError && TOO_LARGE_STATUSES.includes(error.httpStatus)
}
