import { expect, test, vi } from 'vitest'
import type { Fault } from '../../stand-ins/faults'
import { normalizeGenerationError } from '#schema/generation/generation-error'
import { testTextModel } from '../text-models/test-text-model'
import { tellingOfLostAnswer } from './lost-answer'
import { openTestCapabilities } from './test-capabilities'

test.each<{ name: string; fault: Fault; isUnclear: boolean }>([
  { name: 'whose answer is lost after it was charged', fault: { kind: 'cut', when: 'after' }, isUnclear: true },
  { name: 'whose answer breaks off', fault: { kind: 'cut', when: 'midway' }, isUnclear: true },
  { name: 'that a gateway has passed on in vain', fault: { kind: 'fail', status: 504 }, isUnclear: true },
  { name: 'whose answer is empty', fault: { kind: 'disown', status: 200 }, isUnclear: true },
  { name: 'that is answered as one too many without a word', fault: { kind: 'disown', status: 429 }, isUnclear: true },
  { name: 'that is answered with a fault', fault: { kind: 'disown', status: 500 }, isUnclear: true },
  { name: 'that is refused', fault: { kind: 'fail', status: 503, message: 'The model is overloaded.' }, isUnclear: false },
])('a prompt $name may have been paid for: $isUnclear', async ({ fault, isUnclear }) => {
  const { client, standIn } = await testTextModel()
  standIn.faults.at('optimize', fault)
  const failure: unknown = await tellingOfLostAnswer(() => client.optimizeVideoPrompt({ prompt: '渡船离岸' })).catch((error) => error)
  expect(normalizeGenerationError(failure).code === 'PROVIDER_SUBMISSION_UNKNOWN').toBe(isUnclear)
})

test('a prompt for a model that nobody could reach was not paid for', async () => {
  const { client, standIn } = await testTextModel()
  await standIn.close()
  const failure: unknown = await tellingOfLostAnswer(() => client.optimizeVideoPrompt({ prompt: '渡船离岸' })).catch((error) => error)
  expect(normalizeGenerationError(failure).code).toBe('PROVIDER_UNAVAILABLE')
})

test('a prompt that never left the computer, whatever the system calls that, was not paid for', async () => {
  const refused = (code: string) => Object.assign(new Error(`connect ${code} 192.0.2.1:443`), { code, syscall: 'connect' })
  const told = async (cause: Error) => {
    const failure = new TypeError('fetch failed', { cause })
    return normalizeGenerationError(await tellingOfLostAnswer(() => Promise.reject(failure)).catch((error) => error)).code
  }
  expect(await told(refused('EACCES'))).toBe('PROVIDER_UNAVAILABLE')
  expect(await told(new AggregateError([refused('ETIMEDOUT'), refused('ENETUNREACH')]))).toBe('PROVIDER_UNAVAILABLE')
  expect(await told(Object.assign(new Error('read ETIMEDOUT'), { code: 'ETIMEDOUT', syscall: 'read' }))).toBe('PROVIDER_SUBMISSION_UNKNOWN')
})

test.each([
  ['generateScript', { prompt: '渡船离岸', generationMode: 'local_byok' }],
  ['extractNovelAssets', { text: '渡船离岸' }],
] as const)('%s tells that its lost answer may have been paid for, too', async (request, input) => {
  const { ask, calls } = openTestCapabilities()
  const answer = ask(request, input)
  await vi.waitUntil(() => calls.length > 0)
  calls[0]!.fail(new TypeError('fetch failed', { cause: Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' }) }))
  expect(await answer).toContain('[PROVIDER_SUBMISSION_UNKNOWN]')
})
