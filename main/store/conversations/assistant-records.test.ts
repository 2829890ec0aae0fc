import { expect, test } from 'vitest'
import type { AssistantAttachment } from '#schema/records/assistant-attachment'
import { addTestBlob, openTestStore } from '../test-store'

const attachment = (blobHash: string, changes: Partial<AssistantAttachment> = {}): AssistantAttachment => ({
  id: 'input',
  name: 'novel.pdf',
  kind: 'document',
  mimeType: 'application/pdf',
  blobHash,
  sizeBytes: 5,
  warnings: [],
  ...changes,
})

test('a journal stops working when the account changes or the conversation is gone', () => {
  const store = openTestStore({ userId: 'mei' })
  const { id: projectId } = store.projects.createProject('Dawn')
  const state = { conversationId: 'c', projectId, engine: 'builtin', createdAt: 1, updatedAt: 2, status: 'running', messages: [] }
  store.assistant.saveAssistantConversation('mei', state, true)
  expect(store.assistant.getAssistantConversation(projectId)).toEqual(state)
  const journal = store.assistant.assistantJournal(projectId, 'c')
  journal.append('note', {}, 'event')
  expect(journal.has('event')).toBe(true)
  expect(() => store.assistant.assistantJournal(projectId, 'other')).toThrow('AGENT_ACCESS_CHANGED')
  expect(store.assistant.assistantConversationProject('c')).toBe(projectId)

  store.setAccessContext('lan')
  expect(() => journal.has('event')).toThrow(`Project ${projectId} was not found.`)
  expect(() => store.assistant.assistantConversationProject('c')).toThrow('AGENT_EVIDENCE_UNAVAILABLE')
  store.setAccessContext('mei')
  store.db.exec('DELETE FROM local_assistant_conversations')
  expect(() => journal.has('event')).toThrow('AGENT_ACCESS_CHANGED')
})

test('keeps the files that the assistant was given, and only those that the account may read', () => {
  const store = openTestStore({ userId: 'mei' })
  const { id: projectId } = store.projects.createProject('Dawn')
  const blobHash = addTestBlob(store, 'novel')
  const textBlobHash = `sha256:${'0'.repeat(64)}`
  expect(() => store.assistant.saveAssistantInput(projectId, attachment(blobHash, { textBlobHash }))).toThrow(
    `Asset ${textBlobHash} was not found.`,
  )
  expect(store.assistant.getAssistantInput(projectId, 'input')).toBeNull()
  store.assistant.saveAssistantInput(projectId, attachment(blobHash))
  expect(store.assistant.getAssistantInput(projectId, 'input')).toEqual(attachment(blobHash))
})
