import { expect, test } from 'vitest'
import { toRecord } from '#schema/record-reading'
import { testTextModel } from '../test-text-model'
import { lowerTokenBudget } from './model-terms'

const sheet = { columns: [{ index: 0, header: 'Shot', samples: ['1'] }] } as never
const story = { prompt: '林夏在码头等船。', locale: 'zh' } as const

test.each([
  ['max_tokens is too large: 65536. This model supports at most 16384 completion tokens.', 16_384],
  ['The value of max_tokens must be in the range [1, 8,192].', 8192],
  ['maxOutputTokens: the supported range is from 1 (inclusive) to 8193 (exclusive) for model-2024-08-06.', 8192],
  ['Invalid max_tokens.', 32_768],
  ['The image is too large.', undefined],
])('after "%s" %s tokens are asked for', (refusal, expected) => {
  expect(lowerTokenBudget(65_536, refusal)).toBe(expected)
})

test('a model that writes less is asked for less until it agrees, and from then on', async () => {
  const { client, standIn, paidSteps } = await testTextModel('openrouter')
  for (const message of ['max_tokens is not supported: too large', 'max_tokens must be at most 12000'])
    standIn.faults.at('script', { kind: 'fail', status: 400, message })
  await client.generateScript(story)
  await client.generateScript(story)
  expect(standIn.requests.map(({ json }) => json.max_tokens)).toEqual([65_536, 32_768, 12_000, 12_000])
  expect(paidSteps()).toEqual(['script', 'script'])
})

test.each([
  { name: 'the configured length', configured: 9000, covered: 9500, asked: 9000 },
  { name: 'the length that it covers', configured: 65_536, covered: 41_000, asked: 41_000 },
])('a balance that is too small for the longest script buys one of $name', async ({ configured, covered, asked }) => {
  const { client, standIn } = await testTextModel('openrouter', { maxOutputTokens: configured })
  const message = `This request requires more credits, or fewer max_tokens. You requested up to 65536 tokens, but can only afford ${covered}.`
  standIn.faults.at('script', { kind: 'fail', status: 402, message })
  await client.generateScript(story)
  await client.generateScript(story)
  expect(standIn.requests.map(({ json }) => json.max_tokens)).toEqual([65_536, asked, 65_536])
})

test.each([
  [400, 'Request contains an invalid argument.'],
  [404, 'Not here'],
])('a schema that a model refuses with %s is told in words, and from then on', async (status, message) => {
  const { client, standIn } = await testTextModel('gemini')
  standIn.faults.at('columns', { kind: 'fail', status, message })
  await client.analyzeScriptSpreadsheetColumns(sheet)
  await client.analyzeScriptSpreadsheetColumns(sheet)
  const asked = standIn.requests.map(({ json }) => [
    'responseSchema' in toRecord(json.generationConfig),
    JSON.stringify(json.systemInstruction).includes('JSON Schema'),
  ])
  expect(asked).toEqual([
    [true, false],
    [false, true],
    [false, true],
  ])
})

test('one request too many is sent again after the time that the service names', async () => {
  const { client, standIn, steps } = await testTextModel('gemini')
  const body = { error: { code: 429, message: 'You exceeded your current quota.', details: [{ retryDelay: '0.01s' }] } }
  standIn.faults.at('script', { kind: 'fail', status: 429, body })
  standIn.faults.at('script', { kind: 'fail', status: 429, headers: { 'retry-after-ms': '1' } })
  await client.generateScript(story)
  expect(steps()).toEqual(['script', 'script', 'script'])
})
