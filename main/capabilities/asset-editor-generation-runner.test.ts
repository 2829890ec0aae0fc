import { afterEach, expect, test, vi } from 'vitest'
import { stoppedImageGenerationPatch } from '#schema/canvas/generation-state/index'
import type { JsonRecord } from '#schema/record-reading'
import type { WorkspaceFolderState } from '../shell/services'
import { addTestBlob, openTestStore } from '../store/test-store'
import { openTestCapabilities, settle } from './test-capabilities'

afterEach(() => void vi.useRealTimers())

/** A character for which the editor has queued an image. */
function queueImage(state: JsonRecord = {}, generationMode = 'local_byok') {
  const store = openTestStore()
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  const entityId = store.worlds.createCharacter(worldId, { name: 'Ann' }).id
  const request = {
    prompt: 'Ann',
    runId: 'run',
    generationMode,
    generationSource: { assetEditorTarget: { worldId, entityId, kind: 'character' } },
  }
  const write = (written: JsonRecord) =>
    store.worlds.upsertWorldAssetGenerationState({
      worldId,
      entityId,
      entityType: 'character',
      sourceProjectId: null,
      sourceWindowId: null,
      state: written,
    })
  write({
    status: 'queued',
    queuedAt: new Date(Date.now() + 1000).toISOString(),
    generationRunId: 'run',
    assetEditorRequest: request,
    ...state,
  })
  return {
    store,
    request,
    write,
    state: () => store.worlds.listWorldAssetGenerationStates(worldId)[0]!.state,
    images: () => store.worlds.getWorld(worldId)!.assetImageVersions,
  }
}

const EARLIER = { status: 'generating', queuedAt: '2024-05-01T08:00:00.000Z', startedAt: '2024-05-01T08:00:01.000Z' }
const POLLING = { ...EARLIER, generationTaskId: 'task', generationProvider: 'kie', generationPollAttempt: 40, generationStage: 'polling' }

test('the image is attached once, and the state follows stages that go back and forth', async () => {
  const { store, request, state, images } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  const outcome = ask('generateImage', request)
  await settle()
  calls[0]!.emit({ stage: 'waiting_for_capacity', taskId: 'task', pollAttempt: 1 })
  calls[0]!.emit({ stage: 'polling', pollAttempt: 2 })
  expect(state()).toMatchObject({ status: 'generating', generationStage: 'polling', generationTaskId: 'task' })
  calls[0]!.succeed()
  expect(await ask('generateImage', request)).toEqual(await outcome)
  await ask('generateImage', request)
  expect([state().status, images().length, calls.length]).toEqual(['complete', 1, 1])
})

test.each([
  { deleted: 'World', isStopped: false },
  { deleted: 'World', isStopped: true },
  { deleted: 'asset', isStopped: false },
])('an image that comes while its $deleted is deleted is attached once that is back, stopped before: $isStopped', async (given) => {
  const { deleted, isStopped } = given
  const { store, request, write, state, images } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  const outcome = ask('generateImage', request)
  await settle()
  if (isStopped) write({ ...state(), ...stoppedImageGenerationPatch(state()) })
  const { worldId, entityId } = request.generationSource.assetEditorTarget
  const bundle = store.worlds.getWorld(worldId)!
  const remove = () => store.worldAssetDeletion.deleteWorldAssetsWithSnapshot({ worldId, assets: [{ kind: 'character', entityId }] })
  const deletion = deleted === 'asset' && remove().snapshot
  if (!deletion) store.worldArchive.archiveWorld(worldId)
  calls[0]!.succeed()
  await outcome.catch(() => {})
  if (deletion) store.worldAssetDeletion.restoreWorldAssetsFromRecycleBin(deletion)
  else store.worldArchive.restoreArchivedWorldFromRecycleBin(bundle)
  await settle()
  expect([state().status, images().length, calls.length]).toEqual(['complete', 1, 1])
})

test('an image that the user stopped waiting for is fetched after a restart, not bought again', async () => {
  const { store, request, state, write, images } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  void ask('generateImage', request)
  await settle()
  const taskId = 'media-image-0c5d4a52-8f5e-4d0e-9a52-2f6f2f1f7c11'
  calls[0]!.emit({ stage: 'submitted', taskId, provider: 'openrouter' })
  write({ ...state(), ...stoppedImageGenerationPatch(state()) })
  const restarted = openTestCapabilities({ store })
  await settle()
  expect(restarted.calls).toMatchObject([{ request: { resumeTaskId: taskId } }])
  restarted.calls[0]!.succeed()
  await settle()
  expect([state().status, images().length]).toEqual(['complete', 1])
})

test.each([
  { end: 'has failed', told: { providerStatus: 'failed' }, isAsked: false },
  { end: 'can’t be reached', told: {}, isAsked: true },
])('a stopped image that $end is asked for at the next start: $isAsked', async ({ told, isAsked }) => {
  const { store, request, state, write } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  void ask('generateImage', request)
  await settle()
  calls[0]!.emit({ stage: 'submitted', taskId: 'media-image-0c5d4a52-8f5e-4d0e-9a52-2f6f2f1f7c11', provider: 'openrouter' })
  write({ ...state(), ...stoppedImageGenerationPatch(state()) })
  const [second] = await restart()
  second!.emit({ stage: 'polling', ...told })
  second!.fail(new Error('No image'))
  await settle()
  expect(await restart()).toHaveLength(isAsked ? 1 : 0)

  async function restart() {
    const restarted = openTestCapabilities({ store })
    await settle()
    return restarted.calls
  }
})

test('an asset that stays deleted has its World read for it only when it may be back', async () => {
  const { store, request } = queueImage()
  const { worldId, entityId } = request.generationSource.assetEditorTarget
  const other = store.worlds.createCharacter(worldId, { name: 'Ben' }).id
  const { ask, calls } = openTestCapabilities({ store })
  const outcome = ask('generateImage', request)
  await settle()
  store.worldAssetDeletion.deleteWorldAssetsWithSnapshot({ worldId, assets: [{ kind: 'character', entityId }] })
  calls[0]!.succeed()
  await outcome
  const readWorld = vi.spyOn(store.worlds, 'getWorld')
  store.worlds.updateCharacter(other, { name: 'Bea' })
  expect(readWorld).not.toHaveBeenCalled()
})

test.each(['made', 'stopped'])("a changed look waits for the person's picture, and is drawn from it: %s", async (end) => {
  const { store, request, write, state: stateOf, images } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  const { worldId } = request.generationSource.assetEditorTarget
  const { id: entityId } = store.worlds.createCharacter(worldId, { name: 'Ann·cropped curls' })
  const state = { status: 'queued', queuedAt: new Date().toISOString(), generationRunId: 'curls' }
  store.worlds.upsertWorldAssetGenerationState({
    ...{ worldId, entityId, entityType: 'character', state },
    ...{ sourceProjectId: null, sourceWindowId: null },
  })
  void ask('generateImage', request)
  const target = { worldId, entityId, kind: 'character' }
  const look = ask('generateImage', { ...request, runId: 'curls', generationSource: { assetEditorTarget: target } })
  await settle()
  expect(calls).toHaveLength(1)
  if (end === 'stopped') {
    write({ ...stateOf(), ...stoppedImageGenerationPatch(stateOf(), new Date(Date.now() + 1).toISOString()) })
    expect(await look).toContain('was not generated')
    return expect(calls).toHaveLength(1)
  }
  calls[0]!.succeed()
  await expect.poll(() => calls).toHaveLength(2)
  expect(calls[1]!.request.referenceImages).toMatchObject([{ blobHash: images()[0]?.blobHash, referenceName: 'Ann' }])
})

test.each(['the project was left', 'its node was deleted'])(
  "a look does not wait for one on a project's canvas after %s",
  async (after) => {
    const { store, request } = queueImage()
    const { ask, calls } = openTestCapabilities({ store })
    const { worldId } = request.generationSource.assetEditorTarget
    const { id: entityId } = store.worlds.createCharacter(worldId, { name: 'Ann·cropped curls' })
    const { id: sourceProjectId } = store.projects.createProject('Harbour')
    const state = { status: 'generating', startedAt: '2024-05-01T08:00:00.000Z' }
    const node = { id: 'look', type: 'world-asset', data: { worldId, entityId, imageGeneration: state } }
    store.canvas.saveCanvasDocument(sourceProjectId, { windows: [node] })
    store.settings.setActiveProjectId(sourceProjectId)
    store.worlds.upsertWorldAssetGenerationState({
      ...{ worldId, entityId, entityType: 'character', state },
      ...{ sourceProjectId, sourceWindowId: 'look' },
    })
    void ask('generateImage', request)
    await settle()
    expect(calls).toHaveLength(0)
    if (after === 'the project was left') store.settings.setActiveProjectId(null)
    else store.canvas.saveCanvasDocument(sourceProjectId, { windows: [] })
    await expect.poll(() => calls).toHaveLength(1)
  },
)

test('a run that a newer one has superseded leaves the state to that, and its picture only joins the history', async () => {
  const { store, request, write, state, images } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  const outcome = ask('generateImage', request)
  await settle()
  const newer = write({ status: 'queued', queuedAt: '2999-01-01T00:00:00.000Z', generationRunId: 'newer' }).state
  calls[0]!.succeed()
  await outcome
  expect(await ask('generateImage', request)).toBe('Asset generation was superseded before submission.')
  expect(state()).toEqual(newer)
  expect(images()).toMatchObject([{ isCurrent: false }])
})

test.each([
  { comes: 'before the next one', steps: ['stopped one', 'next one'], shown: 'Ann in red' },
  { comes: 'after the next one', steps: ['next one', 'stopped one'], shown: 'Ann in red' },
  { comes: 'after the next one has failed', steps: ['failure', 'stopped one'], shown: undefined },
  { comes: 'while its asset is deleted', steps: ['next one', 'deletion', 'stopped one', 'return'], shown: 'Ann in red' },
] as const)('a picture that was stopped, and another one ordered, joins the history when it comes $comes', async ({ steps, shown }) => {
  const { store, request, write, state, images } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  void ask('generateImage', request)
  await settle()
  write({ ...state(), ...stoppedImageGenerationPatch(state()) })
  const next = { ...request, runId: 'next', prompt: 'Ann in red' }
  write({ status: 'queued', queuedAt: new Date(Date.now() + 2000).toISOString(), generationRunId: 'next', assetEditorRequest: next })
  void ask('generateImage', next)
  await settle()
  const { worldId, entityId } = request.generationSource.assetEditorTarget
  const remove = () => store.worldAssetDeletion.deleteWorldAssetsWithSnapshot({ worldId, assets: [{ kind: 'character', entityId }] })
  let deleted: ReturnType<typeof remove> | undefined
  const happen = {
    'stopped one': () => calls[0]!.succeed(),
    'next one': () => calls[1]!.succeed({ blobHash: addTestBlob(store, 'red'), mimeType: 'image/png', sizeBytes: 3 }),
    failure: () => calls[1]!.fail(new Error('Refused')),
    deletion: () => void (deleted = remove()),
    return: () => store.worldAssetDeletion.restoreWorldAssetsFromRecycleBin(deleted!.snapshot),
  }
  for (const step of steps) {
    happen[step]()
    await settle()
  }
  expect(images().find(({ isCurrent }) => isCurrent)?.generationPrompt).toBe(shown)
  expect(images().filter(({ isCurrent }) => !isCurrent)).toMatchObject([{ generationPrompt: 'Ann' }])
  expect(state()).toMatchObject({ generationRunId: 'next', status: shown ? 'complete' : 'failed' })
})

test('a stopped run is not failed by the end of its cancelled task', async () => {
  const { store, request, write, state } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  const outcome = ask('generateImage', request)
  await settle()
  write({ ...state(), ...stoppedImageGenerationPatch(state(), '2999-01-01T00:00:00.000Z') })
  calls[0]!.fail(new Error('The task was cancelled.'))
  await outcome
  expect(state().status).toBe('idle')
})

test('a run that is stopped before it starts is never submitted', async () => {
  const { store, request, write, state } = queueImage()
  const { ask, calls } = openTestCapabilities({ store })
  write({ ...state(), ...stoppedImageGenerationPatch(state(), EARLIER.startedAt) })
  void ask('generateImage', request)
  await settle()
  expect([state().status, calls.length]).toEqual(['idle', 0])
})

test('a cancelled sign-in fails the asset', async () => {
  const { store, request, state } = queueImage({}, 'cloud')
  const { ask, signIn } = openTestCapabilities({ store })
  const outcome = ask('generateImage', request)
  await settle()
  expect(state().status).toBe('queued')
  signIn.reject(new Error('Cloud generation login was canceled.'))
  await outcome
  expect(state()).toMatchObject({ status: 'failed', generationError: 'Cloud generation login was canceled.' })
})

test('after a restart the task is followed once the folder is scanned, and again after being offline', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { store, state, images } = queueImage(POLLING)
  const folder: WorkspaceFolderState = { status: 'ready', rootPath: '/', initializing: true, writable: false }
  const subscribe = vi.fn((_listener: (state: WorkspaceFolderState) => void) => () => {})
  const { calls } = openTestCapabilities({ store, workspaceFolder: { getState: () => folder, subscribe } })
  await settle()
  expect(calls).toEqual([])
  subscribe.mock.calls[0]![0](Object.assign(folder, { initializing: false, writable: true }))
  await settle()
  calls[0]!.fail(new TypeError('fetch failed'))
  await settle()
  expect(state().status).toBe('generating')

  vi.advanceTimersByTime(30_000)
  await settle()
  calls[1]!.succeed()
  await settle()
  expect(calls.map(({ name }) => name)).toEqual(['kieImage.resumeImageTask', 'kieImage.resumeImageTask'])
  expect([state().status, images().length]).toEqual(['complete', 1])
})

test.each([
  { generationMode: 'cloud', lost: 'polling', resumed: 'cloud.generateImage' },
  { generationMode: 'local_byok', lost: 'polling', resumed: 'protocol.generateImage' },
  { generationMode: 'local_byok', lost: 'submitting', resumed: undefined },
] as const)(
  'a $generationMode task that is lost sight of while $lost is followed, not bought again',
  async ({ generationMode, lost, resumed }) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const { store, request, state } = queueImage({}, generationMode)
    store.setAccessContext('ann')
    const { ask, calls } = openTestCapabilities({ store })
    const outcome = ask('generateImage', request)
    await settle()
    const taskId = 'media-image-0c5d4a52-8f5e-4d0e-9a52-2f6f2f1f7c11'
    calls[0]!.emit({ stage: lost, taskId, provider: generationMode === 'cloud' ? 'cloud' : 'openrouter' })
    calls[0]!.fail(generationMode === 'cloud' ? { code: 'GENERATION_TASK_TIMEOUT' } : new TypeError('fetch failed'))
    await outcome
    expect(state()).toMatchObject(resumed ? { status: 'generating', generationStage: 'waiting_for_service' } : { status: 'failed' })

    vi.advanceTimersByTime(30_000)
    await settle()
    expect(calls[1]?.name).toBe(resumed)
    expect(calls[1]?.request ?? {}).toMatchObject(resumed ? { [generationMode === 'cloud' ? 'cloudTaskId' : 'resumeTaskId']: taskId } : {})
  },
)

test.each([
  { stored: EARLIER, mode: 'local_byok', expected: { status: 'failed', generationError: expect.stringContaining('before a recoverable') } },
  { stored: { ...POLLING, generationProvider: 'openai' }, mode: 'local_byok', expected: { status: 'failed' } },
  { stored: { ...POLLING, generationProvider: 'cloud' }, mode: 'cloud', expected: { status: 'generating' } },
])('signed out, recovery asks nobody about $stored', async ({ stored, mode, expected }) => {
  const { store, state } = queueImage(stored, mode)
  const { calls, requestSignIn } = openTestCapabilities({ store })
  await settle()
  expect(state()).toMatchObject(expected)
  expect([calls, requestSignIn.mock.calls]).toEqual([[], []])
})
