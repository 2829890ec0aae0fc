/*
 * Checks that readAssistantState still answers with the conversation when stored snapshots fail,
 * and that it stops offering them after three failures. Real localStorage entries and a stub
 * runtime are used.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { conversation } from '../test-conversation'
import { hasAssistantUpgradeJournal, readAssistantState, snapshotKeyPrefix } from './conversation-snapshots'

test('snapshots that are damaged or refused stay, and keep neither the others nor the conversation from being read', async () => {
  const prefix = snapshotKeyPrefix('anonymous', 'project')
  // "damaged" fails in JSON.parse, before the runtime is asked; "refused" parses, but the stub's
  // recover throws on its project id.
  const stored = { damaged: '{', refused: '{"projectId":"other"}', sound: '{"projectId":"project"}' }
  for (const [name, text] of Object.entries(stored)) localStorage.setItem(prefix + name, text)
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => {
    warn.mockRestore()
    for (const name of Object.keys(stored)) localStorage.removeItem(prefix + name)
  })
  const runtime = {
    state: async () => conversation(),
    async recover({ projectId }: { projectId: string }) {
      if (projectId !== 'project') throw new Error('AGENT_ACCESS_CHANGED')
    },
  }
  // Three reads use up MAX_OFFERS for both failing keys; "sound" is removed by the first.
  for (let read = 0; read < 3; read += 1) expect(await readAssistantState(runtime, 'project', 'anonymous')).toEqual(conversation())
  expect(Object.keys(stored).filter((name) => localStorage.getItem(prefix + name))).toEqual(['damaged', 'refused'])
  // False although two keys are still stored, because a key with three failures is no longer
  // listed.
  expect(hasAssistantUpgradeJournal('anonymous', 'project')).toBe(false)
})
