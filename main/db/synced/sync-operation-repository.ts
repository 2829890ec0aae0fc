import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { clamp, type JsonRecord } from '#schema/record-reading'
import type {
  SyncConflictResolution,
  SyncFailure,
  SyncOperation,
  SyncOperationInput,
  SyncOperationStatus,
  SyncOperationType,
} from '#schema/records/sync-operation'
import { readJsonObject } from '../json-column'
import { timestamp } from '../timestamp'
import { type PackedSnapshot, packSnapshotNow, unpackSnapshot } from './packed-snapshot'

interface SyncOperationRow {
  id: string
  workspace_id: string
  entity_type: string
  entity_id: string
  operation_type: SyncOperationType
  payload_json: string
  base_server_revision: number | null
  actor_type: string
  actor_id: string | null
  billing_owner_id: string | null
  client_id: string
  idempotency_key: string
  status: SyncOperationStatus
  /** 1 when the stored failure leaves open whether the cloud received the push. */
  delivery_uncertain: number
  created_at: string
  updated_at: string
}

const INTERRUPTED: SyncFailure = { message: 'Personal sync was interrupted before completion.', deliveryUncertain: true }

// A request that ran into its time limit, or a push that the program's end cut off, may have reached the cloud.
const DELIVERY_UNCERTAIN = `(CASE WHEN json_valid(error_json) THEN
  coalesce(json_extract(error_json, '$.deliveryUncertain') = 1, 0)
  OR coalesce(json_extract(error_json, '$.message') IN ('Cloud request timed out.', '${INTERRUPTED.message}'), 0)
  ELSE 0 END)`

const OPERATIONS = `SELECT *, ${DELIVERY_UNCERTAIN} AS delivery_uncertain FROM sync_operations`
const OF_ENTITY = 'workspace_id = @workspaceId AND entity_type = @entityType AND entity_id = @entityId'
// By the order in which they were queued. Their times may go back, since the computer's clock can be corrected.
const OLDEST_FIRST = 'ORDER BY rowid'
const NEWEST_FIRST = 'ORDER BY rowid DESC'

/** Hardly anybody takes a deletion back later. */
const DELETION_MEMORY_MS = 30 * 24 * 60 * 60_000

interface Entity {
  workspaceId: string
  entityType: string
  entityId: string
}

/** The queue of local changes on their way to the cloud, their conflicts, and what the cloud last had of each entity. */
export class SyncOperationRepository {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
  }

  /** For the start of the program, before anything else uses the queue. */
  recoverInterrupted(): void {
    this.#db
      .prepare(`UPDATE sync_operations SET status = 'failed', error_json = ?, updated_at = ? WHERE status = 'pushing'`)
      .run(JSON.stringify(INTERRUPTED), timestamp())
    this.#forgetSettled()
    this.#forgetRemoved()
  }

  /**
   * Queues an entity's newest change in place of those that wait. A push that the cloud may have received stays, to be
   * repeated under its own idempotency key.
   */
  enqueue(input: SyncOperationInput): SyncOperation {
    const id = `sync_operation_${randomUUID()}`
    const idempotencyKey = `${input.clientId}:${id}`
    const time = timestamp()
    const operation = { ...input, id, payload: JSON.stringify(input.payload), idempotencyKey, time }
    return this.#db.transaction((): SyncOperation => {
      this.#db
        .prepare(
          `DELETE FROM sync_operations
          WHERE ${OF_ENTITY} AND status IN ('pending', 'failed') AND NOT (status = 'failed' AND ${DELIVERY_UNCERTAIN})`,
        )
        .run(operation)
      const baseServerRevision = this.#db
        .prepare<[object], number | null>(
          `INSERT INTO sync_operations (id, workspace_id, entity_type, entity_id, operation_type, payload_json,
            base_server_revision, actor_type, actor_id, billing_owner_id, client_id, idempotency_key, status, created_at, updated_at)
          VALUES (@id, @workspaceId, @entityType, @entityId, @operationType, @payload,
            (SELECT server_revision FROM workspace_entity_sync_state WHERE ${OF_ENTITY}),
            'user', @actorId, @actorId, @clientId, @idempotencyKey, 'pending', @time, @time)
          RETURNING base_server_revision`,
        )
        .pluck()
        .get(operation) as number | null
      this.#db
        .prepare(
          `INSERT INTO workspace_entity_sync_state (workspace_id, entity_type, entity_id, dirty, updated_at)
          VALUES (@workspaceId, @entityType, @entityId, 1, @time)
          ON CONFLICT (workspace_id, entity_type, entity_id) DO UPDATE SET dirty = 1, updated_at = excluded.updated_at`,
        )
        .run(operation)
      return {
        ...input,
        id,
        baseServerRevision,
        actorType: 'user',
        billingOwnerId: input.actorId,
        idempotencyKey,
        status: 'pending',
        deliveryUncertain: false,
        createdAt: time,
        updatedAt: time,
      }
    })()
  }

  /** What may be pushed now: of each entity only the oldest unfinished operation, and none while that is in conflict. */
  listPending(workspaceId: string, limit = 500): SyncOperation[] {
    return this.#db
      .prepare<[object], string>(
        `SELECT id FROM (
          SELECT id, status, rowid AS place, row_number() OVER (PARTITION BY entity_type, entity_id ${OLDEST_FIRST}) AS turn
          FROM sync_operations WHERE workspace_id = @workspaceId AND status IN ('pending', 'failed', 'pushing', 'conflict')
        )
        WHERE turn = 1 AND status IN ('pending', 'failed')
        ORDER BY status = 'failed', place LIMIT CAST(@limit AS INTEGER)`,
      )
      .pluck()
      .all({ workspaceId, limit: clamp(limit, 1, 500) })
      .map((id) => this.require(id))
  }

  getLatestActionable(workspaceId: string, entityType: string, entityId: string): SyncOperation | null {
    return (
      this.#listOfEntity({ workspaceId, entityType, entityId }, `status IN ('pending', 'failed', 'conflict') ${NEWEST_FIRST}`)[0] ?? null
    )
  }

  getConflicted(workspaceId: string, entityType: string, entityId: string): SyncOperation | null {
    return this.#listOfEntity({ workspaceId, entityType, entityId }, `status = 'conflict' ${NEWEST_FIRST}`)[0] ?? null
  }

  listDeliveryUncertain(workspaceId: string, entityType: string, entityId: string): SyncOperation[] {
    return this.#listOfEntity({ workspaceId, entityType, entityId }, `status = 'failed' AND ${DELIVERY_UNCERTAIN} ${OLDEST_FIRST}`)
  }

  /**
   * Null for an operation that no longer waits. One that failed while a newer one was queued is removed on the way, unless the
   * cloud may have received it: it would hold that one back for ever.
   */
  findSendable(operationId: string): SyncOperation | null {
    const row = this.#db
      .prepare<[string], SyncOperationRow>(`${OPERATIONS} WHERE id = ? AND status IN ('pending', 'failed')`)
      .get(operationId)
    if (!row) return null
    const latestId = this.#db
      .prepare(`SELECT id FROM sync_operations WHERE ${OF_ENTITY} AND status IN ('pending', 'failed', 'conflict') ${NEWEST_FIRST}`)
      .pluck()
      .get({ workspaceId: row.workspace_id, entityType: row.entity_type, entityId: row.entity_id })
    if (row.delivery_uncertain === 1 || latestId === operationId) return toOperation(row)
    this.#db.prepare('DELETE FROM sync_operations WHERE id = ?').run(operationId)
    return null
  }

  storePayload(operationId: string, { text }: PackedSnapshot): void {
    this.#db.prepare('UPDATE sync_operations SET payload_json = ? WHERE id = ?').run(text, operationId)
  }

  markPushing(operationIds: readonly string[]): void {
    this.#markUnsettled(operationIds, 'pushing', null)
  }

  markFailed(operationIds: readonly string[], failure: SyncFailure): void {
    this.#markUnsettled(operationIds, 'failed', failure)
  }

  /** The cloud has the operation's content at that revision; changes queued meanwhile are now based on it. A settled operation stays as it is. */
  markAccepted(operationId: string, serverRevision: number): void {
    const { workspaceId, entityType, entityId, operationType, baseServerRevision, status } = this.require(operationId)
    if (status === 'synced') return
    const accepted = { workspaceId, entityType, entityId, baseServerRevision, operationId, serverRevision, time: timestamp() }
    this.#db.transaction(() => {
      if (operationType === 'delete') this.keepSnapshotOfDeleted(accepted, serverRevision)
      else this.#rememberSent(accepted)
      this.#db.prepare('INSERT OR IGNORE INTO sent_revisions VALUES (@workspaceId, @serverRevision)').run(accepted)
      this.#settle('id = @operationId', accepted)
      this.#db
        .prepare(
          `UPDATE sync_operations SET base_server_revision = @serverRevision, updated_at = @time
          WHERE ${OF_ENTITY} AND status IN ('pending', 'failed') AND base_server_revision IS @baseServerRevision`,
        )
        .run(accepted)
      const waiting = this.#db
        .prepare(`SELECT 1 FROM sync_operations WHERE ${OF_ENTITY} AND status IN ('pending', 'failed', 'pushing')`)
        .get(accepted)
      this.#writeSyncedState(accepted, waiting ? 1 : 0)
    })()
  }

  /** Tells of another revision in the cloud. A settled operation stays settled. */
  markConflict(conflict: { operationId: string; serverRevision: number; remotePayload: JsonRecord }): void {
    const { status } = this.require(conflict.operationId)
    if (status === 'synced') return
    const parameters = {
      operationId: conflict.operationId,
      serverRevision: conflict.serverRevision,
      remotePayload: packSnapshotNow(conflict.remotePayload),
      conflictId: `sync_conflict_${randomUUID()}`,
      time: timestamp(),
    }
    if (status === 'conflict') {
      this.#db
        .prepare(
          `UPDATE sync_conflicts SET remote_payload_json = @remotePayload, server_revision = @serverRevision
          WHERE operation_id = @operationId AND status = 'unresolved'`,
        )
        .run(parameters)
      return
    }
    this.#db.transaction(() => {
      this.#db.prepare(`UPDATE sync_operations SET status = 'conflict', updated_at = @time WHERE id = @operationId`).run(parameters)
      this.#db
        .prepare(
          `INSERT INTO sync_conflicts (id, workspace_id, operation_id, entity_type, entity_id, local_payload_json,
            remote_payload_json, base_server_revision, server_revision, status, created_at)
          SELECT @conflictId, workspace_id, id, entity_type, entity_id, payload_json, @remotePayload, base_server_revision,
            @serverRevision, 'unresolved', @time
          FROM sync_operations WHERE id = @operationId`,
        )
        .run(parameters)
    })()
  }

  /** Bases the entity on the cloud's revision, so that the local content, queued next, replaces the cloud's. */
  prepareEntityForLocalWins(workspaceId: string, entityType: string, entityId: string, serverRevision: number): void {
    const entity = { workspaceId, entityType, entityId, serverRevision, time: timestamp() }
    this.#db.transaction(() => {
      this.#resolveConflicts(entity, 'local_wins')
      this.#settle(`${OF_ENTITY} AND status IN ('pending', 'failed', 'conflict')`, entity)
      this.#db
        .prepare(
          `INSERT INTO workspace_entity_sync_state (workspace_id, entity_type, entity_id, server_revision, dirty, updated_at)
          VALUES (@workspaceId, @entityType, @entityId, @serverRevision, 0, @time)
          ON CONFLICT (workspace_id, entity_type, entity_id) DO UPDATE SET server_revision = excluded.server_revision, dirty = 0,
            updated_at = excluded.updated_at`,
        )
        .run(entity)
    })()
  }

  /** Gives up the local changes; the caller then applies the cloud's content and calls `setPulledRevision`. */
  discardEntityChangesForRemoteWins(workspaceId: string, entityType: string, entityId: string): void {
    const entity = { workspaceId, entityType, entityId, time: timestamp() }
    this.#db.transaction(() => this.#closeEntity(entity, 'remote_wins'))()
  }

  /** The cloud's content turned out to equal the local one. The caller then remembers it as what both have in common. */
  reconcileEntityMatch(workspaceId: string, entityType: string, entityId: string, serverRevision: number): void {
    const entity = { workspaceId, entityType, entityId, serverRevision, time: timestamp() }
    this.#db.transaction(() => {
      this.#closeEntity(entity, 'identical')
      this.#writeSyncedState(entity, 0)
    })()
  }

  setPulledRevision(workspaceId: string, entityType: string, entityId: string, serverRevision: number): void {
    this.#writeSyncedState({ workspaceId, entityType, entityId, serverRevision, time: timestamp() }, 0)
  }

  /** What the cloud has of the entity at a revision that this device has taken in. */
  rememberSnapshot(entity: Entity, serverRevision: number, payload: JsonRecord): void {
    this.rememberPackedSnapshot(entity, serverRevision, packSnapshotNow(payload))
  }

  rememberPackedSnapshot({ workspaceId, entityType, entityId }: Entity, serverRevision: number, payload: string): void {
    this.#db
      .prepare('INSERT OR REPLACE INTO synced_snapshots VALUES (@workspaceId, @entityType, @entityId, @serverRevision, @payload)')
      .run({ workspaceId, entityType, entityId, serverRevision, payload })
  }

  /** Whoever brings it back goes on from what was last in common, and so do the devices that have gone on with it. */
  keepSnapshotOfDeleted({ workspaceId, entityType, entityId }: Entity, serverRevision: number): void {
    this.#db
      .prepare(`UPDATE synced_snapshots SET server_revision = @serverRevision WHERE ${OF_ENTITY}`)
      .run({ workspaceId, entityType, entityId, serverRevision })
  }

  /** Something that is as the cloud has it, but was last synchronised by a version that kept no snapshots. */
  findUnchangedWithoutSnapshot(workspaceId: string): (Entity & { serverRevision: number }) | undefined {
    return this.#db
      .prepare<[string], Entity & { serverRevision: number }>(
        `SELECT workspace_id AS workspaceId, entity_type AS entityType, entity_id AS entityId, server_revision AS serverRevision
        FROM workspace_entity_sync_state WHERE workspace_id = ? AND dirty = 0 AND server_revision IS NOT NULL
          AND (workspace_id, entity_type, entity_id) NOT IN (SELECT workspace_id, entity_type, entity_id FROM synced_snapshots)
        LIMIT 1`,
      )
      .get(workspaceId)
  }

  /** What this device and the cloud last had in common. Undefined when that is not known. */
  getCommonSnapshot({ workspaceId, entityType, entityId }: Entity): JsonRecord | undefined {
    const text = this.#db
      .prepare<[object], string>(
        `SELECT payload_json FROM synced_snapshots JOIN workspace_entity_sync_state USING (workspace_id, entity_type, entity_id, server_revision)
        WHERE ${OF_ENTITY}`,
      )
      .pluck()
      .get({ workspaceId, entityType, entityId })
    return text === undefined ? undefined : unpackSnapshot(text)
  }

  /** As it came out of a folder, when that was remembered as revision 0 and the cloud has given it no other yet. */
  getArrivedSnapshot({ workspaceId, entityType, entityId }: Entity): JsonRecord | undefined {
    const select = `SELECT payload_json FROM synced_snapshots WHERE server_revision = 0 AND ${OF_ENTITY}`
    const text = this.#db.prepare<[object], string>(select).pluck().get({ workspaceId, entityType, entityId })
    return text === undefined ? undefined : unpackSnapshot(text)
  }

  /** As this device and the cloud last had them in common. */
  rememberDeletedParts(entity: Entity, parts: readonly { path: readonly string[]; part: JsonRecord }[]): void {
    const time = timestamp()
    const { workspaceId, entityType, entityId } = entity
    const insert = this.#db.prepare(
      'INSERT OR REPLACE INTO synced_deletions VALUES (@workspaceId, @entityType, @entityId, @path, @part, @time)',
    )
    for (const { path, part } of parts) {
      insert.run({ workspaceId, entityType, entityId, path: JSON.stringify(path), part: JSON.stringify(part), time })
    }
    const forgottenAt = new Date(Date.parse(time) - DELETION_MEMORY_MS).toISOString()
    this.#db.prepare('DELETE FROM synced_deletions WHERE deleted_at < ?').run(forgottenAt)
  }

  listDeletedParts({ workspaceId, entityType, entityId }: Entity): { path: string[]; part: JsonRecord }[] {
    return this.#db
      .prepare<[object], { path: string; part: string }>(
        `SELECT path_json AS path, part_json AS part FROM synced_deletions WHERE ${OF_ENTITY}`,
      )
      .all({ workspaceId, entityType, entityId })
      .map(({ path, part }) => ({ path: JSON.parse(path) as string[], part: readJsonObject(part) }))
  }

  /** Whether that is why it could not be sent. */
  isTooLarge(operationId: string): boolean {
    const select = `SELECT json_extract(error_json, '$.isTooLarge') FROM sync_operations WHERE id = ? AND json_valid(error_json)`
    return this.#db.prepare(select).pluck().get(operationId) === 1
  }

  hasUnresolvedConflict(workspaceId: string, entityType: string, entityId: string): boolean {
    const conflict = this.#db
      .prepare(`SELECT 1 FROM sync_conflicts WHERE ${OF_ENTITY} AND status = 'unresolved'`)
      .get({ workspaceId, entityType, entityId })
    return conflict !== undefined
  }

  require(operationId: string): SyncOperation {
    const row = this.#db.prepare<[string], SyncOperationRow>(`${OPERATIONS} WHERE id = ?`).get(operationId)
    if (!row) throw new Error(`Sync operation ${operationId} was not found.`)
    return toOperation(row)
  }

  /**
   * Every pause in the work leaves a settled operation. The newest of an entity tells a recovery that the cloud has changed since
   * its backup, and a conflict names its own; no push is under way whose late answer could ask for another.
   */
  #forgetSettled(): void {
    this.#db
      .prepare(
        `DELETE FROM sync_operations WHERE status = 'synced' AND id NOT IN (SELECT operation_id FROM sync_conflicts) AND rowid NOT IN (
          SELECT max(rowid) FROM sync_operations WHERE status = 'synced' GROUP BY workspace_id, entity_type, entity_id
        )`,
      )
      .run()
  }

  /** What was removed for good also from the recycle bin can't be brought back here. */
  #forgetRemoved(): void {
    this.#db
      .prepare(
        `UPDATE synced_snapshots SET payload_json = '{}'
        WHERE entity_id NOT IN (SELECT id FROM projects UNION SELECT id FROM worlds) AND payload_json <> '{}'`,
      )
      .run()
  }

  #listOfEntity(entity: Entity, condition: string): SyncOperation[] {
    return this.#db.prepare<[object], SyncOperationRow>(`${OPERATIONS} WHERE ${OF_ENTITY} AND ${condition}`).all(entity).map(toOperation)
  }

  /**
   * A settled operation has no payload any more, so a late answer to its push must not put it back into the queue. Once a push
   * may have arrived, no later attempt that fails can rule that out.
   */
  #markUnsettled(operationIds: readonly string[], status: 'pushing' | 'failed', failure: SyncFailure | null): void {
    this.#db
      .prepare(
        `UPDATE sync_operations SET status = @status, updated_at = @time,
          error_json = iif(${DELIVERY_UNCERTAIN}, json_set(coalesce(@error, '{}'), '$.deliveryUncertain', json('true')), @error)
        WHERE id IN (SELECT value FROM json_each(@operationIds)) AND status <> 'synced'`,
      )
      .run({ operationIds: JSON.stringify(operationIds), status, error: failure && JSON.stringify(failure), time: timestamp() })
  }

  #closeEntity(entity: Entity & { time: string }, resolution: SyncConflictResolution): void {
    this.#resolveConflicts(entity, resolution)
    this.#settle(`${OF_ENTITY} AND status IN ('pending', 'failed', 'pushing', 'conflict')`, entity)
  }

  #rememberSent(accepted: { operationId: string; serverRevision: number }): void {
    this.#db
      .prepare(
        `INSERT OR REPLACE INTO synced_snapshots
        SELECT workspace_id, entity_type, entity_id, @serverRevision, payload_json FROM sync_operations WHERE id = @operationId`,
      )
      .run(accepted)
  }

  // Nothing reads the snapshots of settled operations and conflicts, and each would keep a whole project for ever.
  #settle(condition: string, parameters: { time: string }): void {
    this.#db
      .prepare(
        `UPDATE sync_operations SET status = 'synced', payload_json = '{}', error_json = NULL, updated_at = @time WHERE ${condition}`,
      )
      .run(parameters)
  }

  #resolveConflicts(entity: Entity & { time: string }, resolution: SyncConflictResolution): void {
    this.#db
      .prepare(
        `UPDATE sync_conflicts SET status = 'resolved', resolution = @resolution, resolved_at = @time,
          local_payload_json = '{}', remote_payload_json = '{}'
        WHERE ${OF_ENTITY} AND status = 'unresolved'`,
      )
      .run({ ...entity, resolution })
  }

  #writeSyncedState(entity: Entity & { serverRevision: number; time: string }, dirty: 0 | 1): void {
    this.#db
      .prepare(
        `INSERT INTO workspace_entity_sync_state
          (workspace_id, entity_type, entity_id, server_revision, dirty, last_synced_at, updated_at)
        VALUES (@workspaceId, @entityType, @entityId, @serverRevision, @dirty, @time, @time)
        ON CONFLICT (workspace_id, entity_type, entity_id) DO UPDATE SET server_revision = excluded.server_revision,
          dirty = excluded.dirty, last_synced_at = excluded.last_synced_at, updated_at = excluded.updated_at`,
      )
      .run({ ...entity, dirty })
  }
}

function toOperation(row: SyncOperationRow): SyncOperation {
  let payload: JsonRecord | undefined
  return {
    id: row.id,
    workspaceId: row.workspace_id,
    entityType: row.entity_type,
    entityId: row.entity_id,
    operationType: row.operation_type,
    // That of a large project takes a while, and most who ask for an operation don't need it.
    get payload() {
      return (payload ??= unpackSnapshot(row.payload_json))
    },
    baseServerRevision: row.base_server_revision,
    actorType: row.actor_type,
    actorId: row.actor_id,
    billingOwnerId: row.billing_owner_id,
    clientId: row.client_id,
    idempotencyKey: row.idempotency_key,
    status: row.status,
    deliveryUncertain: row.delivery_uncertain === 1,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}
