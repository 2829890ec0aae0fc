/*
 * Checks the journal on its own: how values are fingerprinted, how evidence is cleaned and stored,
 * and how reservations count against a run's limits. The journal tests each open one for a
 * conversation saved beforehand.
 */
import { expect, test } from 'vitest'
import { AssistantHistoryRepository } from './assistant-history-repository'
import { AssistantJournal } from './assistant-journal'
import { fingerprint, sha256Hex } from '../content-fingerprint'
import { openTestProject } from '../test-project'

function openJournal(): AssistantJournal {
  const db = openTestProject()
  const state = { conversationId: 'c', projectId: 'project_1', engine: 'e', createdAt: 1, updatedAt: 1, status: 'running', messages: [] }
  // Without messages this save writes no events, so the journal starts empty.
  new AssistantHistoryRepository(db).save(null, state)
  return new AssistantJournal(db, 'c')
}

test('fingerprints rest on one order of keys', () => {
  // Integer-like keys come first in rising order, an undefined member is dropped, and an undefined
  // array item becomes null.
  expect(fingerprint({ a: [undefined], 10: 1, 2: 2, B: undefined })).toBe(sha256Hex('{"2":2,"10":1,"a":[null]}'))
})

test('evidence is stored once, without secrets, reasoning or signed addresses', () => {
  const journal = openJournal()
  const id = journal.put({ parts: [{ type: 'reasoning' }, '{ "apiKey": "k", "url": "https://x.test/a?token=1" }'], password: 'p', n: 1 })
  const cleaned = { n: 1, parts: ['{"url":"[expiring media URL omitted; read the asset again]"}'] }
  expect(journal.read(id)).toEqual(cleaned)
  // The id follows the cleaned value, so storing that value directly finds the same evidence.
  expect(journal.put(cleaned)).toBe(id)
})

test('a budget may be reached but not passed, and what is settled lower is free again', () => {
  const journal = openJournal()
  const limits = { textCalls: 5, totalTokens: 100, mediaGenerations: 2, cloudCredits: 10 }
  journal.reserve('r', 'batch', limits, 'media', 0, 10, 2)
  // Repeating a key reserves nothing more; counted twice, this would need 20 of 10 credits.
  journal.reserve('r', 'batch', limits, 'media', 0, 10, 2)
  expect(() => journal.reserve('r', 'more', limits, 'media', 0, 0)).toThrow('AGENT_BUDGET_EXHAUSTED')
  expect(() => journal.reserve('r', 'text', limits, 'text', 1, 1)).toThrow('AGENT_BUDGET_EXHAUSTED')
  expect(() => journal.reserve('r', 'text', limits, 'text', Number.NaN, 0)).toThrow('AGENT_BUDGET_INVALID')
  journal.settle('r', 'batch', 0, 4)
  journal.settle('r', 'batch', 0, 0)
  // Settling at 4 of 10 credits frees exactly the 6 reserved here. The second settlement, with 0,
  // has changed nothing.
  journal.reserve('r', 'text', limits, 'text', 100, 6)
  expect(journal.usage('r')).toEqual({
    textCalls: 1,
    tokens: 0,
    mediaGenerations: 2,
    cloudCredits: 4,
    reservedTokens: 100,
    reservedCredits: 6,
  })
})
