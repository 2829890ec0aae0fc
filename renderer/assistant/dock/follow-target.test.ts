/*
 * Checks which node the canvas follows during a running turn. Each case changes the second of two
 * operations, or the conversation around them, and names the node expected to win: "second" if
 * that operation counts, "first" if it is passed over, undefined if nothing may be followed.
 */
import { expect, test } from 'vitest'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { AssistantConversation, AssistantOperationReceipt } from '#schema/records/assistant-conversation'
import { conversation } from '../test-conversation'
import { resolveAssistantCanvasTarget } from './follow-target'

/**
 * Only the second node carries a shot, so a reference by shotId can lead nowhere else.
 */
const WINDOWS = [createSampleWindow({ id: 'first' }), createSampleWindow({ id: 'second', data: { shotId: 'shot' } })]
/**
 * It starts at 10, exactly when the turn does, so it also shows that the turn's start is
 * inclusive.
 */
const FIRST: AssistantOperationReceipt = {
  id: 'a',
  tool: 'update_shot',
  status: 'returned',
  dispatched: true,
  startedAt: 10,
  references: [{ id: 'first' }],
}

/**
 * In order: the name, changes to the second operation, the expected node id, changes to the
 * conversation.
 */
const cases: [string, Partial<AssistantOperationReceipt>, string | undefined, Partial<AssistantConversation>?][] = [
  ['the one recorded later wins a tie', {}, 'second'],
  ['a shot leads to its node', { references: [{ shotId: 'shot' }] }, 'second'],
  ['reading is not followed', { tool: 'get_shot' }, 'first'],
  ['nor is a failure', { status: 'failed' }, 'first'],
  ['nor a node of another project', { references: [{ projectId: 'other', windowId: 'second' }] }, 'first'],
  ['a missing node gives way to an older one', { references: [{ windowId: 'gone' }] }, 'first'],
  ['earlier turns are over', {}, undefined, { startedAt: 11 }],
  ['a read-only turn moves nothing', {}, undefined, { editable: false }],
]
test.each(cases)('%s', (_name, second, expected, state = {}) => {
  // The overrides come last, so a case that gives references replaces the default one entirely.
  const operations = [FIRST, { ...FIRST, id: 'b', references: [{ windowId: 'second' }], ...second }]
  const running = conversation({
    status: 'running',
    startedAt: 10,
    messages: [{ id: 'm', role: 'assistant', text: '', operations }],
    ...state,
  })
  expect(resolveAssistantCanvasTarget(running, WINDOWS)).toBe(expected)
})
