import { expect, test, vi } from 'vitest'
import { normalizeGenerationError } from '#schema/generation/generation-error'
import { readSampleStory } from '../../../stand-ins/sample-stories'
import { GeminiNovelAssetProvider } from '../gemini-novel-asset-provider'
import { testTextModel } from '../test-text-model'
import { joinEventStream } from './event-stream'

const story = { prompt: '林夏在码头等船。陈伯提着马灯走来。', locale: 'zh' } as const
const failureOf = (run: Promise<unknown>) => run.then(() => new Error('It succeeded.')).catch((failure: Error) => failure)

const failures = [
  { name: 'a key that Gemini refuses', provider: 'gemini', apiKey: 'wrong-secret', code: 'PROVIDER_AUTH_FAILED' },
  { name: 'a refused key that the answer quotes', provider: 'openrouter', apiKey: 'wrong-secret', code: 'PROVIDER_AUTH_FAILED' },
  {
    name: 'an empty balance',
    provider: 'openrouter',
    fault: { status: 402, message: 'Insufficient credits' },
    code: 'PROVIDER_QUOTA_EXHAUSTED',
  },
  {
    name: 'a text that a service minds',
    provider: 'custom',
    fault: { status: 400, message: 'Content Exists Risk' },
    code: 'GENERATION_INPUT_REJECTED',
  },
  {
    name: 'a rate limit for an hour',
    provider: 'gemini',
    fault: { status: 429, message: 'Slow down', headers: { 'retry-after': '3600' } },
    code: 'PROVIDER_RATE_LIMITED',
  },
  {
    name: 'a prompt that Gemini blocks',
    provider: 'gemini',
    fault: { status: 200, body: { promptFeedback: { blockReason: 'PROHIBITED_CONTENT' } } },
    code: 'GENERATION_PROMPT_CONTENT_SAFETY_REJECTED',
  },
  {
    name: 'an answer that Gemini breaks off for its content',
    provider: 'gemini',
    fault: { status: 200, body: { candidates: [{ content: { parts: [{ text: '{"title":"A' }] }, finishReason: 'SAFETY' }] } },
    code: 'GENERATION_PROMPT_CONTENT_SAFETY_REJECTED',
  },
  {
    name: 'a refusal in the stream',
    provider: 'openai',
    fault: { status: 200, body: 'data: {"choices":[{"delta":{"refusal":"I can’t help with that."}}]}\n\n' },
    code: 'GENERATION_PROMPT_CONTENT_SAFETY_REJECTED',
  },
  {
    name: 'a stream that the content filter ends',
    provider: 'openrouter',
    fault: { status: 200, body: 'data: {"choices":[{"delta":{"content":"{\\"ti"},"finish_reason":"content_filter"}]}\n\n' },
    code: 'GENERATION_PROMPT_CONTENT_SAFETY_REJECTED',
  },
  {
    name: 'a model that is gone',
    provider: 'openrouter',
    fault: { status: 404, message: 'No endpoints found for google/gemini-1.' },
    code: 'GENERATION_MODEL_UNSUPPORTED',
  },
  {
    name: 'an error page',
    provider: 'custom',
    fault: { status: 502, body: `<html>${'x'.repeat(999)}` },
    code: 'PROVIDER_UNAVAILABLE',
    message: /^<html>x{791}\.{3}$/u,
  },
  {
    name: 'an empty error',
    provider: 'custom',
    fault: { status: 500, body: '' },
    code: 'PROVIDER_UNAVAILABLE',
    message: /^custom generate script HTTP 500$/u,
  },
  {
    name: 'an error under a status of success',
    provider: 'openrouter',
    fault: { status: 200, body: { error: { code: 429, message: 'Slow down' } } },
    code: 'PROVIDER_RATE_LIMITED',
  },
  {
    name: 'an error inside a stream',
    provider: 'openrouter',
    fault: {
      status: 200,
      body: 'data: {"choices":[{"delta":{"content":"{\\"ti"}}]}\n\ndata: {"error":{"code":502,"message":"Upstream died"}}\n\n',
    },
    code: 'PROVIDER_UNAVAILABLE',
    message: /^Upstream died$/u,
  },
] as const

for (const { name, provider, code, ...given } of failures) {
  test(`${name} is told as ${code} after one request`, async () => {
    const { client, standIn, steps, logged } = await testTextModel(provider, 'apiKey' in given ? { apiKey: given.apiKey } : {})
    if ('fault' in given) standIn.faults.at('script', { kind: 'fail', ...given.fault })
    const failure = await failureOf(client.generateScript(story))
    expect(normalizeGenerationError(failure).code).toBe(code)
    if ('message' in given) expect(failure.message).toMatch(given.message)
    expect(steps()).toEqual(['script'])
    expect(logged()).toContain('local_script_generation_failed')
    expect(failure.message + logged()).not.toContain('secret')
  })
}

test.each([
  ['header', 'openai', { apiKey: 'top-secret\nkey' }],
  ['address', 'gemini', { apiKey: 'top-secret/key', baseUrl: 'no address' }],
] as const)('a malformed %s does not give the key away', async (_, provider, changes) => {
  const { client, logged } = await testTextModel(provider, changes)
  const failure = await failureOf(client.generateScript(story))
  expect(failure.message).toContain('[redacted]')
  expect(failure.cause).toBeUndefined()
  expect(failure.message + logged()).not.toContain('secret')
})

test('a connection that is cut in the answer is not paid for again', async () => {
  const { client, standIn, steps } = await testTextModel('openrouter')
  standIn.faults.at('script', { kind: 'cut', when: 'midway' })
  expect(normalizeGenerationError(await failureOf(client.generateScript(story))).code).toBe('PROVIDER_UNAVAILABLE')
  expect(steps()).toEqual(['script'])
})

test('a refused token limit and a refused temperature are each left out once, and one answer is paid for', async () => {
  const { client, standIn, paidSteps } = await testTextModel('openai', { maxOutputTokens: 16_384 })
  standIn.faults.at('script', { kind: 'fail', status: 400, message: 'max_tokens is too large: 65536.' })
  await client.generateScript(story)
  expect(standIn.requests.map(({ json }) => [json.max_completion_tokens, json.temperature])).toEqual([
    [65_536, 0.25],
    [16_384, 0.25],
    [16_384, undefined],
  ])
  expect(paidSteps()).toEqual(['script'])
})

test('a model that is held to no schema is shown it, and gives the same script as a stream', async () => {
  const [native, streamed] = [await testTextModel('gemini'), await testTextModel('openrouter')]
  const { script, usage, model } = await streamed.client.generateScript({ ...story, modelId: ' other/model ' })
  expect(script).toEqual((await native.client.generateScript(story)).script)
  expect({ model, paid: usage?.totalTokens }).toEqual({ model: 'other/model', paid: streamed.standIn.ledger.charges[0]?.amount })
  expect(JSON.stringify(streamed.standIn.requests[0]?.json.messages)).toContain('additionalProperties')
})

test('a stream may arrive letter by letter and have CR LF, comments, broken events and lists of parts', async () => {
  const events = [
    ': hello',
    'data: {"choices":[{"delta":\r\ndata: {"content":"雨 "}}]}',
    'data: {broken',
    'data: {"choices":[{"message":{"content":[{"text":"夜"}]}}],"usage":{"total_tokens":3}}',
    'data: {"usage":{}}',
    'data: [DONE]',
  ]
  expect(await joinEventStream(Array.from(events.join('\r\n\r\n')))).toEqual({
    choices: [{ message: { content: '雨 夜' } }],
    usage: { total_tokens: 3 },
  })
})

test('a stream that ends with the whole message once more has it once', async () => {
  const events = [{ delta: { content: '雨 ' } }, { delta: { content: '夜' } }, { message: { content: '雨 夜' }, finish_reason: 'stop' }]
  const lines = events.map((choice) => `data: ${JSON.stringify({ choices: [choice] })}\n\n`)
  expect(await joinEventStream(lines)).toMatchObject({ choices: [{ message: { content: '雨 夜' } }] })
})

test.each([
  ['<think>\nA draft: {"shots": [{}, {"index": 2}] … no, "all.\n</think>\n\n', ''],
  ['A draft: {"shots": [{}, {"index": 2}] … no, "all.\n</think>\n\n```json\n', '\n```'],
  ['<think>\n\n</think>\n\n', ''],
  ['[THINK]A draft: {"shots": [{}]} … no.[/THINK]', ''],
  ['', ''],
])(
  'what a model thinks before its answer (%j) is neither read nor counted, and what it writes of thoughts stays',
  async (before, after) => {
    const { client, standIn, paidSteps } = await testTextModel('custom')
    const title = 'The <think> of </think>'
    standIn.rewriteNext('script', (text) => before + JSON.stringify({ ...JSON.parse(text), title }) + after)
    const counts: unknown[] = []
    const { script } = await client.generateScript(story, ({ writtenShotCount }) => counts.push(writtenShotCount))
    expect(script.title).toBe(title)
    expect(counts).toEqual(script.shots.map((_, index) => index + 1))
    expect(paidSteps()).toEqual(['script'])
  },
)

const chapter = { ...story, sourceText: readSampleStory('zh') }
/** Within the second shot from the end. */
const breakOff = (text: string) => text.slice(0, text.lastIndexOf('"index"', text.indexOf('"shotLinks"')) - 200)

test.each(['text_storyboard_table', undefined] as const)(
  'a script (%s) that breaks off among its shots is written to its end',
  async (responseMode) => {
    const { client, standIn, paidSteps } = await testTextModel('openrouter')
    const step = responseMode ? 'storyboard' : 'script'
    let written = ''
    standIn.rewriteNext(step, (text) => (written = text))
    const { script: whole } = await client.generateScript({ ...chapter, responseMode })
    standIn.rewriteNext(step, (text) => text.slice(0, text.length / 3))
    standIn.rewriteNext('script-rest', breakOff)
    expect((await client.generateScript({ ...chapter, responseMode })).script).toEqual(whole)

    // Without its last links it is whole enough, and one that writes everything once more adds nothing twice.
    standIn.rewriteNext(step, (text) => text.slice(0, -200))
    expect((await client.generateScript({ ...chapter, responseMode })).script.shots.length).toBe(whole.shots.length)
    standIn.rewriteNext(step, breakOff)
    standIn.rewriteNext('script-rest', () => written)
    expect((await client.generateScript({ ...chapter, responseMode })).script).toEqual(whole)
    expect(paidSteps()).toEqual([step, step, 'script-rest', 'script-rest', step, step, 'script-rest'])
  },
)

test('a script that is longer than the model may write fails as cut off, and is not paid for again where that is sure', async () => {
  const { client, standIn, paidSteps } = await testTextModel('openrouter')
  const endless = () => `{"title":"${'long '.repeat(60_000)}"}`
  standIn.rewriteNext('script', endless)
  await expect(client.generateScript(story)).rejects.toMatchObject({ code: 'SCRIPT_RESPONSE_TRUNCATED' })
  expect(paidSteps()).toEqual(['script'])
  standIn.rewriteNext('script', breakOff)
  standIn.rewriteNext('script-rest', endless)
  await expect(client.generateScript(chapter)).rejects.toMatchObject({ code: 'SCRIPT_RESPONSE_TRUNCATED' })
})

test('a broken script gets exactly one repair', async () => {
  const { client, standIn, paidSteps } = await testTextModel()
  standIn.rewriteNext('script', (text) => text.slice(0, 300))
  standIn.rewriteNext('script-repair', (text) => `Here it is:\n\`\`\`json\n${text}\n\`\`\``)
  const { usage } = await client.generateScript(story)
  expect(usage?.totalTokens).toBe(standIn.ledger.charges.reduce((sum, { amount }) => sum + amount, 0))

  for (const step of ['script', 'script-repair'] as const) standIn.rewriteNext(step, (text) => text.slice(0, 300))
  await expect(client.generateScript(story)).rejects.toMatchObject({
    code: 'SCRIPT_RESPONSE_JSON_INVALID',
    message: expect.stringContaining('(300 characters received)'),
  })
  expect(paidSteps()).toEqual(['script', 'script-repair', 'script', 'script-repair'])
})

test('the time limit leaves room for the whole answer, and ends with the head of the response', async ({ onTestFinished }) => {
  const config = (await testTextModel()).standIn.configFor('gemini')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const signals: AbortSignal[] = []
  const ask = (answers: boolean) => {
    const fetch: typeof globalThis.fetch = (_url, init) =>
      new Promise((resolve, reject) => {
        const signal = init?.signal ?? AbortSignal.abort()
        signals.push(signal)
        signal.addEventListener('abort', () => reject(signal.reason))
        if (answers) resolve(new Response(new ReadableStream()))
      })
    return failureOf(new GeminiNovelAssetProvider({ keys: { getTextProviderConfig: () => config }, fetch }).optimizeVideoPrompt(story))
  }
  const silent = ask(false)
  void ask(true)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(signals.map(({ aborted }) => aborted)).toEqual([false, false])
  await vi.advanceTimersByTimeAsync(20_000)
  expect((await silent).message).toBe('Text provider request timed out.')
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, false])
})
