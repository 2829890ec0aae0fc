import { expect, test } from 'vitest'
import type { Fault } from '../../stand-ins/faults'
import { normalizeGenerationError } from '#schema/generation/generation-error'
import { testTextModel } from '../text-models/test-text-model'
import { tellingOfLostAnswer } from './lost-answer'

test.each<{ name: string; fault: Fault; isUnclear: boolean }>([
  { name: 'whose answer is lost after it was charged', fault: { kind: 'cut', when: 'after' }, isUnclear: true },
  { name: 'whose answer breaks off', fault: { kind: 'cut', when: 'midway' }, isUnclear: true },
  { name: 'that a gateway has passed on in vain', fault: { kind: 'fail', status: 504 }, isUnclear: true },
  { name: 'that is refused', fault: { kind: 'fail', status: 503, message: 'Connection pool is full.' }, isUnclear: false },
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
