/*
 * Checks that a picture, a clip or a composed prompt is bought once when a user, an agent and an
 * assistant want the same one at about the same time. Each case opens fresh tools and a film, puts
 * the user's side into the canvas or the World as the page would, and sends the other orders
 * through the tools. The entries in `calls` are what was bought, and they stay open until a test
 * calls `succeed`, so a second order meets a first that is still under way. Counts are taken after
 * `settle` or by polling, because an order can be accepted before its call shows up.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { episodeIds } from '#schema/canvas/episode-ids'
import { createNewRunPatch, isGenerationRunning } from '#schema/canvas/generation-state/index'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import type { GeneratedImageAsset } from '#schema/generation/results'
import { CLOUD_TASK_RECOVERY_REQUIRED } from '#schema/records/generation-task'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { getWorldAssetIdentity } from '#interface-rules/canvas/world-asset-names'
import { listDueAssetImages } from '#interface-rules/script-assets/due-asset-images'
import { queueShotVideos } from '#interface-rules/script-videos/index'
import { settle } from '../../capabilities/test-capabilities'
import { withGenerationOperation } from '../../store'
import { openTestTools } from '../test-tools'

/**
 * An assistant's order differs from an agent's in one respect: it runs inside
 * `withGenerationOperation`. The tests pair these ways with each other, so a new entry here adds
 * cases to both matrices.
 */
const WAYS = ['user', 'agent', 'assistant'] as const
type Way = (typeof WAYS)[number]

/** Orders the thing as that way does. Answers whether something was ordered, or why not. */
type Order = (way: Way) => Promise<true | string>

/**
 * Sets up one film and returns, for each thing that can be bought, a function that orders it in a
 * given way. The pairs need a new film each, since an order leaves its run behind in the store.
 */
async function openFilm() {
  const { store, call, calls, createFilm } = await openTestTools()
  const film = await createFilm('Dawn', false)
  const { projectId, worldId, characterId, shotIds, episodeId, canvas } = film
  store.settings.setActiveProjectId(projectId)
  await call('sync_episode_to_canvas', { projectId, episodeId })
  // Reads the canvas anew at each save, so a change builds on what earlier orders have stored.
  // Working from a document kept from the start would wipe out their runs and make the thing look
  // free again.
  const saveWindows = (change: (document: CanvasDocument) => CanvasWindow[]) =>
    store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows: change(canvas()) })
  saveWindows(({ windows }) => [
    ...windows,
    createSampleWindow({ id: 'picture', type: 'image-generation', data: {} }),
    createSampleWindow({ id: 'script', type: 'script', data: {} }),
  ])
  // Gives a new run id each time, so two orders by the user can't pass for the same run.
  const newRun = () => ({ ...createNewRunPatch(randomUUID(), new Date().toISOString()), prompt: 'Up' })

  /** The user's part is what the page does before it lets its queue buy something. */
  function orderOf(tool: string, args: object, orderAsUser: () => boolean): Order {
    // Answers true when something was ordered and a text otherwise. A user gets no error from a
    // tool, so the fixed text stands for what the page shows when it holds its order back.
    return async (way) => {
      if (way === 'user') return orderAsUser() || 'shown as under way'
      const order = () => call(tool, args)
      // The operation gets a new id per order, so two orders by the assistant count as two
      // separate wishes and not as one that is repeated.
      const ordered = way === 'agent' ? order() : withGenerationOperation({ id: randomUUID(), inputHash: 'hash', ordinal: 0 }, order)
      // A refusal becomes its message instead of a rejection, which lets the matrix go on and
      // check what the message advises.
      return ordered.then(
        () => true as const,
        (error: Error) => error.message,
      )
    }
  }
  const things: Record<string, Order> = {
    'the picture of an asset': orderOf(
      'submit_image_generation',
      { projectId, worldId, targetAsset: { kind: 'character_sheet', entityId: characterId } },
      () => {
        // The page decides from the World's picture runs, keyed by asset identity. This is how it
        // learns of a picture that an agent ordered and that no canvas window shows.
        const runs = store.worlds.listWorldAssetPictureRuns(worldId)
        const surroundings = {
          ...{ scriptWindowId: 'script', windows: canvas().windows, bundle: store.worlds.getWorld(worldId) },
          generations: new Map(runs.map((run) => [getWorldAssetIdentity({ ...run })!, run.state])),
        }
        const isDue = listDueAssetImages([createSampleAsset({ id: 'ann', name: 'Ann' })], surroundings).length > 0
        const asset = { worldId, entityType: 'character', entityId: characterId } as const
        // The run is stored only if the asset was due. That state is what the next order, by
        // whichever way, has to find.
        if (isDue)
          store.worlds.upsertWorldAssetGenerationState({ ...asset, sourceProjectId: projectId, sourceWindowId: 'script', state: newRun() })
        return isDue
      },
    ),
    'a free picture': orderOf('submit_image_generation', { projectId, canvasWindowId: 'picture', prompt: 'A lamp' }, () => {
      const isFree = !isGenerationRunning(film.node('picture').data)
      if (isFree)
        saveWindows(({ windows }) =>
          windows.map((node) => (node.id === 'picture' ? { ...node, data: { ...node.data, ...newRun() } } : node)),
        )
      return isFree
    }),
    'a clip': orderOf('submit_video_generation', { shotId: shotIds[0], prompt: 'Up' }, () => {
      // `queueShotVideos` decides for itself whether the shot may be queued, so its decision is
      // read from the node: a changed run id means that it queued one, and the same id means that
      // it left the node alone.
      const windowId = episodeIds(episodeId).video(shotIds[0])
      const before = film.node(windowId).data.generationRunId
      saveWindows((document) => queueShotVideos(document, [windowId], undefined).windows)
      return film.node(windowId).data.generationRunId !== before
    }),
  }
  return { things, calls }
}

/**
 * A second order passes if it names a place where the first can be followed: one of these three
 * tools, or the page's own text for the user.
 */
const ADVICE = /shown as under way|get_generation_tasks|get_world|get_canvas_document/

test.each(['the picture of an asset', 'a free picture', 'a clip'])(
  'while one way has %s made no other buys it, and each is told how to follow it',
  async (thing) => {
    // Rows are collected for all nine pairs and compared at the end, so a failure shows the whole
    // table and not just the first bad pair.
    const outcomes: unknown[] = []
    for (const first of WAYS) {
      for (const second of WAYS) {
        const { things, calls } = await openFilm()
        // The elements are awaited from left to right, so the second order starts once the first
        // has been accepted, while its call is still unanswered.
        const told = [await things[thing]!(first), await things[thing]!(second)]
        await settle()
        // A user's order only queues a run here and never reaches `calls`, so it is added by hand.
        // User then agent gives 0 + 1 + 0 = 1, and agent then user gives 1 + 0 + 0 = 1. Had the
        // user been let through after the agent, it would be 1 + 0 + 1 = 2.
        const bought = calls.length + Number(first === 'user') + Number(second === 'user' && told[1] === true)
        // Without advice the answer itself goes into the row, so that a failure shows it. A second
        // order that went through puts true here as well; then the count of 2 is what fails.
        outcomes.push([first, second, told[0], ADVICE.test(String(told[1])) || told[1], bought])
      }
    }
    expect(outcomes).toEqual(WAYS.flatMap((first) => WAYS.map((second) => [first, second, true, true, 1])))
  },
)

// Two requests share a call only while it runs or when they name the same run. A finished prompt
// may be composed anew, and a task of the user's on the canvas blocks requests for that shot of
// that script.
test('a prompt is composed once for all who ask for it at the same time, and not while the user has it composed', async () => {
  const { store, call, calls, createFilm } = await openTestTools()
  const { projectId, canvas } = await createFilm()
  store.settings.setActiveProjectId(projectId)
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: 'Gulls rise' })])
  const sourceScriptShotId = script.shots[0]!.id
  const compose = (args: object = { sourceScriptShotId }, sourceScript: object = script) =>
    call('optimize_video_prompt', { prompt: 'Up', sourceScript, ...args })
  // Both start before either is awaited, so they overlap. One `succeed` then has to answer both.
  const answers = [compose(), compose()]
  await expect.poll(() => calls.length).toBe(1)
  calls[0]!.succeed()
  expect(await Promise.all(answers)).toMatchObject([{ prompt: 'Better' }, { prompt: 'Better' }])
  // The same shot is bought a second time, as the first composition is over and this request has a
  // run id of its own.
  const earlier = compose({ sourceScriptShotId, runId: 'earlier' })
  await expect.poll(() => calls.length).toBe(2)
  calls[1]!.succeed()
  await earlier

  // From here on the canvas shows the user composing this shot, under a run id that none of the
  // requests below uses.
  const data = { script, promptCompositionTasks: { [sourceScriptShotId]: { runId: 'run', sourceSignature: '' } } }
  store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows: [createSampleWindow({ id: 'script', type: 'script', data })] })
  // The shot is recognised by its id as well as by its index, and bringing a run id of one's own
  // doesn't get round the user's task.
  for (const args of [{ sourceScriptShotId }, { sourceScriptShotIndex: 1 }, { sourceScriptShotId, runId: 'mine' }])
    await expect(compose(args)).rejects.toThrow('get_canvas_document shows it in node script')
  // Run `earlier` has finished, so asking for it again returns its answer despite the user's task,
  // and the count stays at 2.
  expect(await compose({ sourceScriptShotId, runId: 'earlier' })).toMatchObject({ prompt: 'Better' })
  expect(calls).toHaveLength(2)

  // The first shot of another script has the same id.
  const other = compose(undefined, createSampleScript([createSampleShot({ index: 1, visualDescription: 'The lamp goes out' })]))
  // A third call goes out although the canvas still has a task under this shot id. The id alone
  // therefore doesn't tell which shot is meant; the script counts, too.
  await expect.poll(() => calls.length).toBe(3)
  calls[2]!.succeed()
  await other
})

// Covers eight of the nine pairs. `join()` turns a pair into text such as `user,user`, which is
// the one left out.
test.each(WAYS.flatMap((first) => WAYS.map((second) => [first, second])).filter((ways) => ways.join() !== 'user,user'))(
  'a prompt that the %s has composed is paid for once when the %s wants it, too',
  async (first, second) => {
    const { store, services, call, calls, createFilm } = await openTestTools()
    const { projectId, canvas } = await createFilm()
    store.settings.setActiveProjectId(projectId)
    const sourceScript = createSampleScript([1, 2].map((index) => createSampleShot({ index })))
    const shotId = sourceScript.shots[0]!.id
    const order = { prompt: 'Up', sourceScript, sourceScriptShotId: shotId }

    function compose(way: Way | undefined) {
      const orderByTool = () => call('optimize_video_prompt', order)
      if (way === 'agent') return orderByTool()
      if (way === 'assistant') return withGenerationOperation({ id: randomUUID(), inputHash: 'hash', ordinal: 0 }, orderByTool)
      // As the storyboard does.
      const known = services.capabilityService.findPromptRuns({ sourceScript, shotIds: [shotId] })[shotId]
      // If a run for this shot is already known, the user takes over its id and asks only to
      // resume it, with an empty prompt. Otherwise the user starts a run of their own with the
      // full order.
      const runId = known ?? 'of-the-user'
      const data = { script: sourceScript, promptCompositionTasks: { [shotId]: { runId, sourceSignature: '' } } }
      // The task is saved before the request is sent, so an agent that asks afterwards finds it on
      // the canvas.
      store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows: [createSampleWindow({ id: 'script', type: 'script', data })] })
      const request = known ? { prompt: '', resume: true } : { ...order, billingPurpose: 'script_shot_regeneration' as const }
      return services.capabilityService.optimizeVideoPrompt({ ...request, runId })
    }

    const made = compose(first)
    await expect.poll(() => calls.length).toBe(1)
    // The handler is attached at once because a refusal can arrive during `settle`, where it would
    // otherwise count as an unhandled rejection.
    const told = compose(second).catch((error: Error) => error.message)
    await settle()
    // The first one asks again while its call is open. After a user has joined, the canvas holds
    // the user's task, and this repeat must still get the shared answer and not a refusal.
    const askedAgain = first === 'user' ? undefined : compose(first)
    await settle()
    calls[0]!.succeed()
    expect(await made).toMatchObject({ prompt: 'Better' })
    if (askedAgain) expect(await askedAgain).toEqual(await made)
    // A user who was first makes the others look at the canvas. In the other cases the second gets
    // the very answer that the first one paid for.
    expect(await told).toEqual(first === 'user' ? expect.stringContaining('get_canvas_document shows it') : await made)
    expect(calls).toHaveLength(1)
  },
)

// Neither order carries an `operationId`, so two equal ones count as one wish. Giving a new id is
// how a caller says that another picture is wanted.
test('of two orders at once for one asset, or for the same free picture, one is paid for, and another only when it is wanted', async () => {
  const { call, calls, createFilm } = await openTestTools()
  const { projectId, worldId, characterId: entityId } = await createFilm('Dawn', false)
  const orders = [
    { projectId, worldId, targetAsset: { kind: 'character_sheet', entityId } },
    { projectId, prompt: 'A lamp' },
  ]
  for (const order of orders) {
    // Calls add up over both orders, so the check is relative to the count at the start of each
    // round.
    const before = calls.length
    const both = await Promise.allSettled([1, 2].map(() => call('submit_image_generation', order)))
    // Sorted because it doesn't matter which of the two wins, only that one does.
    expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
    await settle()
    expect(calls).toHaveLength(before + 1)
    // This has to resolve: the first picture is still unanswered, yet the new `operationId` lets
    // another through. The count in the id keeps it different for each order.
    await call('submit_image_generation', { ...order, operationId: `another-${before}` })
  }
  // An `operationId` for the batch doesn't excuse a duplicate inside it.
  const twice = { items: [orders[0], orders[0]], operationId: 'both' }
  await expect(call('submit_image_generation_batch', twice)).rejects.toThrow("same asset's picture twice")
})

test("an agent's picture that is paid for and still to be fetched is not bought for the script", async () => {
  const { store, createFilm } = await openTestTools()
  const { worldId, characterId: entityId } = await createFilm('Dawn', false)
  const generationSource = { worldId, worldAssetTarget: { kind: 'character_sheet', entityId } }
  const receipt = store.tasks.createGenerationTask('task', 'image', { generationMode: 'local_byok', generationSource })
  store.tasks.setGenerationTaskProviderTaskId('task', `media-image-${randomUUID()}`)
  // Lists what the script would buy, with no canvas windows at all, so only the World's runs can
  // hold the picture back.
  const listDue = () => {
    const generations = new Map(
      store.worlds.listWorldAssetPictureRuns(worldId).map((run) => [getWorldAssetIdentity({ ...run })!, run.state]),
    )
    const surroundings = { scriptWindowId: 'script', windows: [], bundle: store.worlds.getWorld(worldId), generations }
    return listDueAssetImages([createSampleAsset({ id: 'ann', name: 'Ann' })], surroundings)
  }
  // A task that ends with this error still counts as under way for the asset, so nothing is due.
  // With any other text, as in the next step, the picture is given up and is due again.
  store.tasks.settleGenerationTaskForExecution('task', receipt, { error: CLOUD_TASK_RECOVERY_REQUIRED })
  expect(listDue()).toEqual([])
  store.tasks.settleGenerationTaskForExecution('task', receipt, { error: 'The provider has lost it.' })
  expect(listDue()).toHaveLength(1)
})

// Whoever comes second must not cause a second call: the user's request shares the agent's
// picture, while the agent is refused with a message that names the asset.
test.each(['agent', 'user'] as const)(
  "an asset's picture that user and agent order within the same second is paid for once, whoever is first (%s)",
  async (first) => {
    const { store, call, calls, ask, createFilm } = await openTestTools()
    const { projectId, worldId, episodeId, characterId: entityId, canvas } = await createFilm('Dawn', false)
    store.settings.setActiveProjectId(projectId)
    await call('sync_episode_to_canvas', { projectId, episodeId })
    // What the window has stored by the time that it orders. The World hears of it later.
    const run = { ...createNewRunPatch('of-the-user', new Date().toISOString()), prompt: 'Ann', scriptAssetBinding: {} }
    const data = { ...run, status: 'generating', targetAsset: { kind: 'character_sheet', entityId } }
    const orderAsAgent = () => call('submit_image_generation', { projectId, worldId, targetAsset: { kind: 'character_sheet', entityId } })
    const orderAsUser = () => {
      // The window is saved before the request, with the same window id and run id, so an agent
      // that orders next can find the user's run there.
      const windows = [...canvas().windows, createSampleWindow({ id: 'ann', type: 'image-generation', data })]
      store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows })
      return ask('generateImage', { prompt: 'Ann', windowId: 'ann', runId: 'of-the-user', generationMode: 'local_byok' })
    }

    if (first === 'agent') await orderAsAgent()
    // Not awaited yet, since it can't finish before `calls[0]` succeeds below.
    const ofUser = orderAsUser()
    await settle()
    if (first === 'user') await expect(orderAsAgent()).rejects.toThrow('The user is already having the picture of Ann made')
    expect(calls).toHaveLength(1)
    calls[0]!.succeed()
    const { blobHash, generationSource } = (await ofUser) as GeneratedImageAsset
    // Counted again after the result has arrived, to catch a purchase that would only follow the
    // first answer.
    expect(calls).toHaveLength(1)

    const asset = { worldId, kind: 'character', entityId, name: 'Ann', blobHash, generationSource } as const
    store.generatedWorldAssets.materializeGeneratedWorldAsset({
      ...asset,
      imageVersion: { source: 'generated', generationPrompt: 'Of the user' },
    })
    // Matching an array also checks its length. The asset thus ends up with exactly one version,
    // the current one, even when both agent and user wanted it.
    expect(store.worlds.getWorld(worldId)?.assetImageVersions).toMatchObject([{ blobHash, isCurrent: true }])
  },
)

test.each(['image', 'video'] as const)(
  'the %s of a node that an agent orders right before the user does, whose window covers that order, is paid for once',
  async (kind) => {
    const { store, call, calls, ask, createFilm, storeClip } = await openTestTools()
    const { projectId, episodeId, shotIds, canvas } = await createFilm()
    store.settings.setActiveProjectId(projectId)
    await call('sync_episode_to_canvas', { projectId, episodeId })
    const windowId = kind === 'image' ? 'picture' : episodeIds(episodeId).video(shotIds[0])
    const saveWindows = (windows: CanvasWindow[]) => store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows })
    // Added in both cases but ordered only for the image; the video case uses the shot's own node.
    saveWindows([...canvas().windows, createSampleWindow({ id: 'picture', type: 'image-generation', data: {} })])
    const target = kind === 'image' ? { projectId, canvasWindowId: windowId } : { shotId: shotIds[0] }
    await call(`submit_${kind}_generation`, { ...target, prompt: 'Up' })
    await settle()
    const run = { ...createNewRunPatch('of-the-user', new Date().toISOString()), status: 'generating' }
    // The user's run is spread last, so it replaces the agent's run id in the node. The agent's
    // order can then no longer be recognised from the node's data, and the user's request must
    // still join it.
    saveWindows(canvas().windows.map((node) => (node.id === windowId ? { ...node, data: { ...node.data, ...run } } : node)))
    const request = { prompt: 'Up', windowId, runId: 'of-the-user', generationMode: 'local_byok' }
    const ofUser = ask(kind === 'image' ? 'generateImage' : 'generateVideo', request)
    await settle()
    expect(calls).toHaveLength(1)
    const result = await storeClip('red')
    calls[0]!.succeed(result)
    expect(await ofUser).toMatchObject({ blobHash: result.blobHash })
    expect(calls).toHaveLength(1)
    // The one result goes to the user's run and isn't also filed as a version of the node.
    expect(store.mediaVersions.listCanvasMediaVersions(projectId, windowId)).toEqual([])
  },
)

test('the picture that a user has queued is made also when an agent has another one made meanwhile', async () => {
  const { store, call, calls, ask, createFilm } = await openTestTools()
  const { projectId, worldId, episodeId, characterId: entityId, canvas } = await createFilm('Dawn', false)
  store.settings.setActiveProjectId(projectId)
  await call('sync_episode_to_canvas', { projectId, episodeId })
  // A minute before the agent's order, and the run isn't marked as generating. In the test of
  // orders within the same second one call serves both; here the user's wish is the older one and
  // gets a picture of its own.
  const queuedAt = new Date(Date.now() - 60_000).toISOString()
  const data = { ...createNewRunPatch('of-the-user', queuedAt), prompt: 'Ann', scriptAssetBinding: {}, targetAsset: { entityId } }
  store.canvas.saveCanvasDocument(projectId, {
    ...canvas(),
    windows: [...canvas().windows, createSampleWindow({ id: 'ann', type: 'image-generation', data })],
  })
  const order = { projectId, worldId, targetAsset: { kind: 'character_sheet', entityId } }
  // The queued run alone is enough to turn a plain order away, and the message says how to insist.
  await expect(call('submit_image_generation', order)).rejects.toThrow('with a new operationId')
  await call('submit_image_generation', { ...order, operationId: 'another' })
  // Nobody answers this call, so its promise is left alone and only the number of calls is
  // checked.
  void ask('generateImage', { prompt: 'Ann', windowId: 'ann', runId: 'of-the-user', generationMode: 'local_byok' })
  await expect.poll(() => calls.length).toBe(2)
})

// With room for one call at a time, a user who waits for a picture must not take up the place that
// the picture itself or the orders around it need.
test("an agent's next look of a person isn't held up by a user who waits for that agent's first", async () => {
  const { store, call, calls, ask, createFilm } = await openTestTools({ concurrency: 1 })
  const { projectId, worldId, episodeId, sceneId, characterId, canvas } = await createFilm('Dawn', false)
  store.settings.setActiveProjectId(projectId)
  await call('sync_episode_to_canvas', { projectId, episodeId })
  const old = await call('create_character', { worldId, name: 'Ann·old', gender: 'female', visualDescription: 'White hair' })
  const orderOf = (kind: string, entityId: string) => ({ projectId, worldId, targetAsset: { kind, entityId } })
  // The scene's picture is ordered first, so both pictures of Ann are still waiting when the user
  // comes in.
  await call('submit_image_generation', orderOf('scene_ref', sceneId))
  for (const entityId of [old.id, characterId]) await call('submit_image_generation', orderOf('character_sheet', entityId))

  const now = new Date().toISOString()
  // The same run goes into the window and into the World, so both show the user at work on the
  // asset that the agent has already ordered.
  const run = {
    ...createNewRunPatch('of-the-user', now),
    prompt: 'Ann',
    scriptAssetBinding: {},
    status: 'generating',
    startedAt: now,
  } as const
  const data = { ...run, targetAsset: { kind: 'character_sheet', entityId: characterId } }
  const windows = [...canvas().windows, createSampleWindow({ id: 'ann', type: 'image-generation', data })]
  store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows })
  const ofUser = ask('generateImage', { prompt: 'Ann', windowId: 'ann', runId: 'of-the-user', generationMode: 'local_byok' })
  const asset = { worldId, entityType: 'character', entityId: characterId } as const
  store.worlds.upsertWorldAssetGenerationState({ ...asset, sourceProjectId: projectId, sourceWindowId: 'ann', state: run })
  // The count has to be exactly 1, then 2, then 3, as each success makes room for the next call.
  // If the waiting ones blocked each other, the poll would run out of time.
  for (const made of [1, 2, 3]) {
    await expect.poll(() => calls.length).toBe(made)
    calls[made - 1]!.succeed()
  }
  expect(await ofUser).toMatchObject({ blobHash: expect.any(String) })
  // One scene and two looks of Ann make three; the user's picture is one of these and adds no
  // fourth.
  expect(calls).toHaveLength(3)
})
