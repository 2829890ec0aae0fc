/*
 * Takes each method of the API through a program without the service and then one that has it.
 * Each row names the bridge method, the call that should reach it and the arguments expected
 * there.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { hasRemoteAssistant, type RemoteAssistantInput, remoteAssistantApi } from './remote-assistant-api'

const INPUT: RemoteAssistantInput = { workspaceId: 'w', generationMode: 'cloud', maxGenerationSubmissions: 20, shareOutputs: false }

test.each([
  { method: 'getRemoteAssistant', call: () => remoteAssistantApi.status(), given: [] },
  { method: 'enableRemoteAssistant', call: () => remoteAssistantApi.enable(INPUT), given: [INPUT] },
  { method: 'disableRemoteAssistant', call: () => remoteAssistantApi.disable(), given: [] },
  { method: 'reconnectRemoteAssistant', call: () => remoteAssistantApi.reconnect(), given: [] },
])('$method is asked where the program has it, and missed where not', async ({ method, call, given }) => {
  // Has to come before the bridge is defined, since the API looks it up anew at each call.
  await expect(call()).rejects.toThrow('no remote assistant')
  const answer = { status: 'online', authenticated: true, workspaces: [] }
  const ask = vi.fn(async () => answer)
  // Without `configurable` the property couldn't be deleted afterwards and would leak into the
  // next row.
  Object.defineProperty(window, 'tovan', { value: { settings: { [method]: ask } }, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(window, 'tovan'))
  // The bridge has just the row's one method, and presence is judged by `getRemoteAssistant`
  // alone.
  expect(hasRemoteAssistant()).toBe(method === 'getRemoteAssistant')
  expect(await call()).toBe(answer)
  expect(ask.mock.calls).toEqual([given])
})
