import { randomUUID } from 'node:crypto'
import { clamp, isOneOf, type JsonRecord, readString, toList, toRecord, toText } from '#schema/record-reading'
import {
  type EntityRevision,
  type PulledSyncEntity,
  SYNC_ENTITY_TYPES,
  type SyncEntityType,
  type SyncOperation,
} from '#schema/records/sync-operation'
import { AuthRequestError, LongJson } from '../account'
import { isNotFound, type SyncRun, TRANSFER_TIMEOUT_MS } from './sync-run'

export interface RemoteEntity extends PulledSyncEntity {
  updatedAt: string
  /** Of something deleted: its last state before, where the same pull has brought it. */
  lastLiving?: RemoteEntity
}

export type PushAnswer = { acceptedAt: number; conflict?: undefined } | { conflict: PulledSyncEntity }

/**
 * A page holds what has been replaced since, too: of a serial that is hundreds of megabytes, which the cloud doesn't get ready in the
 * time for a request. So the first page asks for one entity, and each of the next for as many as fit into this time.
 */
const PAGE_MS = 1000
const LARGEST_PAGE = 250
const BEYOND_ALL_REVISIONS = 2 ** 31 - 1

export interface RemotePage {
  /** The newest state that it holds of each project and world. */
  entities: RemoteEntity[]
  /** To ask from next time. */
  cursor: number
  latestRevision: number
}

/** All that has changed since the cursor, but for the revisions that are `known`. Those are in order. */
export async function* fetchRemotePages(run: SyncRun, since: number, known: readonly number[] = []): AsyncGenerator<RemotePage> {
  let [cursor, limit, largest] = [passKnown(since, known), 1, LARGEST_PAGE]
  for (;;) {
    const began = performance.now()
    const nextKnown = known.find((revision) => revision > cursor) ?? Number.POSITIVE_INFINITY
    const asked = Math.min(limit, nextKnown - cursor - 1)
    let page: JsonRecord | null
    try {
      page = await fetchPage(run, cursor, asked)
    } catch (error) {
      if (asked === 1 || !(error instanceof AuthRequestError && error.transient)) throw error
      ;[limit, largest] = [1, Math.ceil(asked / 4)]
      continue
    }
    if (!page) return
    const fitting = Math.floor((limit * PAGE_MS) / Math.max(1, performance.now() - began))
    limit = clamp(fitting, 1, Math.min(limit * 4, largest))
    const next = readRevision(page.next_revision)
    const latestRevision = readRevision(page.latest_revision)
    if (page.has_more === true && next <= cursor) throw new Error('Sync pull did not advance its cursor.')
    cursor = passKnown(next, known)
    yield { entities: newestOf(readEntities(page)), cursor, latestRevision }
    if (page.has_more !== true || cursor >= latestRevision) return
  }
}

/** Whether others have sent anything. The cloud tells at once, also where a first page would take it long: this one is empty. */
export async function hasOtherRevisions(run: SyncRun, known: readonly number[]): Promise<boolean> {
  const page = await fetchPage(run, BEYOND_ALL_REVISIONS, 1)
  return page !== null && readRevision(page.latest_revision) > passKnown(0, known)
}

/** Where a pull can go on. */
export function passKnown(cursor: number, known: readonly number[]): number {
  return known.reduce((reached, revision) => (revision === reached + 1 ? revision : reached), cursor)
}

/** One that a pull has left out. Undefined when something newer has taken its place, which the next pages bring. */
export async function fetchRevision(run: SyncRun, entity: EntityRevision): Promise<RemoteEntity | undefined> {
  const page = await fetchPage(run, entity.serverRevision - 1, 1)
  return page ? readEntities(page).find((remote) => entityKey(remote) === entityKey(entity)) : undefined
}

export async function fetchRemoteEntities(run: SyncRun): Promise<RemoteEntity[]> {
  let all: RemoteEntity[] = []
  for await (const { entities } of fetchRemotePages(run, 0)) all = newestOf([...all, ...entities])
  return all
}

export function newestOf(entities: readonly RemoteEntity[]): RemoteEntity[] {
  const newest = new Map<string, RemoteEntity>()
  for (const entity of entities) {
    const key = entityKey(entity)
    const earlier = newest.get(key)
    if (earlier && entity.serverRevision < earlier.serverRevision) continue
    const lastLiving = entity.lastLiving ?? (earlier?.deletedAt === null ? earlier : earlier?.lastLiving)
    newest.set(key, entity.deletedAt !== null && lastLiving ? { ...entity, lastLiving } : entity)
  }
  return [...newest.values()]
}

const readEntities = (page: JsonRecord) => toList(page.entities).flatMap((item) => readEntity(toRecord(item)) ?? [])

export async function fetchRemoteEntity(run: SyncRun, entity: { entityType: string; entityId: string }): Promise<RemoteEntity | undefined> {
  return (await fetchRemoteEntities(run)).find((remote) => entityKey(remote) === entityKey(entity))
}

export function createPushBody(run: SyncRun, operation: SyncOperation, payload: JsonRecord, isLarge: boolean): LongJson {
  const { id, kind, name } = run.workspace
  const content = {
    workspace: { id, kind, name, sync_mode: 'automatic', team_id: null },
    client_id: operation.clientId,
    idempotency_key: `sync_batch_${randomUUID()}`,
    operations: [
      {
        id: operation.id,
        entity_type: operation.entityType,
        entity_id: operation.entityId,
        operation_type: operation.operationType,
        payload,
        base_server_revision: operation.baseServerRevision,
        actor_type: operation.actorType,
        actor_id: operation.actorId,
        billing_owner_id: operation.billingOwnerId,
        idempotency_key: operation.idempotencyKey,
      },
    ],
  }
  return new LongJson(content, { triesCompression: isLarge })
}

/** Null when the answer names the operation nowhere. */
export async function sendOperation(run: SyncRun, operation: SyncOperation, body: LongJson): Promise<PushAnswer | null> {
  const answer = await run.request('POST', '/v1/sync/push', body)
  const [accepted, conflict] = [answer.accepted, answer.conflicts].map((list) =>
    toList(list)
      .map(toRecord)
      .find(({ operation_id }) => operation_id === operation.id),
  )
  if (!conflict) return accepted ? { acceptedAt: readRevision(accepted.server_revision) } : null
  const remote = readEntity({
    workspace_id: run.workspace.id,
    entity_type: operation.entityType,
    entity_id: operation.entityId,
    payload: conflict.remote_payload,
    server_revision: conflict.server_revision,
    deleted_at: conflict.remote_deleted_at,
  })
  return remote && { conflict: remote }
}

export function entityKey({ entityType, entityId }: { entityType: string; entityId: string }): string {
  return `${entityType}:${entityId}`
}

export function readEntityKey(key: string): { entityType: SyncEntityType; entityId: string } {
  const [entityType, entityId = ''] = key.split(/:(.*)/s)
  return { entityType: entityType as SyncEntityType, entityId }
}

/** Null while the cloud knows no such workspace. */
async function fetchPage(run: SyncRun, cursor: number, limit: number): Promise<JsonRecord | null> {
  const query = new URLSearchParams({ workspace_id: run.workspace.id, since_revision: String(cursor), limit: String(limit) })
  try {
    return await run.request('GET', `/v1/sync/pull?${query.toString()}`, undefined, run.media.pageTimeoutMs)
  } catch (error) {
    // Less than one project can't be asked for. Without more time, each pull would end here.
    if (limit === 1 && error instanceof AuthRequestError && error.code === 'CLOUD_REQUEST_TIMEOUT') {
      run.media.pageTimeoutMs = Math.min(run.media.pageTimeoutMs * 2, TRANSFER_TIMEOUT_MS)
    }
    if (isNotFound(error)) return null
    throw error
  }
}

/** Null for the kinds that this version doesn't know. */
function readEntity(item: JsonRecord): RemoteEntity | null {
  if (!isOneOf(SYNC_ENTITY_TYPES, item.entity_type)) return null
  return {
    workspaceId: toText(item.workspace_id),
    entityType: item.entity_type,
    entityId: toText(item.entity_id),
    payload: toRecord(item.payload),
    serverRevision: readRevision(item.server_revision),
    deletedAt: readString(item, 'deleted_at') ?? null,
    updatedAt: toText(item.updated_at),
  }
}

function readRevision(value: unknown): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value)) throw new Error('Cloud sync answered without a revision.')
  return value
}
