import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Sender } from '../platform/bridge'
import { Requests } from '../platform/bridge/requests'
import { registerAgentRuntimeIpc } from './agent-runtime-requests'
import { openTestRuntime } from './test-runtime'

async function openRequests() {
  const studio = await openTestRuntime()
  const path = join(studio.store.userDataFolder, 'notes.txt')
  writeFileSync(path, 'The lamp is lit at dusk.')
  const requests = new Requests()
  registerAgentRuntimeIpc({ handle: (...given) => requests.add(...given) }, studio.runtime, { showOpenDialog: async () => [path] })
  const ask = (name: string, ...args: unknown[]) => requests.answer(`agentRuntime.${name}`, args, { window: {} } as Sender, true)
  return { ...studio, path, ask }
}

test('the page gets a file that the user chooses, and none that it only names', async () => {
  const { ask, nextTurn, path, projectId } = await openRequests()
  await expect(ask('importFiles', projectId, [{ name: 'notes.txt', path }])).rejects.toThrow('AGENT_INPUT_UNAVAILABLE')
  const [{ attachment }] = (await ask('importFiles', projectId)) as [{ attachment: { id: string } }]
  await ask('send', { projectId, engine: 'builtin', editable: false, prompt: 'Read it', attachments: [{ id: attachment.id }] })
  const turn = await nextTurn()
  expect(await turn.call('read_assistant_input', { id: attachment.id, offset: 4 })).toMatchObject({ text: 'lamp is lit at dusk.' })
})

test('a request that breaks its form starts nothing', async () => {
  const { ask, runtime, projectId } = await openRequests()
  const faults = [{ prompt: ' ' }, { engine: 'sh' }, { budget: { mediaGenerations: 1000 } }, { unlimited: true }]
  for (const fault of faults) {
    await expect(ask('send', { projectId, engine: 'builtin', editable: true, prompt: 'Go', ...fault })).rejects.toThrow(
      Object.keys(fault)[0],
    )
  }
  expect(runtime.state(projectId)).toBeNull()
})
