/*
 * Tests the sync queue against a real test database, through the repository's own methods and a
 * few direct reads of its tables. Each test queues changes with `change`, moves them through
 * pushing, acceptance, failure or conflict, and checks what is offered next and what the entity's
 * sync state says. The clock is faked and the database reopened before each test, so times are
 * predictable and no rows carry over. Two tables of cases cover the kinds of failure and the ways
 * to resolve a conflict.
 */
import type { Database } from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SyncOperationRepository } from './sync-operation-repository'
import { openTestProject, TEST_WORKSPACE_ID } from '../test-project'

let db: Database
let sync: SyncOperationRepository

beforeEach(() => {
  // Every operation of a test happens in the same millisecond, as a quick series of changes does.
  vi.useFakeTimers({ now: new Date('2024-05-01T08:00:00.000Z') })
  db = openTestProject()
  sync = new SyncOperationRepository(db)
})
afterEach(() => vi.useRealTimers())

/**
 * The fixed tuple lets the tests spread workspace, type and id into methods that take them as
 * three separate arguments.
 */
const PROJECT = [TEST_WORKSPACE_ID, 'project', 'p'] as const

/**
 * Queues an edit and returns only its id. The title serves as the marker by which the tests
 * recognise an operation later.
 */
function change(title: string, entityId = 'p') {
  return sync.enqueue({
    workspaceId: TEST_WORKSPACE_ID,
    entityType: 'project',
    entityId,
    operationType: 'upsert',
    payload: { title },
    actorId: 'user_1',
    clientId: 'client',
  }).id
}

const pending = () => sync.listPending(TEST_WORKSPACE_ID).map((operation) => operation.payload.title)
const state = () =>
  db.prepare('SELECT server_revision, dirty, last_synced_at FROM workspace_entity_sync_state WHERE entity_id = ?').get('p')
const conflicts = () => db.prepare('SELECT * FROM sync_conflicts').all()

test('a newer change replaces the one that waits', () => {
  const first = change('one')
  const second = change('two')
  expect(pending()).toEqual(['two'])
  // No revision of the cloud is known yet, hence the null base. The key contains the operation's
  // own id, so each queued change has a different one.
  expect(sync.require(second)).toMatchObject({ idempotencyKey: `client:${second}`, baseServerRevision: null, deliveryUncertain: false })
  expect(() => sync.require(first)).toThrow(`Sync operation ${first} was not found.`)
})

test('a change made during a push waits for it and is then based on the accepted revision', () => {
  const pushed = change('one')
  sync.markPushing([pushed])
  const later = change('two')
  // The push under way is the entity's oldest unfinished operation, so it takes the entity's only
  // turn and the later change isn't offered.
  expect(pending()).toEqual([])
  sync.markAccepted(pushed, 7)
  // The later change was queued with the same null base as the pushed one. Acceptance moves
  // waiting operations with that base to revision 7, and the entity stays dirty because one still
  // waits.
  expect(sync.require(later).baseServerRevision).toBe(7)
  expect(state()).toMatchObject({ server_revision: 7, dirty: 1 })
  expect(pending()).toEqual(['two'])
  sync.markAccepted(later, 8)
  expect(state()).toMatchObject({ server_revision: 8, dirty: 0 })
  // Settling an operation empties its payload, so after both are accepted no content is left in
  // the queue.
  expect(db.prepare("SELECT count(*) FROM sync_operations WHERE payload_json <> '{}'").pluck().get()).toBe(0)
})

/**
 * `kept` tells whether the failed push must survive the next change because the cloud may have
 * received it.
 */
const failures = [
  { name: 'a push that timed out', fail: (id: string) => sync.markFailed([id], { message: 'Cloud request timed out.' }), kept: true },
  {
    name: 'a push that broke off',
    fail: (id: string) => sync.markFailed([id], { message: 'socket', deliveryUncertain: true }),
    kept: true,
  },
  { name: 'a push that the end of the program cut off', fail: () => sync.recoverInterrupted(), kept: true },
  {
    name: 'a push that timed out and whose repeat failed plainly',
    // The second failure alone would be a certain one. The doubt left by the first is carried
    // through `markPushing` into the new failure, so the operation still counts as uncertain.
    fail(id: string) {
      sync.markFailed([id], { message: 'Cloud request timed out.' })
      sync.markPushing([id])
      sync.markFailed([id], { message: 'Offline' })
    },
    kept: true,
  },
  { name: 'a push that the cloud refused', fail: (id: string) => sync.markFailed([id], { message: 'Too large' }), kept: false },
]
for (const { name, fail, kept } of failures) {
  test(`${name} is ${kept ? 'repeated before' : 'replaced by'} the next change`, () => {
    const pushed = change('one')
    const { idempotencyKey } = sync.require(pushed)
    sync.markPushing([pushed])
    fail(pushed)
    change('two')
    expect(pending()).toEqual([kept ? 'one' : 'two'])
    // A kept operation must still have its first idempotency key, since the repeat has to go out
    // under the same one.
    expect(sync.listDeliveryUncertain(...PROJECT).map((operation) => operation.idempotencyKey)).toEqual(kept ? [idempotencyKey] : [])
  })
}

test('a change that was made after the clock had been set back is still the newest', () => {
  const interrupted = change('one')
  sync.markPushing([interrupted])
  sync.recoverInterrupted()
  // Eight hours back, so the later change gets the earlier creation time. Sorting by time would
  // offer it first; the order of the rows keeps `one` in front.
  vi.setSystemTime('2024-05-01T00:00:00.000Z')
  const later = change('two')
  expect(pending()).toEqual(['one'])
  sync.markAccepted(interrupted, 1)
  expect(sync.findSendable(later)?.payload).toEqual({ title: 'two' })
})

test('offers pending operations before failed ones, each entity once and no more than asked for', () => {
  // This entity is queued first and still comes last, because failed operations sort behind
  // pending ones whatever their place in the queue.
  sync.markFailed([change('failed', 'a')], { message: 'Too large' })
  change('b', 'b')
  change('c', 'c')
  expect(pending()).toEqual(['b', 'c', 'failed'])
  // The limit is clamped to between 1 and 500, so 0 still gives one operation.
  expect(sync.listPending(TEST_WORKSPACE_ID, 0)).toHaveLength(1)
})

test('a conflict holds the entity back and keeps the newest content of the cloud', () => {
  const operationId = change('mine')
  sync.markConflict({ operationId, serverRevision: 3, remotePayload: { title: 'theirs' } })
  // The operation is already in conflict, so this call updates the revision and remote content of
  // the existing conflict instead of adding a second one.
  sync.markConflict({ operationId, serverRevision: 4, remotePayload: { title: 'theirs, newer' } })
  // Queuing removes only pending and certainly failed operations. The conflicted one stays, and as
  // the oldest unfinished it blocks this newer change.
  change('mine, newer')
  expect(conflicts()).toMatchObject([
    { server_revision: 4, local_payload_json: '{"title":"mine"}', remote_payload_json: '{"title":"theirs, newer"}' },
  ])
  expect(sync.hasUnresolvedConflict(...PROJECT)).toBe(true)
  expect(sync.getConflicted(...PROJECT)?.id).toBe(operationId)
  expect(pending()).toEqual([])
})

/**
 * The expected states differ by who writes them. `local_wins` takes over the revision without
 * claiming a sync, `remote_wins` leaves the state to a later `setPulledRevision`, and `identical`
 * records a finished sync at the fake time.
 */
const resolutions = [
  {
    resolution: 'local_wins',
    resolve: () => sync.prepareEntityForLocalWins(...PROJECT, 4),
    state: { server_revision: 4, dirty: 0, last_synced_at: null },
  },
  {
    resolution: 'remote_wins',
    resolve: () => sync.discardEntityChangesForRemoteWins(...PROJECT),
    state: { server_revision: null, dirty: 1, last_synced_at: null },
  },
  {
    resolution: 'identical',
    resolve: () => sync.reconcileEntityMatch(...PROJECT, 4),
    state: { server_revision: 4, dirty: 0, last_synced_at: '2024-05-01T08:00:00.000Z' },
  },
]
for (const { resolution, resolve, state: expected } of resolutions) {
  test(`resolving a conflict as ${resolution} settles the entity's operations and gives up their content`, () => {
    sync.markConflict({ operationId: change('mine'), serverRevision: 4, remotePayload: { title: 'theirs' } })
    // A waiting change beside the conflict shows that resolving settles both, not just the
    // operation that the conflict names.
    change('mine, newer')
    resolve()
    expect(conflicts()).toMatchObject([{ status: 'resolved', resolution, local_payload_json: '{}', remote_payload_json: '{}' }])
    expect(sync.getLatestActionable(...PROJECT)).toBeNull()
    expect(state()).toEqual(expected)
  })
}

test("the late answer to a push that was settled meanwhile doesn't queue its emptied snapshot again", () => {
  const operationId = change('mine')
  sync.markPushing([operationId])
  sync.discardEntityChangesForRemoteWins(...PROJECT)
  // Each of the three possible answers arrives after the operation was settled. None may change
  // its status, open a conflict or write revision 5 into the entity's state.
  sync.markConflict({ operationId, serverRevision: 4, remotePayload: {} })
  sync.markFailed([operationId], { message: 'Cloud request timed out.' })
  const settled = state()
  sync.markAccepted(operationId, 5)
  expect(state()).toEqual(settled)
  expect(sync.require(operationId).status).toBe('synced')
  expect(conflicts()).toEqual([])
})

test("the next start forgets what is settled, but for each entity's newest operation and those of conflicts", () => {
  const accept = (title: string, entityId?: string) => {
    const id = change(title, entityId)
    sync.markAccepted(id, 1)
    return id
  }
  accept('first')
  const conflicted = change('mine')
  sync.markConflict({ operationId: conflicted, serverRevision: 4, remotePayload: {} })
  sync.discardEntityChangesForRemoteWins(...PROJECT)
  accept('second')
  // `first` and `second` go because `third` is a newer settled operation of the same entity. The
  // conflicted one stays for its conflict, `other` as the newest of entity `q`, and `waiting`
  // because it isn't settled.
  const kept = [conflicted, accept('third'), accept('other', 'q'), change('waiting')]

  sync.recoverInterrupted()
  expect(db.prepare('SELECT id FROM sync_operations ORDER BY rowid').pluck().all()).toEqual(kept)
  expect(conflicts()).toHaveLength(1)
})
