/*
 * Writes an unsent message through one dock, opens another from a freshly loaded module, and
 * checks that text and mentions come back from storage. Emptying the second dock must then reach a
 * third one.
 */
import { expect, test, vi } from 'vitest'
import type { AssistantMention } from '#schema/records/assistant-inputs'

/** The dock as a window finds it that has just opened. */
async function openDock() {
  // Drops the module cache, so the import below evaluates dock-state again and nothing held in
  // that module carries over between docks.
  vi.resetModules()
  const { dockOf } = await import('./dock-state')
  return dockOf({ store: {}, get: () => ({ project: { id: 'film' } }) } as Parameters<typeof dockOf>[0])
}

test('a message that was not sent comes back with its mentions after a restart, and is gone once it was sent', async () => {
  const ann: AssistantMention = { id: 'world:ann', source: 'world', label: 'Ann', kind: 'character', revision: 'a1' }
  const inputDraft = { attachments: [], mentions: [ann] }
  const dock = await openDock()
  dock.setState({ prompt: 'A red coat for @Ann', inputDraft })
  const reopened = await openDock()
  expect(reopened.getState()).toMatchObject({ prompt: 'A red coat for @Ann', inputDraft })
  reopened.setState({ prompt: '', inputDraft: { attachments: [], mentions: [] } })
  expect((await openDock()).getState()).toMatchObject({ prompt: '', inputDraft: { mentions: [] } })
})
