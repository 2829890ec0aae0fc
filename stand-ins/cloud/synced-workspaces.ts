import { setTimeout as sleep } from 'node:timers/promises'
import { type JsonRecord, toRecord, toText } from '#schema/record-reading'
import { cloudRefusal } from './cloud-desk'

export interface SyncEntity {
  workspace_id: string
  entity_type: string
  entity_id: string
  payload: JsonRecord
  server_revision: number
  deleted_at: string | null
  updated_at: string
}

/** Every accepted snapshot, under revisions that count up in each workspace. */
export class SyncedWorkspaces {
  /** Oldest first. A pull gets all that is newer than its cursor, also what has been replaced since. */
  readonly history: SyncEntity[] = []
  /** At most this many entities come in a page, whatever is asked for. */
  pageSize = 1000
  /** A page is read as a whole before any of it is sent, and one that takes longer than `longestReadMs` never comes. */
  readBytesPerMs = 25_000
  longestReadMs = 15_000
  readonly #lengths = new WeakMap<SyncEntity, number>()
  readonly #owners = new Map<string, string>()
  readonly #accepted = new Map<string, { request: string; revision: number }>()

  latest(entityId: string): SyncEntity | undefined {
    return this.history.findLast(({ entity_id }) => entity_id === entityId)
  }

  async page(ownerId: string, workspaceId: string, since: number, limit: number) {
    if (!this.#owners.has(workspaceId)) throw cloudRefusal(404, 'WORKSPACE_NOT_FOUND', 'There is no such workspace.')
    const all = this.#open(ownerId, workspaceId)
    const entities = all.slice(since, since + Math.min(limit, this.pageSize))
    const readMs = entities.reduce((length, entity) => length + (this.#lengths.get(entity) ?? 0), 0) / this.readBytesPerMs
    if (readMs > 1) await sleep(Math.min(readMs, this.longestReadMs))
    if (readMs > this.longestReadMs) throw cloudRefusal(504, 'GATEWAY_TIMEOUT', 'The page took too long.')
    const next_revision = entities.at(-1)?.server_revision ?? since
    return { entities, has_more: next_revision < all.length, next_revision, latest_revision: all.length }
  }

  push(ownerId: string, workspaceId: string, operations: readonly JsonRecord[]) {
    const [accepted, conflicts]: [JsonRecord[], JsonRecord[]] = [[], []]
    for (const operation of operations) {
      const all = this.#open(ownerId, workspaceId)
      const { id: operation_id, entity_type, entity_id } = operation
      const [key, request] = [`${workspaceId}:${toText(operation.idempotency_key)}`, JSON.stringify(operation)]
      const repeated = this.#accepted.get(key)
      if (repeated && repeated.request !== request) throw cloudRefusal(409, 'SYNC_IDEMPOTENCY_KEY_REUSED', 'The key is of other content.')
      const held = all.findLast((entity) => entity.entity_type === entity_type && entity.entity_id === entity_id)
      if (!repeated && held && held.server_revision !== operation.base_server_revision) {
        const deletion = held.deleted_at && { remote_deleted_at: held.deleted_at }
        conflicts.push({ operation_id, server_revision: held.server_revision, remote_payload: held.payload, ...deletion })
        continue
      }
      const revision = repeated?.revision ?? this.#store(workspaceId, operation, all.length + 1, request.length)
      this.#accepted.set(key, { request, revision })
      accepted.push({ operation_id, server_revision: revision })
    }
    return { accepted, conflicts }
  }

  /** A workspace belongs to the account that first pushes to it. */
  #open(ownerId: string, workspaceId: string): SyncEntity[] {
    if ((this.#owners.get(workspaceId) ?? ownerId) !== ownerId) throw cloudRefusal(403, 'WORKSPACE_ACCESS_DENIED', 'It is not yours.')
    this.#owners.set(workspaceId, ownerId)
    return this.history.filter(({ workspace_id }) => workspace_id === workspaceId)
  }

  #store(workspaceId: string, operation: JsonRecord, revision: number, length: number): number {
    const now = new Date().toISOString()
    const entity = {
      workspace_id: workspaceId,
      entity_type: toText(operation.entity_type),
      entity_id: toText(operation.entity_id),
      payload: toRecord(operation.payload),
      server_revision: revision,
      deleted_at: operation.operation_type === 'delete' ? now : null,
      updated_at: now,
    }
    this.history.push(entity)
    this.#lengths.set(entity, length)
    return revision
  }
}
