import { afterEach, describe, expect, test, vi } from 'vitest'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { openTestStore } from '../store/test-store'
import { openTestCapabilities, settle } from './test-capabilities'

const video = { prompt: 'A harbour', runId: 'run', generationMode: 'local_byok' }
const statuses = ({ store }: ReturnType<typeof openTestCapabilities>) => store.tasks.listGenerationTasks().map(({ status }) => status)
const useFakeTimeouts = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

afterEach(() => void vi.useRealTimers())

describe('a run', () => {
  test('is submitted and recorded once, however often it is asked for within a minute of its end', async () => {
    useFakeTimeouts()
    const { ask, calls, events, store } = openTestCapabilities()
    const first = ask('generateVideo', video)
    await settle()
    calls[0]!.emit({ stage: 'polling', taskId: 'task' })
    const second = ask('generateVideo', { ...video, runId: ' run ' })
    await settle()
    expect(events).toMatchObject([{ stage: 'polling', provider: 'kie' }, { stage: 'polling' }])
    expect([await ask('getGenerationRunTaskId', 'run'), await ask('getGenerationRunTaskId', 'other')]).toEqual(['task', null])
    calls[0]!.succeed()
    expect(await second).toBe(await first)
    expect(await ask('hasVideoGenerationRun', 'run')).toBe(false)
    expect(await ask('generateVideo', video)).toBe(await first)
    expect(store.tasks.listGenerationTasks()).toMatchObject([
      { status: 'completed', providerTaskId: 'task', input: { surface: 'desktop_ui', model: null } },
    ])

    vi.advanceTimersByTime(60_000)
    expect(await ask('getVideoGenerationResult', 'run')).toEqual(await first)
    expect(await ask('getVideoGenerationResult', 'other')).toBeNull()
    void ask('generateVideo', video)
    await settle()
    expect(calls).toHaveLength(2)
  })

  test.each([
    { error: 'Too many requests', code: '[PROVIDER_RATE_LIMITED]', submissions: 2, tasks: ['running', 'failed'] },
    {
      error: '[GENERATION_CANCELED_BEFORE_SUBMISSION] Canceled.',
      code: '[GENERATION_CANCELED_BEFORE_SUBMISSION]',
      submissions: 1,
      tasks: ['canceled'],
    },
  ])('that is asked for again after $code', async ({ error, code, submissions, tasks }) => {
    const studio = openTestCapabilities()
    const first = studio.ask('generateVideo', video)
    await settle()
    studio.calls[0]!.fail(new Error(error))
    expect(await first).toContain(code)
    void studio.ask('generateVideo', video)
    await settle()
    expect(studio.calls).toHaveLength(submissions)
    expect(statuses(studio)).toEqual(tasks)
  })

  test.each([
    { kind: 'Image', generationMode: 'local_byok', resumption: { resumeTaskId: 'media-task' } },
    { kind: 'Image', generationMode: 'cloud', resumption: { cloudTaskId: 'task' } },
    { kind: 'Video', generationMode: 'local_byok', resumption: { resumeTaskId: 'task' } },
    { kind: 'Video', generationMode: 'cloud', resumption: { cloudTaskId: 'task', cloudRecoveryOnly: true } },
  ] as const)('tells of its result what was ordered, whatever its node says after restarts: $kind, $generationMode', async (row) => {
    const { kind, generationMode, resumption } = row
    const store = openTestStore()
    store.setAccessContext('user-1')
    const order = async (words: string, fields = {}) => {
      const { ask, calls } = openTestCapabilities({ store })
      const generationSource = { source: 'canvas', nodeGenerationSettings: { prompt: words } }
      void ask(`generate${kind}`, { ...video, generationMode, prompt: words, generationSource, windowId: 'node', ...fields })
      await settle()
      calls[0]!.emit({ stage: 'polling', taskId: 'task' })
      return calls[0]!.request
    }
    await order('A harbour')
    for (const words of ['A desert', 'A forest'])
      expect(await order(words, resumption)).toMatchObject({
        prompt: expect.stringContaining('A harbour'),
        generationSource: { nodeGenerationSettings: { prompt: 'A harbour' } },
      })
  })

  test('counts as sent from the moment at which its order goes out', async () => {
    const { ask, calls } = openTestCapabilities()
    for (const [index, stage] of (['uploading_references', 'submitting'] as const).entries()) {
      const outcome = ask('generateVideo', { ...video, runId: stage })
      await settle()
      calls[index]!.emit({ stage })
      calls[index]!.fail(new Error('Broken'))
      await outcome
    }
    expect(await ask('wasGenerationRunNeverSent', 'uploading_references')).toBe(true)
    expect(await ask('wasGenerationRunNeverSent', 'submitting')).toBe(false)
  })

  test('is given up after an hour without a promise of a refund, and may fail later unheard', async () => {
    useFakeTimeouts()
    const { ask, calls } = openTestCapabilities()
    const outcome = ask('generateVideo', video)
    await settle()
    vi.advanceTimersByTime(3_600_000)
    expect(await outcome).toMatch(/^\[GENERATION_TASK_TIMEOUT\] The studio stopped waiting/)
    calls[0]!.fail(new Error('Late'))
    await settle()
  })

  test('is not started while the folder is read-only, and one under way is not marked as failed by that', async () => {
    const studio = openTestCapabilities()
    void studio.ask('generateVideo', video)
    await settle()
    studio.store.setWorkspaceWriteGuard(() => {
      throw new Error('WORKSPACE_WRITE_REQUIRED')
    })
    expect(await studio.ask('generateVideo', video)).toBe('WORKSPACE_WRITE_REQUIRED')
    expect(await studio.ask('extractNovelAssets', { text: 'Once' })).toBe('WORKSPACE_WRITE_REQUIRED')
    expect([studio.calls.length, statuses(studio)]).toEqual([1, ['running']])
  })

  test('settles its task after the account has changed', async () => {
    const studio = openTestCapabilities({ store: openTestStore({ userId: 'ann' }) })
    const outcome = studio.ask('generateVideo', video)
    await settle()
    studio.store.setAccessContext('bob')
    studio.calls[0]!.emit({ stage: 'submitted', taskId: 'task' })
    studio.calls[0]!.succeed({ blobHash: 'hash' })
    expect(await outcome).toEqual({ blobHash: 'hash' })
    studio.store.setAccessContext('ann')
    expect(statuses(studio)).toEqual(['completed'])
  })

  test.each([
    ['[GENERATION_PROMPT_POLICY_BLOCKED] No. PROMPT_POLICY_TERMS=["a"]', /generating\.\nPROMPT_POLICY_TERMS=\["a"\]$/],
    [
      '[GENERATION_REFERENCE_IMAGE_UNREADABLE] reference-image=%7B%7D',
      /^\[GENERATION_REFERENCE_IMAGE_UNREADABLE\] .*\nreference-image=%7B%7D$/,
    ],
  ])('tells the page the details of %s', async (error, message) => {
    const { ask, calls } = openTestCapabilities()
    const outcome = ask('generateImage', { prompt: 'A harbour' })
    await settle()
    calls[0]!.fail(new Error(error))
    expect(await outcome).toMatch(message)
  })
})

describe.each(['generateImage', 'generateVideo'] as const)('%s in the cloud, signed out', (name) => {
  test("goes on after the sign-in, with the account's default model", async () => {
    const { ask, calls, signIn, requestSignIn, store } = openTestCapabilities()
    store.setAccessContext('ann')
    store.settings.setCloudGenerationModelDefault(name === 'generateImage' ? 'image' : 'video', 'favourite')
    store.setAccessContext(null)
    void ask(name, { ...video, generationMode: 'cloud' })
    await settle()
    expect([requestSignIn.mock.calls.length, calls.length]).toEqual([1, 0])
    signIn.resolve('ann')
    await settle()
    expect(calls).toMatchObject([{ name: `cloud.${name}`, request: { cloudModelId: 'favourite' } }])
    expect(store.tasks.listGenerationTasks()).toMatchObject([{ billingOwnerId: 'ann' }])
  })

  test('leaves nothing running when the sign-in is cancelled', async () => {
    const studio = openTestCapabilities()
    const outcome = studio.ask(name, { ...video, generationMode: 'cloud' })
    studio.signIn.reject(new Error('Cloud generation login was canceled.'))
    expect(await outcome).toBe('Cloud generation login was canceled.')
    expect([studio.calls, statuses(studio)]).toEqual([[], []])
  })
})

describe('prompt runs', () => {
  test('reach the model four at a time, and a waiting one that is cancelled never does', async () => {
    const { ask, calls, store } = openTestCapabilities()
    const story = { prompt: 'A harbour', sourceText: 'A long story' }
    const outcomes = ['0', '1', '2', '3', '4', '5'].map((runId) => ask('optimizeVideoPrompt', { ...story, runId }))
    await settle()
    expect(calls).toHaveLength(4)
    expect(calls[0]!.request).toMatchObject(story)
    expect(store.tasks.listGenerationTasks()[0]?.input).toMatchObject({ prompt: 'A harbour', sourceText: null })
    expect(await ask('cancelPromptGenerationRuns', ['0', '4', '4', 'unknown'])).toEqual({ canceledBeforeSubmission: 1, stoppedWaiting: 1 })
    calls[0]!.succeed()
    calls[1]!.fail(new Error('Bad gateway'))
    calls[2]!.succeed()
    await settle()
    expect(calls.map(({ request }) => request.runId)).toEqual(['0', '1', '2', '3', '5'])
    expect(await outcomes[0]).toMatchObject({ prompt: 'Better' })
    expect(await outcomes[4]).toContain('[PROMPT_GENERATION_CANCELED]')

    const resume = (runId: string) => ask('optimizeVideoPrompt', { resume: true, runId })
    expect(await resume('1')).toContain('[PROVIDER_UNAVAILABLE]')
    expect(await resume('2')).toMatchObject({ prompt: 'Better' })
    expect(await resume('unknown')).toContain('[PROMPT_GENERATION_INTERRUPTED]')
    expect(calls).toHaveLength(5)
  })

  test('that are cancelled are taken up by whoever asks for them again before they have ended', async () => {
    const { ask, calls } = openTestCapabilities()
    const runIds = ['0', '1', '2', '3', '4']
    const stopped = runIds.map((runId) => ask('optimizeVideoPrompt', { prompt: 'A harbour', runId }))
    await settle()
    await ask('cancelPromptGenerationRuns', runIds)
    const again = runIds.map((runId) => ask('optimizeVideoPrompt', { resume: true, runId }))
    for (const index of runIds.keys()) {
      await vi.waitFor(() => expect(calls.length).toBeGreaterThan(index))
      calls[index]!.succeed()
    }
    expect(await Promise.all([...stopped, ...again])).toEqual(Array(10).fill(expect.objectContaining({ prompt: 'Better' })))
    expect(calls).toHaveLength(5)
  })

  test('that were cancelled answer the next order for their shot, also after a restart, unless it asks for something else', async () => {
    const { ask, calls, store } = openTestCapabilities()
    const shots = [1, 2].map((index) => createSampleShot({ index }))
    const sourceScript = createSampleScript(shots)
    const order = { prompt: 'A harbour', billingPurpose: 'script_shot_regeneration', sourceScript, sourceScriptShotId: 'shot-1' }
    const stopped = [ask('optimizeVideoPrompt', { ...order, runId: 'stopped' })]
    const find = (search: object = {}, studio = ask) => studio('findPromptRuns', { sourceScript, shotIds: ['shot-1', 'shot-2'], ...search })
    expect(await find()).toEqual({})
    await ask('cancelPromptGenerationRuns', ['stopped'])
    expect(await find()).toEqual({ 'shot-1': 'stopped' })
    // As after a reload, by a page that has not asked before.
    stopped.push(ask('optimizeVideoPrompt', { ...order, runId: 'again' }))
    await ask('cancelPromptGenerationRuns', ['again'])
    calls[0]!.succeed()
    expect(await Promise.all(stopped)).toMatchObject([{ prompt: 'Better' }, { prompt: 'Better' }])

    const restarted = openTestCapabilities({ store })
    const edited = createSampleScript([{ ...shots[0]!, visualDescription: 'Fog' }, shots[1]!])
    const [runs, others] = [await find({}, restarted.ask), await find({ sourceScript: edited }, restarted.ask)]
    expect([runs, others]).toEqual([{ 'shot-1': 'again' }, {}])
    expect(await restarted.ask('optimizeVideoPrompt', { resume: true, runId: 'again' })).toMatchObject({ prompt: 'Better' })
    expect(await find({}, restarted.ask)).toEqual({})
    expect([calls.length, restarted.calls.length]).toEqual([1, 0])
  })

  test('are not paid by the next account', async () => {
    const { ask, calls, store } = openTestCapabilities({ store: openTestStore({ userId: 'ann' }) })
    const outcomes = ['0', '1', '2', '3', '4'].map((runId) => ask('optimizeVideoPrompt', { prompt: 'A harbour', runId }))
    await settle()
    store.setAccessContext('bob')
    calls[0]!.succeed()
    expect(await outcomes[4]).toContain('[PROMPT_GENERATION_ACCOUNT_CHANGED]')
    expect(calls).toHaveLength(4)
  })
})

test.each<[Parameters<ReturnType<typeof openTestCapabilities>['ask']>[0], unknown, string]>([
  ['generateVideo', { ...video, durationSeconds: Infinity }, 'Video duration must be greater than 0 and no more than 600 seconds.'],
  ['generateVideo', { ...video, referenceImages: [{ url: 'a' }, {}] }, 'Video reference 2 must include blobHash or url.'],
  ['generateVideo', { ...video, promptContext: { expectedCharacterNames: 'Ann' } }, 'Expected character names must be an array.'],
  ['generateImage', { ...video, styleContract: { version: 'v0' } }, 'Image style contract version is invalid.'],
  ['generateScript', { prompt: ' ', sourceText: 3 }, 'Script prompt or source text is required.'],
  [
    'generateScript',
    { sourceText: 'Once', targetDurationSeconds: 20.5 },
    'Script target duration must be an integer between 15 and 7200 seconds.',
  ],
  ['optimizeVideoPrompt', { ...video, billingPurpose: 'script_prompt_batch' }, 'Batch video prompt billing requires batch metadata.'],
  [
    'optimizeVideoPrompt',
    { ...video, generationMode: 'cloud', billingPurpose: 'script_shot_regeneration' },
    'Authentication is required for cloud generation.',
  ],
  ['analyzeScriptSpreadsheetColumns', { columns: [{ index: -1 }] }, 'Spreadsheet column 1 index must be a non-negative integer.'],
])('%s refuses %j', async (name, input, message) => {
  const studio = openTestCapabilities()
  expect(await studio.ask(name, input)).toBe(message)
  expect([studio.calls, statuses(studio)]).toEqual([[], []])
})
