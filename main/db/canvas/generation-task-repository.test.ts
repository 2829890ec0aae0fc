/*
 * Drives generation tasks through their life: created, marked running, given a provider's task id,
 * then settled, failed or canceled. A restart is imitated by calling `recoverInterruptedTasks` on
 * the same database, after which a task either waits in the queue for its result to be collected
 * or has failed with a code in brackets. Two tables produce most of the cases, one for the ways to
 * settle a task and one for its state at a restart. Their functions read the shared `tasks` and
 * `db` when called, because `beforeEach` replaces both for each test.
 */
import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import type { GenerationOwnership, GenerationTaskKind } from '#schema/records/generation-task'
import { GenerationTaskRepository } from './generation-task-repository'
import { openTestProject, TEST_WORKSPACE_ID } from '../test-project'

let db: Database
let tasks: GenerationTaskRepository
let accessible: string[]

beforeEach(() => {
  db = openTestProject()
  accessible = [TEST_WORKSPACE_ID]
  tasks = new GenerationTaskRepository(db, () => accessible)
})

/**
 * Settling compares this with the ownership that the task was created with, so `create` and the
 * settling calls have to pass the same values.
 */
const ANONYMOUS: GenerationOwnership = { workspaceId: TEST_WORKSPACE_ID, actorType: 'anonymous', actorId: null, billingOwnerId: null }

/**
 * Without options this is a video with an empty input, thus one that names no `generationMode`. An
 * explicit undefined gets the same defaults, which the restart table relies on.
 */
function create(id: string, { kind = 'video', input = {} }: { kind?: GenerationTaskKind; input?: object } = {}) {
  return tasks.create(id, kind, { ...input }, ANONYMOUS)
}

test('a finished task holds its result', () => {
  create('t', { kind: 'image', input: { prompt: 'Rain' } })
  tasks.markRunning('t')
  tasks.setProviderTaskId('t', 'provider_1')
  tasks.settleForExecution('t', ANONYMOUS, { result: { blobHash: 'sha256:1' } })
  expect(tasks.get('t')).toMatchObject({
    kind: 'image',
    status: 'completed',
    input: { prompt: 'Rain' },
    result: { blobHash: 'sha256:1' },
    providerTaskId: 'provider_1',
    startedAt: expect.any(String),
    completedAt: expect.any(String),
  })
  // A cancel request that comes after the end changes nothing.
  expect(tasks.requestCancel('t').status).toBe('completed')
})

test('a queued task is canceled at once and never starts', () => {
  create('t')
  expect(tasks.requestCancel('t')).toMatchObject({ status: 'canceled', completedAt: expect.any(String) })
  expect(tasks.markRunning('t').status).toBe('canceled')
})

/**
 * `fail` answers the task and `settleForExecution` just the status, so the first entry picks out
 * the status to make the results comparable.
 */
const settlements = [
  { name: 'fail', settle: () => tasks.fail('t', 'Broken').status },
  { name: 'settleForExecution with a result', settle: () => tasks.settleForExecution('t', ANONYMOUS, { result: {} }) },
  { name: 'settleForExecution with an error', settle: () => tasks.settleForExecution('t', ANONYMOUS, { error: 'Broken' }) },
]
for (const { name, settle } of settlements) {
  test(`${name} honours a cancel request that came while the task was running`, () => {
    create('t')
    tasks.markRunning('t')
    // A running task only notes the request. It stays without an end time until the work itself
    // reports back.
    expect(tasks.requestCancel('t')).toMatchObject({ status: 'running', cancelRequested: true, completedAt: null })
    expect(settle()).toBe('canceled')
    // Neither the result nor the error of the canceled work is kept, whichever way it was settled.
    expect(tasks.get('t')).toMatchObject({ status: 'canceled', result: null, error: null, completedAt: expect.any(String) })
  })
}

test('work is settled by the ownership of its task after the account has changed, and by no other', () => {
  create('t')
  accessible = []
  expect(tasks.get('t')).toBeNull()
  // `fail` looks the task up among the accessible workspaces, whereas `settleForExecution` goes by
  // the ownership it is given. Work that was begun under one account can therefore still end after
  // a switch.
  expect(() => tasks.fail('t', 'Broken')).toThrow('Generation task t was not found.')
  expect(() => tasks.settleForExecution('t', { ...ANONYMOUS, actorId: 'user_1' }, { result: {} })).toThrow(
    'Generation execution receipt does not match its task.',
  )
  expect(tasks.settleForExecution('t', ANONYMOUS, { result: {} })).toBe('completed')
})

test('a task for a workspace that the account may not see leaves nothing behind', () => {
  accessible = []
  expect(() => create('t')).toThrow('Generation task t was not found.')
  // Reads the table itself, since the repository would hide a row of an inaccessible workspace and
  // the test would pass with one left behind.
  expect(db.prepare('SELECT * FROM local_generation_tasks').all()).toEqual([])
})

test('lists the newest tasks first, within the limits', () => {
  for (let index = 0; index < 60; index += 1) create(`t${index}`, { kind: index % 2 ? 'image' : 'video' })
  expect(tasks.list()).toHaveLength(50)
  // The limit has a lower bound too: 0 still gives one task.
  expect(tasks.list({ limit: 0 }).map((task) => task.id)).toEqual(['t59'])
  // Even numbers are videos, so the newest two of them are t58 and t56.
  expect(tasks.list({ kind: 'video', status: 'queued', limit: 2 }).map((task) => task.id)).toEqual(['t58', 't56'])
})

const CLOUD = { generationMode: 'cloud' }
const OWN_KEY = { generationMode: 'local_byok' }
/**
 * The restart loop compares with this very object to tell which tasks must be listed as
 * interrupted. A row that expects collection has to use the constant itself, not an equal copy.
 */
const COLLECTED = { status: 'queued', error: expect.stringMatching(/^\[CLOUD_TASK_RECOVERY_REQUIRED\] /), completedAt: null }
const INTERRUPTED = {
  status: 'failed',
  error: expect.stringMatching(/^\[DESKTOP_GENERATION_INTERRUPTED\] /),
  completedAt: expect.any(String),
}
const restarts: { name: string; kind?: GenerationTaskKind; input?: object; before?: () => void; after: object }[] = [
  { name: 'a cloud video waits for its result', input: CLOUD, after: COLLECTED },
  {
    name: 'a cloud video that an earlier version gave up waits for its result',
    input: CLOUD,
    // This exact text marks a failure that a restart takes back for cloud tasks. Other messages,
    // such as the one in the next row, are final.
    before: () => tasks.fail('t', 'Desktop process stopped before generation completed.'),
    after: COLLECTED,
  },
  {
    name: 'a cloud video that failed for another reason stays failed',
    input: CLOUD,
    before: () => tasks.fail('t', 'Out of credits'),
    after: { status: 'failed', error: 'Out of credits' },
  },
  { name: "the interface's own cloud video has failed", input: { ...CLOUD, surface: 'desktop_ui' }, after: INTERRUPTED },
  { name: 'a video of nobody knows which service has failed', after: INTERRUPTED },
  {
    name: 'a video without a cloud task has failed',
    input: CLOUD,
    // Overwrites the gentask_1 that the loop has set. Without the underscore and what follows it,
    // the id does not count as a cloud task, so there is nothing to collect.
    before: () => tasks.setProviderTaskId('t', 'gentask'),
    after: INTERRUPTED,
  },
  { name: 'a cloud picture waits for its result', kind: 'image', input: CLOUD, after: COLLECTED },
  { name: "a video of the user's own provider waits for its result", input: OWN_KEY, after: COLLECTED },
  {
    name: "a picture of the user's own provider waits for its result",
    kind: 'image',
    input: OWN_KEY,
    // For a picture made with the user's own key the provider's id decides: this one can be
    // collected, while the loop's gentask_1 in the next row cannot.
    before: () => tasks.setProviderTaskId('t', 'media-image-1'),
    after: COLLECTED,
  },
  { name: 'a picture whose provider keeps none has failed', kind: 'image', input: OWN_KEY, after: INTERRUPTED },
  {
    name: "a video of the user's own provider that an earlier version gave up stays failed",
    input: OWN_KEY,
    before: () => tasks.fail('t', 'Desktop process stopped before generation completed.'),
    after: { status: 'failed' },
  },
  {
    name: "a prompt that the user's own provider was writing may have been paid for",
    kind: 'prompt',
    after: { status: 'failed', error: expect.stringMatching(/^\[PROVIDER_SUBMISSION_UNKNOWN\] /) },
  },
  {
    name: 'a prompt that was still waiting for its turn has failed',
    kind: 'prompt',
    // The loop has already marked the task running, so its status is set back directly. A prompt
    // still in the queue gets a plain interruption, while a running one may have reached the
    // provider.
    before: () => db.prepare(`UPDATE local_generation_tasks SET status = 'queued' WHERE id = 't'`).run(),
    after: { error: '[PROMPT_GENERATION_INTERRUPTED] Prompt generation was interrupted. Generate again to start a new request.' },
  },
  { name: 'a cloud video that was to be canceled ends', input: CLOUD, before: () => tasks.requestCancel('t'), after: INTERRUPTED },
  {
    name: 'a cloud video that was to be canceled while its result was being collected ends',
    input: CLOUD,
    // The first recovery queues the task, it runs again to collect, and the cancel request arrives
    // then. The loop's own recovery must end it instead of queueing it once more.
    before: () => {
      tasks.recoverInterruptedTasks()
      tasks.markRunning('t')
      tasks.requestCancel('t')
    },
    after: INTERRUPTED,
  },
  {
    name: 'a task with an unreadable input has failed',
    before: () => db.prepare(`UPDATE local_generation_tasks SET input_json = '{' WHERE id = 't'`).run(),
    after: INTERRUPTED,
  },
]
for (const { name, kind, input, before, after } of restarts) {
  test(`after a restart ${name}`, () => {
    create('t', { kind, input })
    tasks.markRunning('t')
    tasks.setProviderTaskId('t', 'gentask_1')
    // Runs after the task is running and has its provider id, so that a row can replace either.
    before?.()
    tasks.recoverInterruptedTasks()
    const recovered = tasks.get('t')
    expect(recovered).toMatchObject(after)
    expect(tasks.listInterruptedTasks()).toEqual(after === COLLECTED ? [recovered] : [])
    // A second restart must change nothing, neither the error nor the times of a task that has
    // already been dealt with.
    tasks.recoverInterruptedTasks()
    expect(tasks.get('t')).toEqual(recovered)
  })
}

test('an order that was only being prepared when the program ended is known not to have been sent', () => {
  create('prepared', { input: { runId: 'one' } })
  create('sent', { input: { runId: 'two' } })
  // With false the task runs but its order does not count as sent. The later call without it, for
  // one task only, records the sending.
  for (const id of ['prepared', 'sent']) tasks.markRunning(id, false)
  tasks.markRunning('sent')
  tasks.recoverInterruptedTasks()
  expect([tasks.getUnsentByRunId('one')?.error, tasks.getUnsentByRunId('two')]).toEqual([
    expect.stringMatching(/^\[PROVIDER_SUBMISSION_NOT_SENT\] /),
    null,
  ])
  // A run that was never sent and one that does not exist look the same here, so this lookup alone
  // cannot tell them apart.
  expect(['one', 'two', 'never ordered'].map((runId) => tasks.getSentByRunId(runId)?.id)).toEqual([undefined, 'sent', undefined])
})

test('a restart lets go of the scripts that prompts were stored with', () => {
  const input = { prompt: 'Rain', sourceScript: { shots: ['An old pier. '.repeat(1000)] }, sourceText: null }
  create('t', { kind: 'prompt', input })
  tasks.settleForExecution('t', ANONYMOUS, { result: { prompt: 'Heavy rain' } })
  tasks.recoverInterruptedTasks()
  // Only the bulky script is dropped, even from a completed task; the prompt and the result
  // remain.
  expect(tasks.get('t')).toMatchObject({ input: { prompt: 'Rain', sourceScript: null }, result: { prompt: 'Heavy rain' } })
})

test('finished generations are left unread when interrupted ones are looked for', () => {
  create('t', { input: CLOUD })
  tasks.setProviderTaskId('t', 'gentask_1')
  tasks.settleForExecution('t', ANONYMOUS, { result: {} })
  let readInputs = 0
  db.function('json_valid', () => ++readInputs)
  tasks.recoverInterruptedTasks()
  tasks.listInterruptedTasks()
  expect(readInputs).toBe(0)
})

test('a collection that may be tried again is queued again; any other failure stays', () => {
  create('t', { input: CLOUD })
  tasks.setProviderTaskId('t', 'gentask_1')
  tasks.recoverInterruptedTasks()
  tasks.markRunning('t')
  // The code at the start of the error keeps the task collectable after a failed attempt, so it is
  // still listed and can be queued again. The plain message further down lacks it, and
  // `queueRecovery` then leaves the task failed.
  tasks.settleForExecution('t', ANONYMOUS, { error: '[CLOUD_TASK_RECOVERY_REQUIRED] The download broke off.' })
  expect(tasks.listInterruptedTasks()).toHaveLength(1)
  expect(tasks.queueRecovery('t')).toMatchObject(COLLECTED)
  tasks.fail('t', 'Out of credits')
  expect(tasks.queueRecovery('t').status).toBe('failed')
})
