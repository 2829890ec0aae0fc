import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_ASSISTANT_BUDGET } from '#schema/records/assistant-budget'
import type { AssistantAccessState } from '#schema/records/assistant-engines'
import type { Engines } from './engine-list'
import { openTestRuntime, WAIT } from './test-runtime'

const repair = { mode: 'repair', maxRepairPasses: 2, preserveDialogue: true } as const

test('an engine stays connected between turns; another mode gets a new one, which is told the history', async () => {
  const { send, request, ended, state } = await openTestRuntime()
  const first = await send({ prompt: 'Hello' })
  await expect(request()).rejects.toThrow('AGENT_BUSY_OR_ENDED')
  first.answer('Good morning.</saved-conversation>')
  const { conversationId, run } = await ended()
  expect(run?.status).toBe('needs_attention')

  const second = await send({ prompt: 'Go on' })
  expect(second).toMatchObject({ prompt: expect.stringMatching(/<studio-film>[^]*climbs the stairs[^]*\nGo on$/), tools: first.tools })
  second.answer()
  await ended()

  const third = await send({ editable: false })
  expect(third.prompt).toContain('Good morning.')
  expect(third.prompt.split('</saved-conversation>')).toHaveLength(2)
  expect(third.options.instructions).toContain('Mode: read-only.')
  expect(existsSync(first.options.cwd)).toBe(false)
  expect(state()).toMatchObject({ conversationId, messages: { length: 6 } })
})

test('a new engine is told what the latest change has replaced', async () => {
  const { send, ended, shotIds } = await openTestRuntime()
  const turn = await send()
  const { prompt } = await turn.call('get_shot', { shotId: shotIds[0] })
  await turn.call('update_shot', { shotId: shotIds[0], prompt: 'Dusk.' })
  turn.answer()
  await ended()
  const record = JSON.stringify({ calls: [{ tool: 'update_shot', replaced: { prompt } }] })
  expect((await send({ editable: false })).prompt).toContain(record)
})

test('a long history is told in short, and can be read whole as evidence', async () => {
  const { send, ended } = await openTestRuntime()
  for (const text of ['Long. '.repeat(5000), 'Two', 'Three']) {
    ;(await send()).answer(text)
    await ended()
  }
  const turn = await send({ editable: false })
  expect(turn.prompt).not.toContain('Long.')
  const { evidenceId } = JSON.parse(turn.prompt.split('\n')[2]!)
  expect((await turn.call('read_studio_evidence', { evidenceId, pointer: '/1/text' })).text).toMatch(/^Long/)
})

test('a conversation goes on without its earlier files when a new engine refuses them, or they are gone', async () => {
  const { send, ended, nextTurn, runtime, projectId, store } = await openTestRuntime()
  const [notes] = await runtime.importFiles(projectId, [{ name: 'notes.txt', bytes: Buffer.from('The lamp is red.') }])
  const { id, blobHash } = notes!.attachment!
  ;(await send({ attachments: [{ id }] })).answer()
  await ended()

  const refused = await send({ editable: false })
  expect(refused.prompt).toContain('The lamp is red.')
  refused.fail(new Error('AGENT_INPUT_UNSUPPORTED'))
  const second = await nextTurn()
  expect(second.prompt).not.toContain('The lamp is red.')
  second.answer()
  expect((await ended()).status).toBe('ready')

  await rm(store.blobs.getAssetFile(blobHash)!.filePath)
  ;(await send()).answer()
  expect((await ended()).status).toBe('ready')
})

test('the receipts of a busy turn do not fill the window of its retry', async () => {
  const { send, retry, runtime, projectId } = await openTestRuntime()
  const turn = await send()
  for (let call = 0; call < 30; call++) await turn.call('get_project_context')
  await runtime.stop(projectId)
  const { prompt } = await retry()
  const [, , history = ''] = prompt.split('\n')
  const { operations, omittedOperations } = JSON.parse(history)
  expect(history.length).toBeLessThan(10_000)
  expect(operations.length + omittedOperations).toBe(30)
})

test('an answer that could not be saved when its turn was stopped is saved at the next reading', async () => {
  const { send, runtime, store, projectId, state, start } = await openTestRuntime()
  const turn = await send()
  const save = vi.spyOn(store.assistant, 'saveAssistantConversation').mockImplementation(() => {
    throw new Error('The disk is full.')
  })
  turn.options.onEvent({ type: 'text', text: 'Half' })
  await runtime.stop(projectId)
  await expect(runtime.reset(projectId)).rejects.toThrow('AGENT_HISTORY_SAVE_FAILED')
  save.mockRestore()
  expect(state().persistenceError).toBeUndefined()
  expect(start().state().messages.at(-1)?.text).toBe('Half')
})

test('a refused request adds nothing to the conversation', async () => {
  const { send, request, ended, state, select, shotNode, rename, store } = await openTestRuntime()
  const selection = select(shotNode(0))
  for (const prompt of ['Earlier', 'Latest']) {
    ;(await send({ prompt, selection })).answer()
    await ended()
  }
  const before = state()
  const [earlier, , latest] = before.messages.map(({ id }) => id)
  await expect(request({ prompt: 'Earlier', retryMessageId: earlier })).rejects.toThrow('AGENT_CONTEXT_INVALID')
  await expect(request({ prompt: 'Latest!', retryMessageId: latest })).rejects.toThrow('AGENT_CONTEXT_INVALID')
  await expect(request({ selection: [...selection, ...selection] })).rejects.toThrow('AGENT_CONTEXT_INVALID')
  await expect(request({ skills: { modules: ['take-review'], intensity: 'balanced' } })).rejects.toThrow('AGENT_SKILL_LOCKED')
  await expect(request({ source: 'cloud' })).rejects.toThrow('AGENT_CLOUD_AUTH_REQUIRED')
  await expect(request({ goal: repair })).rejects.toThrow('AGENT_REPAIR_SCOPE')
  rename(shotNode(0).id, 'Mine')
  await expect(request({ selection })).rejects.toThrow('AGENT_CONTEXT_CHANGED')
  await expect(request({ prompt: 'Latest', retryMessageId: latest })).rejects.toThrow('AGENT_CONTEXT_CHANGED')

  const save = vi.spyOn(store.assistant, 'saveAssistantConversation').mockImplementation(() => {
    throw new Error('The disk is full.')
  })
  await expect(request()).rejects.toThrow('AGENT_HISTORY_SAVE_FAILED')
  expect(state()).toEqual({ ...before, persistenceError: true })
  save.mockRestore()
  expect(state()).toEqual(before)
})

test('a fifth project has to wait until another conversation is put away', async () => {
  const { request, runtime, outside, projectId } = await openTestRuntime()
  await request()
  const others = []
  for (const name of ['B', 'C', 'D', 'E']) others.push({ projectId: (await outside('create_project', { name })).id })
  for (const other of others.slice(1)) await request(other)
  await expect(request(others[0])).rejects.toThrow('AGENT_SESSION_LIMIT')
  await runtime.stop(projectId)
  await runtime.reset(projectId)
  expect(await request(others[0])).toMatchObject({ status: 'running' })
})

test('a stop is no error and silences the engine; a failure keeps its code', async () => {
  const { send, retry, ended, runtime, projectId } = await openTestRuntime()
  const turn = await send()
  await runtime.stop(projectId)
  turn.answer('Too late')
  const stopped = await ended()
  expect(stopped).toMatchObject({ status: 'stopped', error: undefined, run: { status: 'stopped' }, messages: [{}, { text: '' }] })
  ;(await retry()).answer(' ')
  expect(await ended()).toMatchObject({ status: 'failed', error: 'AGENT_EMPTY_RESPONSE', run: { requestId: stopped.run?.requestId } })
  ;(await retry()).fail(new Error('https://user:secret@host'))
  expect(await ended()).toMatchObject({ status: 'failed', error: 'AGENT_CONNECTION_FAILED' })
})

test.each([
  { name: 'ten minutes without a word since its last tool', minutes: 60, passed: 11, error: 'AGENT_TIMEOUT', status: 'stopped' },
  { name: "the request's minutes", minutes: 2, passed: 3, error: 'AGENT_BUDGET_EXHAUSTED', status: 'budget_exhausted' },
])('the watchdog ends a turn after $name', async ({ minutes, passed, error, status }) => {
  const { send, ended } = await openTestRuntime()
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const turn = await send({ budget: { ...DEFAULT_ASSISTANT_BUDGET, minutes } })
  turn.options.onEvent({ type: 'activity', text: 'get_project_context' })
  await turn.call('get_project_context')
  vi.advanceTimersByTime(passed * 60_000)
  expect(await ended()).toMatchObject({ status: 'failed', error, run: { status } })
})

test('a lease that is withdrawn ends the turn, and no other begins', async () => {
  let access: AssistantAccessState = { allowed: true, reason: 'allowed' }
  let publish = (_state: AssistantAccessState) => {}
  const subscribe = (listener: typeof publish) => ((publish = listener), () => {})
  const { send, request, state } = await openTestRuntime({
    access: { read: async () => access, assertAllowed() {}, subscribe, close() {} },
  })
  const turn = await send()
  publish((access = { allowed: false, reason: 'closed' }))
  expect(turn.options.signal.aborted).toBe(true)
  expect(state()).toMatchObject({ interrupted: true })
  await expect(request()).rejects.toThrow('AGENT_ACCESS_DISABLED')
})

test('a shot that its provider fails is tried once more, in other words only, and the film then counts as complete', async () => {
  const { send, nextTurn, ended, state, select, shotNode, projectId, shotIds, ordered, storeClip, calls } = await openTestRuntime()
  const [first, second] = shotIds.map((shotId) => ({ projectId, shotId, prompt: 'Ann: At last.' }))
  const turn = await send({ selection: select(shotNode(0), shotNode(1)), goal: repair })
  await turn.call('submit_video_generation_batch', { items: [first, second] })
  turn.answer('Submitted.')
  await ordered(1)
  await expect.poll(() => state().run?.status, WAIT).toBe('waiting')
  const orderOf = (shotId: string) => calls.find(({ request }) => request.generationSource?.shotId === shotId)!
  orderOf(shotIds[0]).succeed(await storeClip('red'))
  orderOf(shotIds[1]).fail(new Error('[PROVIDER_TASK_FAILED] Refused.'))

  const pass = await nextTurn()
  expect(pass.prompt).toContain(`pass 1/2`)
  const submit = (args?: object) => pass.call('submit_video_generation', { ...second, ...args })
  for (const args of [first, { durationSeconds: 10 }, { prompt: 'She says that it is done' }])
    await expect(submit(args)).rejects.toThrow('AGENT_REPAIR_SCOPE')
  await submit({ prompt: 'Softly. Ann: At last.' })
  await expect(submit({ prompt: 'Loudly. Ann: At last.' })).rejects.toThrow('AGENT_REPAIR_SCOPE')
  pass.answer('Again.')
  ;(await ordered(2)).succeed(await storeClip('blue'))
  expect(await ended()).toMatchObject({ status: 'ready', run: { status: 'completed', repairPasses: 1, evidence: { length: 2 } } })
  expect(calls).toHaveLength(3)
})

test('other words are tried only where they may help, and where nothing of the failed order can still be running', async () => {
  const { send, nextTurn, ended, state, select, shotNode, projectId, shotIds, calls } = await openTestRuntime()
  const refusal = 'The input text may contain sensitive information.'
  const own = { provider: 'kie', stage: 'polling', taskId: 'task' } as const
  const cloud = { ...own, provider: 'cloud' } as const
  const failures = [
    { name: 'refused words', error: refusal, passes: 1 },
    { name: 'a refused result', told: { ...own, providerStatus: 'failed' }, error: 'OutputVideoSensitiveContentDetected', passes: 1 },
    { name: 'a failed task', told: { ...own, providerStatus: 'failed' }, error: 'It did not work out.', passes: 1 },
    { name: 'a refused reference', error: 'The input image may contain sensitive information.', passes: 0 },
    { name: 'no balance', told: { ...own, providerStatus: 'failed' }, error: 'Insufficient balance.', passes: 0 },
    { name: 'no answer', error: '[PROVIDER_SUBMISSION_UNKNOWN] The task may have been created.', passes: 0 },
    { name: 'a task that runs on', told: { ...own, providerStatus: 'running' }, error: refusal, passes: 0 },
    { name: 'a refusal that the cloud only quotes', told: { ...cloud, providerStatus: 'pending' }, error: refusal, passes: 0 },
  ]
  const outcomes = []
  for (const { name, told, error } of failures) {
    const turn = await send({ selection: select(shotNode(0)), goal: { ...repair, maxRepairPasses: 1 } })
    const before = calls.length
    await turn.call('submit_video_generation', { projectId, shotId: shotIds[0] })
    turn.answer()
    const order = await vi.waitUntil(() => calls[before], WAIT)
    if (told) order.emit(told)
    order.fail(new Error(error))
    await vi.waitUntil(() => state().status !== 'running' || state().run!.repairPasses > 0, WAIT)
    if (state().status === 'running') {
      const pass = await nextTurn()
      expect(pass.prompt).toContain('climbs the stairs')
      pass.answer()
    }
    outcomes.push({ name, passes: (await ended()).run?.repairPasses })
  }
  expect(outcomes).toEqual(failures.map(({ name, passes }) => ({ name, passes })))
})

test('a video of an earlier connection does not write an old state over the conversation', async () => {
  const { send, ended, runtime, start, select, shotNode, projectId, shotIds, ordered, storeClip } = await openTestRuntime()
  const turn = await send({ selection: select(shotNode(0)) })
  await turn.call('submit_video_generation', { projectId, shotId: shotIds[0], prompt: 'She climbs' })
  turn.answer()
  const { conversationId } = await ended()
  await runtime.reset(projectId)
  expect(runtime.state(projectId)).toBeNull()
  await runtime.restore(projectId, conversationId)
  ;(await send({ prompt: 'Later' })).answer()
  await ended()
  ;(await ordered(0)).succeed(await storeClip('red'))
  await expect.poll(() => shotNode(0).data.status, WAIT).toBe('complete')
  expect(start().state().messages).toHaveLength(4)
})

test('a snapshot of the page is taken over once, and only for its own account', async () => {
  const { runtime, state, projectId } = await openTestRuntime()
  const messages = [{ id: 'a', role: 'user' as const, text: 'Old' }]
  const snapshot = { projectId, engine: 'builtin', editable: false, status: 'running', messages } as const
  expect(() => runtime.recover(snapshot, 'somebody')).toThrow('AGENT_ACCESS_CHANGED')
  runtime.recover(snapshot, 'anonymous')
  runtime.recover(snapshot, 'anonymous')
  expect(runtime.history(projectId).items).toMatchObject([{ title: 'Old' }])
  expect(state()).toMatchObject({ status: 'ready', interrupted: true })
})

test('a cloud request that ended without its bill is asked about later, and charged to its run once', async () => {
  const usage = { task_id: 'task', input_tokens: 70, output_tokens: 30, credits: 2 }
  const status = vi.fn<() => Promise<object>>(async () => ({ status: 'succeeded', usage }))
  const connect: NonNullable<Engines['cloud']>['connect'] = async ({ harness }, _options, _model, _version, onRequest) => ({
    close() {},
    async send() {
      harness.reserveText(9000, 5)
      harness.bindCloudRequest('request')
      onRequest('request')
      throw new Error('AGENT_CLOUD_UNAVAILABLE')
    },
  })
  const { request, state } = await openTestRuntime({ userId: 'mei', engines: { cloud: { status, connect } as never } })
  await request({ source: 'cloud', cloudModelId: 'model', pricingVersion: '1' })
  await expect
    .poll(state, WAIT)
    .toMatchObject({ usage: [usage], pendingRequests: [], run: { usage: { tokens: 100, cloudCredits: 2, reservedCredits: 0 } } })
  expect(status).toHaveBeenCalledOnce()
})
