/*
 * Checks the conversation history against a test project's database: what a save keeps or strips,
 * which events it journals, and who may read or overwrite a conversation. The hook opens a
 * database and a repository before each test, and the states come from one fixture that tests
 * vary. Events and raw rows are read with plain SQL where the repository has no method for them.
 */
import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { AssistantHistoryRepository, type AssistantConversationState } from './assistant-history-repository'
import { openTestProject } from '../test-project'

let db: Database
let history: AssistantHistoryRepository

beforeEach(() => {
  db = openTestProject()
  history = new AssistantHistoryRepository(db)
})

/**
 * Each change replaces a whole top-level field, so a test that passes messages has to give all of
 * them. Saved as it stands, the fixture yields two events, one for the request of m1 and one for
 * the pending operation of m2. It yields no turn event, because its status is still running.
 */
function conversation(changes: Partial<AssistantConversationState> & Record<string, unknown> = {}): AssistantConversationState {
  return {
    conversationId: 'c',
    projectId: 'project_1',
    engine: 'builtin',
    createdAt: 1000,
    updatedAt: 2000,
    status: 'running',
    messages: [
      { id: 'm1', role: 'user', text: '  Make\n the rain  heavier ' },
      { id: 'm2', role: 'assistant', text: '', operations: [{ id: 'o', status: 'pending', dispatched: false }] },
    ],
    ...changes,
  }
}

const events = () => db.prepare('SELECT type FROM local_assistant_events ORDER BY sequence').pluck().all()

test('keeps the state without what only holds while it is live', () => {
  history.save(null, conversation({ permission: { id: 'x' }, activity: 'Drawing', phase: 'tool', persistenceError: true }), true)
  expect(history.get('project_1', null)).toEqual(conversation())
  // A null selection only clears the choice. The conversation itself stays and is still found by
  // its id.
  history.select('project_1', null, null)
  expect(history.get('project_1', null)).toBeNull()
  expect(history.get('project_1', null, 'c')).toEqual(conversation())
})

test('a conversation that has moved to another engine is listed under that one', () => {
  history.save(null, conversation())
  // The same id makes this an update of the first row, so the list holds one item and not two.
  history.save(null, conversation({ engine: 'codex' }))
  expect(history.list('project_1', null).items).toMatchObject([{ engine: 'codex' }])
})

test('neither the stored state nor its title holds credentials or signed addresses', () => {
  const signed = 'https://media.test/clip(1).mp4?X-Amz-Signature=f00'
  const omitted = '[expiring media URL omitted; read the asset again]'
  // These look like something to remove but have to survive: a query without a signature, a count
  // with "token" in its name and an asset's own address.
  const kept = { address: 'https://media.test/a.png?size=2', totalTokens: 12, asset: 'tovan://blob/sha256:1' }
  history.save(
    null,
    conversation({
      messages: [
        { id: 'm1', role: 'user', text: `Use ${signed} please`, input: { apiKey: 'sk-1', Authorization: 'Bearer 1', ...kept } },
        { id: 'm2', role: 'assistant', text: `{"access_token": "at-1", "url": "${signed}"}` },
        { id: 'm3', role: 'user', text: '{ "kept": "as typed" }' },
      ],
    }),
  )
  // The text of m2 is itself JSON and comes back compact, without its token. That of m3 has
  // nothing to remove, so its spaces stay as typed.
  expect(history.get('project_1', null, 'c')?.messages).toEqual([
    { id: 'm1', role: 'user', text: `Use ${omitted} please`, input: kept },
    { id: 'm2', role: 'assistant', text: `{"url":"${omitted}"}` },
    { id: 'm3', role: 'user', text: '{ "kept": "as typed" }' },
  ])
  expect(history.list('project_1', null).items[0]?.title).toBe(`Use ${omitted} please`)
})

test('records each accepted request, tool status and finished turn once', () => {
  history.save(null, conversation())
  history.save(null, conversation())
  expect(events()).toEqual(['request.accepted', 'tool.pending'])

  const [request] = conversation().messages as [AssistantConversationState['messages'][number]]
  // The operation keeps its id but changes status, so its journal key goes from
  // tool:o:pending:false to tool:o:returned:true and counts as new.
  const answer = { id: 'm2', role: 'assistant', text: 'Done', operations: [{ id: 'o', status: 'returned', dispatched: true }] }
  history.save(null, conversation({ status: 'ready', messages: [request, answer] }))
  history.save(null, conversation({ status: 'ready', messages: [request, answer] }))
  expect(events()).toEqual(['request.accepted', 'tool.pending', 'tool.returned', 'turn.ready'])
})

test('a conversation belongs to the project and account that started it', () => {
  history.save('user_1', conversation())
  const before = db.prepare('SELECT * FROM local_assistant_conversations').all()
  for (const owner of [null, 'user_2']) {
    expect(history.get('project_1', owner, 'c')).toBeNull()
    expect(() => history.select('project_1', owner, 'c')).toThrow('AGENT_HISTORY_NOT_FOUND')
    // The later time would show up in the rows compared below if a refused save had written
    // anything.
    expect(() => history.save(owner, conversation({ updatedAt: 3000 }))).toThrow('AGENT_ACCESS_CHANGED')
  }
  expect(db.prepare('SELECT * FROM local_assistant_conversations').all()).toEqual(before)
  expect(() => history.save('user_1', conversation({ updatedAt: 0 }))).toThrow('AGENT_HISTORY_INVALID')
})

test('a journal that cannot be written takes the conversation back', () => {
  // The trigger fails the first event, which comes after the conversation's row has been written
  // in the same transaction. An empty list therefore proves the rollback.
  db.exec("CREATE TRIGGER full BEFORE INSERT ON local_assistant_events BEGIN SELECT raise(ABORT, 'disk full'); END")
  expect(() => history.save(null, conversation(), true)).toThrow('disk full')
  expect(history.list('project_1', null)).toEqual({ items: [] })
})

test('lists fifty conversations a page, the newest first', () => {
  for (let index = 0; index < 100; index += 1) {
    const conversationId = `c${String(index).padStart(3, '0')}`
    // Two conversations share the newest time, so ties have to fall back on the id in descending
    // order: c001, c000, then c099 of the older ones. The padding makes the order of the texts
    // equal that of the numbers.
    history.save(null, conversation({ conversationId, updatedAt: index < 2 ? 5000 : 2000 }))
  }
  const first = history.list('project_1', null)
  expect(first.items.slice(0, 3)).toEqual(
    ['c001', 'c000', 'c099'].map((id) => ({ id, title: 'Make the rain heavier', engine: 'builtin', updatedAt: expect.any(Number) })),
  )
  expect(first.nextOffset).toBe(50)
  const second = history.list('project_1', null, first.nextOffset)
  expect(second.items).toHaveLength(50)
  // A hundred conversations fill exactly two pages, so a full last page must not promise a third.
  expect(second).not.toHaveProperty('nextOffset')
})
