import { expect, test } from 'vitest'
import { byokRequests } from './byok-requests'
import { testKeyStore } from './test-key-store'

const read = (name: 'setProvider' | 'listMediaModels' | 'listTextModels' | 'setRoute', ...args: unknown[]) =>
  byokRequests(testKeyStore())[name]!.input(...args)

test.each<[Parameters<typeof read>[0], unknown[], string]>([
  ['setProvider', [{ provider: 'constructor', apiKey: 'k' }], 'Unsupported BYOK provider.'],
  ['setProvider', [{ provider: 'gemini' }], 'BYOK API key must be a string.'],
  ['setProvider', [{ provider: 'gemini', apiKey: '', maxOutputTokens: ' ' }], 'BYOK numeric option must be a finite number.'],
  ['setProvider', [{ provider: 'kie', apiKey: 'k', mediaProtocol: 'ftp' }], 'Unsupported media protocol.'],
  ['listMediaModels', [{ capability: 'text' }], 'Invalid media capability.'],
  ['listMediaModels', [{ capability: 'image', provider: 'openai' }], 'Invalid media provider.'],
  ['listTextModels', [{ provider: 'kie' }], 'Provider does not support text models.'],
  ['setRoute', ['sound', 'kie'], 'Unsupported BYOK capability.'],
])('%s refuses %j', (name, args, message) => expect(() => read(name, ...args)).toThrow(message))

test.each([
  [' 4096 ', 4096],
  ['', undefined],
  [null, undefined],
])('an output limit of %j is read as %s', (maxOutputTokens, expected) => {
  expect(read('setProvider', { provider: 'gemini', apiKey: '', maxOutputTokens })).toMatchObject([{ maxOutputTokens: expected }])
})
