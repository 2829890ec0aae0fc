/*
 * Takes the sync queue of chosen entities back to the point of a backup. The checkpoints are first
 * read from the backup file, which is checked and closed again, and are then applied to the live
 * database. There, operations that can't have reached the cloud give way to those of the backup,
 * while the others stay as they are. If one of those others is unknown to the backup, the whole
 * rollback is refused.
 */
import Sqlite, { type Database } from 'better-sqlite3'
import { readJsonObject } from '../json-column'
import { timestamp } from '../timestamp'

export interface CheckpointEntity {
  workspaceId: string
  entityType: 'project' | 'world'
  entityId: string
}

type OperationRow = Record<string, unknown> & { id: string; status: string; error_json: string | null }

/** What was queued for the cloud of an entity when a backup was taken. */
interface SyncCheckpoint {
  entity: CheckpointEntity
  operations: OperationRow[]
  state: { serverRevision: number | null } | undefined
}

const OF_ENTITY = 'workspace_id = @workspaceId AND entity_type = @entityType AND entity_id = @entityId'
/**
 * Failures with these messages count as uncertain even when their stored JSON lacks the
 * `deliveryUncertain` flag. The texts must match the stored ones exactly.
 */
const UNCERTAIN_FAILURES: unknown[] = ['Cloud request timed out.', 'Personal sync was interrupted before completion.']

export function readSyncCheckpoint(databasePath: string, entities: readonly CheckpointEntity[]): SyncCheckpoint[] {
  const backup = new Sqlite(databasePath, { readonly: true, fileMustExist: true })
  try {
    // `quick_check` returns the single value `ok` for a sound database, so a damaged backup is
    // refused before a record is read from it.
    if (backup.pragma('quick_check', { simple: true }) !== 'ok') throw new Error('Invalid recovery database.')
    return entities.map((entity) => {
      const table = entity.entityType === 'project' ? 'projects' : 'worlds'
      const row = backup
        .prepare(`SELECT 1 FROM ${table} WHERE id = @entityId AND workspace_id = @workspaceId AND deleted_at IS NULL`)
        .get(entity)
      if (!row) throw new Error('Recovery record does not match its database checkpoint.')
      return readEntity(backup, entity)
    })
  } finally {
    backup.close()
  }
}

/** Runs inside the transaction that puts the entities back. What may have reached the cloud since the backup can't be taken back. */
export function rollBackSyncQueue(db: Database, checkpoints: readonly SyncCheckpoint[]): void {
  for (const { entity, operations, state } of checkpoints) {
    const current = readEntity(db, entity)
    const kept = current.operations.filter((operation) => !isReplaceable(operation))
    // An operation that must stay but isn't in the backup means that the cloud may know something
    // newer. By then, earlier checkpoints of this loop may already be rewritten, and the
    // surrounding transaction has to undo them.
    if (kept.some(({ id }) => !operations.some((operation) => operation.id === id))) {
      throw new Error('Recovery sync checkpoint changed after backup; original records were retained.')
    }
    for (const { id } of current.operations.filter(isReplaceable)) db.prepare('DELETE FROM sync_operations WHERE id = ?').run(id)
    // Operations still present keep their current row, so their newer status survives. If the
    // backup holds A and B as pending, and now A is synced and C pending, then A stays synced, C
    // is deleted and B returns.
    const returning = operations.filter(({ id }) => !kept.some((operation) => operation.id === id))
    for (const operation of returning) insertOperation(db, operation)
    if (!state && !current.state) continue
    // Missing states and null revisions drop out here. The higher revision wins, so 5 in the
    // backup and 7 now give 7: a rollback never lowers what is known of the cloud.
    const revisions = [state, current.state].flatMap((found) => found?.serverRevision ?? [])
    db.prepare(
      `INSERT INTO workspace_entity_sync_state (workspace_id, entity_type, entity_id, server_revision, dirty, updated_at)
       VALUES (@workspaceId, @entityType, @entityId, @serverRevision, @dirty, @now)
       ON CONFLICT DO UPDATE SET server_revision = @serverRevision, dirty = @dirty, updated_at = @now`,
    ).run({
      ...entity,
      serverRevision: revisions.length > 0 ? Math.max(...revisions) : null,
      dirty: Number([...kept, ...returning].some(({ status }) => status !== 'synced')),
      now: timestamp(),
    })
  }
}

/**
 * Operations come in queue order, which matters beyond reading: `rollBackSyncQueue` inserts the
 * returning ones in this order, and the queue is sorted by `rowid`.
 */
function readEntity(db: Database, entity: CheckpointEntity): SyncCheckpoint {
  return {
    entity,
    operations: db.prepare<[object], OperationRow>(`SELECT * FROM sync_operations WHERE ${OF_ENTITY} ORDER BY rowid`).all(entity),
    state: db
      .prepare<[object], { serverRevision: number | null }>(
        `SELECT server_revision AS serverRevision FROM workspace_entity_sync_state WHERE ${OF_ENTITY}`,
      )
      .get(entity),
  }
}

function isReplaceable({ status, error_json }: OperationRow): boolean {
  // Of the operations that haven't failed, only pending ones may go. Those being pushed, synced or
  // in conflict have already been under way to the cloud.
  if (status !== 'failed') return status === 'pending'
  const failure = readJsonObject(error_json ?? '{}')
  return failure.deliveryUncertain !== true && !UNCERTAIN_FAILURES.includes(failure.message)
}

/** The names of the columns come from this database, never from the backup. */
function insertOperation(db: Database, operation: OperationRow): void {
  const known = db.prepare<[], string>(`SELECT name FROM pragma_table_info('sync_operations')`).pluck().all()
  // A column that the backup lacks is left out of the insert and gets its default, so a backup
  // with fewer columns can still be restored.
  const columns = known.filter((column) => column in operation)
  db.prepare(`INSERT INTO sync_operations (${columns.join(', ')}) VALUES (${columns.map((column) => `@${column}`).join(', ')})`).run(
    operation,
  )
}
