import { expect, test } from 'vitest'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { openTestCloud } from '../test-cloud'

const STORY = 'Mei stands on the quay at night. "The ferry is late," Mei says.\n\nTom lights a lantern on the boat.'

test('a script whose answer was lost is paid once, and can be fetched again by its task', async () => {
  const { provider, cloud } = await openTestCloud()
  cloud.faults.at('submit-script', { kind: 'cut', when: 'after' })
  const request = { prompt: 'A short film', sourceText: STORY, locale: 'en' } as const
  const { script } = await provider.generateScript(request)
  expect(script).toMatchObject({ directorBible: expect.any(Object), shots: expect.arrayContaining([expect.any(Object)]) })
  expect((await provider.generateScript({ ...request, cloudTaskId: cloud.tasks.all[0]!.id })).script).toEqual(script)
  expect(cloud.ledger.charges).toHaveLength(1)
})

test('who reads Japanese gets a Japanese storyboard of an English story, too', async () => {
  const { provider } = await openTestCloud()
  const { script } = await provider.generateScript({ prompt: '', sourceText: STORY, locale: 'en', readerLanguage: 'ja' })
  expect(script.shots[0]?.lightingMood).toMatch(/[\u3040-\u30ff]/u)
})

test('a text that could not be followed to its end is fetched by the next order of the same, also after a restart', async () => {
  const { provider, cloud, start } = await openTestCloud()
  const grouping = { prompt: 'Group the shots', sourceText: STORY, locale: 'en', windowId: 'script' } as const
  const polish = { prompt: 'Gulls rise', optimizationMode: 'polish', billingPurpose: 'video_prompt_polish' } as const
  const orders = [
    (by: typeof provider, runId: string) => by.generateScript({ ...grouping, runId }),
    (by: typeof provider, runId: string) => by.optimizeVideoPrompt({ ...polish, runId }),
  ]
  for (const [index, order] of orders.entries()) {
    cloud.faults.at('poll', { kind: 'fail', status: 401 })
    await expect(order(provider, 'first')).rejects.toThrow()
    await order(start().provider, 'second')
    expect(cloud.ledger.charges).toHaveLength(2 * index + 1)
    // One that has arrived is ordered anew.
    await order(provider, 'third')
    expect(cloud.ledger.charges).toHaveLength(2 * index + 2)
  }
})

test('a script that was taken up after a restart is written anew when it is asked for again', async () => {
  const { provider, cloud, start } = await openTestCloud()
  const order = { prompt: 'A short film', sourceText: STORY, locale: 'en', generationDurationCapSeconds: 30 } as const
  cloud.faults.at('poll', { kind: 'fail', status: 401 })
  await expect(provider.generateScript({ ...order, runId: 'first' })).rejects.toThrow()
  await start().provider.generateScript({ ...order, generationDurationCapSeconds: 15, runId: 'first' })
  expect(cloud.ledger.charges).toHaveLength(1)
  await provider.generateScript({ ...order, runId: 'second' })
  expect(cloud.ledger.charges).toHaveLength(2)
})

test('a prompt that was stopped while it was written answers the next order of the same', async () => {
  const { ask, cloud, start } = await openTestCloud()
  const sourceScript = createSampleScript([createSampleShot({ index: 1, visualDescription: 'Gulls rise' })])
  const order = { prompt: 'Gulls rise', generationMode: 'cloud', sourceScript, sourceScriptShotIndex: 1 }
  let write = () => {}
  cloud.faults.at('poll', { kind: 'stall', until: new Promise<void>((resolve) => (write = resolve)) })
  const stopped = ask('optimizeVideoPrompt', { ...order, runId: 'first' })
  await expect.poll(() => cloud.requests.at(-1)?.step).toBe('poll')
  await ask('cancelPromptGenerationRuns', ['first'])
  write()
  expect(await stopped).toMatchObject({ prompt: expect.any(String) })
  for (const [index, runId] of ['second', 'third'].entries()) {
    expect(await start().ask('optimizeVideoPrompt', { ...order, runId })).toMatchObject({ prompt: expect.any(String) })
    expect(cloud.ledger.charges).toHaveLength(index + 1)
  }
})

test('a script that was cancelled is written anew at once, although its first run has not heard of that yet', async () => {
  const { provider, cloud, user } = await openTestCloud()
  const order = { prompt: 'A short film', sourceText: STORY, locale: 'en' } as const
  let hear = () => {}
  cloud.faults.at('poll', { kind: 'stall', until: new Promise<void>((resolve) => (hear = resolve)) })
  const first = provider.generateScript({ ...order, runId: 'first' }).catch(String)
  await expect.poll(() => cloud.requests.at(-1)?.step).toBe('poll')
  await provider.cancelTask(cloud.tasks.all[0]!.id)
  const balance = cloud.credits.balance(user.id)
  expect((await provider.generateScript({ ...order, runId: 'second' })).script.shots).not.toEqual([])
  hear()
  expect(await first).toContain('cancel')
  expect([cloud.tasks.all.length, cloud.credits.balance(user.id) < balance]).toEqual([2, true])
})

test('a text whose task has failed is ordered anew, whatever the service calls the failure', async () => {
  const { provider, cloud } = await openTestCloud()
  cloud.tasks.failNextTask('GENERATION_TASK_TIMEOUT', 'The writer took too long.')
  const request = { prompt: 'A short film', sourceText: STORY, locale: 'en' } as const
  await expect(provider.generateScript(request)).rejects.toThrow('GENERATION_TASK_TIMEOUT')
  expect((await provider.generateScript(request)).script.shots).not.toEqual([])
})

test('columns are mapped, and a polish goes to the default model whichever was chosen', async () => {
  const { provider, cloud } = await openTestCloud()
  const columns = [{ index: 0, label: 'Duration', samples: ['4'] }]
  expect((await provider.analyzeScriptSpreadsheetColumns({ columns })).mapping).toEqual({ duration: 0 })
  await provider.optimizeVideoPrompt({
    prompt: 'Gulls rise',
    optimizationMode: 'polish',
    billingPurpose: 'video_prompt_polish',
    modelId: 'other',
  })
  expect(cloud.ledger.charges[1]).toMatchObject({ model: 'script-model-1', amount: 1 })
})

test.for([
  { refusals: 2, balance: 995 },
  { refusals: 3, balance: 1000 },
])('a batch of three with $refusals refusals is reserved once and leaves $balance credits', async ({ refusals, balance }) => {
  const { provider, cloud, sent, user } = await openTestCloud()
  cloud.faults.at('submit-prompt', { kind: 'fail', status: 422 }, { times: refusals })
  const item = (itemId: string) =>
    provider.optimizeVideoPrompt({
      prompt: 'Gulls rise',
      billingPurpose: 'script_prompt_batch',
      billingBatch: { id: 'all', itemId, itemCount: 3 },
    })
  await Promise.allSettled(['a', 'b', 'c'].map(item))
  expect([sent('batch-reserve').length, sent('batch-refund').length, cloud.credits.balance(user.id)]).toEqual([1, refusals - 2, balance])
})

test.each(['refused', 'taken and failed'])(
  'a prompt of a paid batch that was %s is written at the next try, and the batch is paid once',
  async (how) => {
    const { ask, cloud, start } = await openTestCloud()
    const item = (by: typeof ask, itemId: string, runId = itemId) =>
      by('optimizeVideoPrompt', {
        ...{ prompt: 'Gulls rise', runId, generationMode: 'cloud', billingPurpose: 'script_prompt_batch' },
        billingBatch: { id: 'all', itemId, itemCount: 2 },
      })
    await item(ask, 'a')
    if (how === 'refused') cloud.faults.at('submit-prompt', { kind: 'fail', status: 503 }, { times: 9 })
    else cloud.tasks.failNextTask('PROVIDER_UNAVAILABLE', 'The model is overloaded.')
    expect(await item(ask, 'b')).toMatch(/^\[[A-Z_]+\][^]*\[PROMPT_ITEM_UNUSED\]/)
    cloud.faults.clear()
    expect(await item(start().ask, 'b', 'again')).toMatchObject({ prompt: expect.any(String) })
    expect(cloud.ledger.charges).toHaveLength(1)
  },
)

test('an older service gets a script as a prepared task under the same key, and never a polish', async () => {
  const { provider, cloud, sent } = await openTestCloud()
  for (const step of ['submit-script', 'submit-prompt']) cloud.faults.at(step, { kind: 'fail', status: 404 })
  await expect(provider.generateScript({ prompt: 'A film', runId: 'run-1' })).rejects.toThrow('not deployed')
  await expect(provider.optimizeVideoPrompt({ prompt: 'Gulls', billingPurpose: 'video_prompt_polish' })).rejects.toThrow('polish pricing')
  expect(sent('prepare').map(({ json }) => json.idempotency_key)).toEqual(['run-1'])
})
