import { expect, test, vi } from 'vitest'
import { createResumeRunPatch, canFetchPaidResult } from '#schema/canvas/generation-state/index'
import { isOutdatedVideo } from '#schema/canvas/video-order/outdated-video'
import { toRecord } from '#schema/record-reading'
import type { Fault } from '../../../stand-ins/faults'
import { openTestCloud } from '../../cloud/test-cloud'
import { LocalStore } from '../../store'
import { requireCanvas } from '../canvas/project-canvas'
import { openTestTools } from '../test-tools'

/** An agent that has queued the first shot of a film in the cloud. */
async function submitShot(step: string, fault: Fault, times = 1) {
  const { cloud, store, provider, sent } = await openTestCloud()
  const { call, createFilm } = await openTestTools({ store, cloud: provider })
  const { projectId, shotIds, canvas } = await createFilm()
  const [shotId] = shotIds
  cloud.faults.at(step, fault, { times })
  const request = { projectId, shotId, prompt: 'Gulls rise', generationMode: 'cloud', resolution: '480p', durationSeconds: 4 }
  await call('submit_video_generation', request)
  const task = () => store.tasks.listGenerationTasks({ kind: 'video' })[0]!
  const until = (status: string) => vi.waitUntil(() => task().status === status)
  const node = () => canvas().windows.find(({ data }) => data.generationTaskId === task().id)!
  return { cloud, sent, call, task, until, node, origin: { projectId, shotId } }
}

test.for<[string, Fault, number]>([
  ['submit-video', { kind: 'cut', when: 'after' }, 1],
  ['poll', { kind: 'cut', when: 'before' }, 99],
  // The user has signed out.
  ['poll', { kind: 'fail', status: 401, body: { detail: { code: 'TOKEN_INVALID', message: 'The token is not valid.' } } }, 99],
])("an agent's video is bought once at its prepared price, and collected after the way to it was lost at %s", async (fault) => {
  const { cloud, sent, call, task, until, node, origin } = await submitShot(...fault)
  await until('failed')
  expect(sent('submit-video')[0]!.json.options).toMatchObject({ resolution: '480p', max_credits: 8 })
  expect(task().error).toContain('[CLOUD_TASK_RECOVERY_REQUIRED]')
  // The user may fetch it, too.
  expect(canFetchPaidResult(node().data)).toBe(true)
  expect(createResumeRunPatch(node().id, node().data)).toMatchObject({
    generationOwner: 'desktop_ui',
    generationTaskId: task().providerTaskId,
  })

  cloud.faults.clear()
  await call('list_generation_tasks')
  await until('completed')
  expect(task().result).toMatchObject({ durationSeconds: 4, generationSource: origin })
  expect(node().data).toMatchObject({ status: 'complete', videoBlobHash: task().result!.blobHash })
  expect(cloud.ledger.charges).toMatchObject([{ amount: 8 }])
})

test("an agent's picture of a character is collected for its World after the studio lost sight of it, and bought once", async () => {
  const { cloud, store, provider } = await openTestCloud()
  const { call, createFilm } = await openTestTools({ store, cloud: provider })
  const { projectId, worldId, characterId: entityId, canvas } = await createFilm()
  const targetAsset = { kind: 'character_sheet', entityId }
  cloud.faults.at('poll', { kind: 'cut', when: 'before' }, { times: 99 })
  await call('submit_image_generation', { projectId, worldId, targetAsset, prompt: 'Ann at dawn', generationMode: 'cloud' })
  const task = () => store.tasks.listGenerationTasks({ kind: 'image' })[0]!
  await vi.waitUntil(() => task().status === 'failed')

  cloud.faults.clear()
  await call('list_generation_tasks')
  await vi.waitUntil(() => task().status === 'completed')
  const { blobHash, savedWorldAsset } = task().result!
  expect(savedWorldAsset).toMatchObject({ worldId, entityId, blobHash })
  expect(store.worlds.getWorld(worldId)!.characterAssets).toMatchObject([{ blobHash }])
  expect(canvas().windows.find(({ data }) => data.generationTaskId === task().id)!.data).toMatchObject({
    status: 'complete',
    imageBlobHash: blobHash,
  })
  expect(cloud.ledger.charges).toHaveLength(1)
})

test('one whose submission never arrived is not bought behind its back', async () => {
  const { cloud, call, task, until } = await submitShot('submit-video', { kind: 'cut', when: 'before' })
  await until('failed')
  await call('list_generation_tasks')
  await until('failed')
  expect([task().error, cloud.ledger.charges]).toEqual([expect.stringContaining('[CLOUD_TASK_NOT_SUBMITTED]'), []])
})

test.each([
  { clip: { cloudModelId: 'gone', cloudResolution: '480p' }, order: {}, model: 'video-model-1', resolution: '480p' },
  {
    ...{ clip: { cloudModelId: 'video-model-1', cloudResolution: '480p' }, order: { durationSeconds: 20 } },
    ...{ model: 'video-model-seedance-2-5', resolution: '480p' },
  },
  { clip: { cloudModelId: 'gone', cloudResolution: '4K' }, order: {}, model: 'video-model-1', resolution: '720p' },
])("a clip whose model can't make it is made with another, as sharp as before where one can: $clip, $order", async (known) => {
  const { store, provider } = await openTestCloud()
  const { call, createFilm } = await openTestTools({ store, cloud: provider })
  const { projectId, episodeId, shotIds, canvas } = await createFilm()
  await call('sync_episode_to_canvas', { projectId, episodeId })
  const windows = canvas().windows.map((node) =>
    node.type === 'video-generation' ? { ...node, data: { ...node.data, ...known.clip } } : node,
  )
  store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows })
  const item = { projectId, shotId: shotIds[0], generationMode: 'cloud', ...known.order }
  const { items } = await call('preview_video_generation_batch', { items: [item] })
  expect(items).toMatchObject([{ modelId: known.model, resolution: known.resolution }])
})

/** A clip that the user wants small and then enhanced, which is cheaper than a large one. */
async function openSuperClip() {
  const { cloud, store, provider, sent } = await openTestCloud()
  const { call, createFilm } = await openTestTools({ store, cloud: provider })
  const { projectId, episodeId, shotIds, canvas } = await createFilm()
  await call('sync_episode_to_canvas', { projectId, episodeId })
  const clip = () => canvas().windows.find(({ type, data }) => type === 'video-generation' && data.shotId === shotIds[0])!
  const chosen = { generationMode: 'cloud', cloudModelId: 'video-model-1', cloudResolution: '1080p-super', cloudDurationSeconds: 4 }
  const data = { ...clip().data, ...chosen, videoDurationSource: 'manual' }
  const windows = canvas().windows.map((node) => (node.id === clip().id ? { ...node, data } : node))
  store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows })
  const order = async () => {
    const { id } = await call('submit_video_generation', { shotId: shotIds[0], generationMode: 'cloud' })
    await call('get_generation_tasks', { taskIds: [id], waitSeconds: 20 })
    await vi.waitUntil(() => !['queued', 'running'].includes(store.tasks.getGenerationTask(id)!.status))
    return store.tasks.getGenerationTask(id)!
  }
  const orders = () =>
    sent('submit-video').map(({ json }) => {
      const { target_kind, resolution, max_credits } = toRecord(json.options)
      return [target_kind, resolution, max_credits]
    })
  return { cloud, provider, store, sent, call, projectId, canvas, clip, order, orders, shotId: shotIds[0] }
}

test('a clip that is to be enhanced is made small and enhanced for an agent, too, at the price that was told', async () => {
  const { cloud, store, call, projectId, canvas, clip, order, orders, shotId } = await openSuperClip()
  const told = await call('preview_video_generation_batch', { items: [{ projectId, shotId, generationMode: 'cloud' }] })
  const task = await order()
  expect(orders()).toEqual([
    [undefined, '480p', 8],
    ['video_upscale', '1080p', 4],
  ])
  expect([told.cloud.requiredCredits, cloud.ledger.charges.reduce((sum, { amount }) => sum + amount, 0)]).toEqual([12, 12])
  const { data } = clip()
  expect(data).toMatchObject({ status: 'complete', cloudResolution: '1080p-super', superResolution: { phase: 'complete' } })
  expect([task.status, data.videoBlobHash]).toEqual(['completed', task.result?.blobHash])
  expect(isOutdatedVideo(clip(), { document: canvas(), world: null })).toBe(false)
  const versions = store.mediaVersions.listCanvasMediaVersions(projectId, clip().id)
  expect(versions.map(({ source }) => source).toSorted()).toEqual(['enhanced', 'generated'])
})

test('a small clip of an agent stays where its enhancement is refused, and says so', async () => {
  const { cloud, clip, order } = await openSuperClip()
  const body = { detail: { code: 'CLOUD_INSUFFICIENT_CREDITS', message: 'No credits.' } }
  cloud.faults.at('submit-video', { kind: 'fail', status: 402, body }, { skip: 1, times: 99 })
  const { status, result } = await order()
  expect([status, toRecord(result?.generationSource).enhancementError]).toEqual(['completed', expect.stringContaining('No credits.')])
  const plan = { phase: 'failed', targetResolution: '1080p' }
  expect(clip().data).toMatchObject({ status: 'complete', videoBlobHash: result?.blobHash, superResolution: plan })
  expect(cloud.ledger.charges).toMatchObject([{ amount: 8 }])
})

test.each([0, 1])('a clip whose way to the studio was cut in step %s is collected, and each step bought once', async (skip) => {
  const { cloud, store, call, clip, order } = await openSuperClip()
  cloud.faults.at('submit-video', { kind: 'cut', when: 'after' }, { skip, times: 1 })
  const { id } = await order()
  await call('list_generation_tasks')
  await vi.waitUntil(() => store.tasks.getGenerationTask(id)?.status === 'completed')
  expect(clip().data).toMatchObject({ superResolution: { phase: 'complete' }, cloudResolution: '1080p-super' })
  expect(cloud.ledger.charges).toMatchObject([{ amount: 8 }, { amount: 4 }])
})

test.each([
  { step: 'prepare', phase: 'complete', charges: [8, 4] },
  { step: 'submit-video', phase: 'failed', charges: [8] },
])(
  'a small clip that is paid for is no failure when the program ends at the $step of its enhancement',
  async ({ step, phase, charges }) => {
    const { cloud, provider, store, sent, call, clip, projectId, shotId } = await openSuperClip()
    cloud.faults.at(step, { kind: 'stall' }, { skip: 1 })
    const { id } = await call('submit_video_generation', { shotId, generationMode: 'cloud' })
    await vi.waitUntil(() => sent(step).length === 2)
    const small = clip().data.videoBlobHash

    const next = new LocalStore(store)
    next.setAccessContext(store.getAccessContext().userId)
    const tools = await openTestTools({ store: next, cloud: provider })
    await tools.call('list_generation_tasks')
    await vi.waitUntil(() => !['queued', 'running'].includes(next.tasks.getGenerationTask(id)!.status))
    const { status, result } = next.tasks.getGenerationTask(id)!
    const { data } = requireCanvas(next, projectId).document.windows.find((node) => node.id === clip().id)!
    expect(data).toMatchObject({ status: 'complete', videoBlobHash: result?.blobHash, superResolution: { phase } })
    const error = toRecord(result?.generationSource).enhancementError
    expect([status, result?.blobHash === small, error !== undefined]).toEqual(['completed', phase === 'failed', phase === 'failed'])
    expect(cloud.ledger.charges.map(({ amount }) => amount)).toEqual(charges)
  },
)

test('no video is ordered of a model that only enhances videos', async () => {
  const { store, provider } = await openTestCloud()
  const { call } = await openTestTools({ store, cloud: provider })
  const item = { prompt: 'Gulls rise', generationMode: 'cloud', resolution: '1080p', durationSeconds: 20 }
  const { blockers } = await call('preview_video_generation_batch', { items: [item] })
  expect(blockers).toMatchObject([{ code: 'MCP_VIDEO_MODEL_UNAVAILABLE' }])
})

test('the price that was prepared for a reference video is the one that the service quotes', async () => {
  const { cloud, store, provider, addClip } = await openTestCloud()
  const { call } = await openTestTools({ store, cloud: provider })
  const referenceMedia = [{ blobHash: await addClip(4), mediaKind: 'video' }]
  const request = { prompt: 'Gulls rise', generationMode: 'cloud', resolution: '480p', durationSeconds: 4, referenceMedia }
  const { id: taskId } = await call('generate_video', { ...request, modelId: 'video-model-seedance-2-5' })
  const { result } = await call('get_generation_task', { taskId })
  expect([result.generationSource.maxCredits, cloud.ledger.charges[0]!.amount]).toEqual([24, 24])
})

test('of a shot that names more than its model takes pictures of, the rest is told, and too many pictures of an agent are refused', async () => {
  const { store, provider, sent, addPicture } = await openTestCloud()
  const { call, createFilm } = await openTestTools({ store, cloud: provider })
  const { projectId, worldId, shotIds, characterId, canvas } = await createFilm()
  await call('attach_character_asset', { worldId, entityId: characterId, blobHash: await addPicture('Ann') })
  const things = ['lamp', 'rope', 'map', 'kettle', 'flag', 'drum', 'basket', 'oar', 'net', 'bell']
  const pictures: string[] = []
  for (const name of things) {
    const { id: entityId } = await call('create_prop', { worldId, name, visualDescription: `A small ${name}` })
    const blobHash = await addPicture(name)
    await call('attach_prop_asset', { worldId, entityId, blobHash })
    pictures.push(blobHash)
  }
  const prompt = `@Ann counts ${things.map((name) => `@${name}`).join(', ')}.`
  const order = { projectId, shotId: shotIds[0], prompt, generationMode: 'cloud', resolution: '480p' }
  const referenceMedia = pictures.map((blobHash) => ({ blobHash, mediaKind: 'image' }))
  await expect(call('submit_video_generation', { ...order, referenceMedia })).rejects.toThrow('GENERATION_IMAGE_REFERENCE_LIMIT_EXCEEDED')

  const { id: taskId, canvasWindowId } = await call('submit_video_generation', order)
  await call('get_generation_tasks', { taskIds: [taskId], waitSeconds: 20 })
  expect(sent('submit-video')).toHaveLength(1)
  const { reference_asset_ids: pictureIds, options } = sent('submit-video')[0]!.json
  expect(pictureIds).toHaveLength(9)
  expect(JSON.stringify(options)).toContain('net: A small net; bell: A small bell.')
  const clip = canvas().windows.find(({ id }) => id === canvasWindowId)
  expect(clip!.data.status).toBe('complete')
  expect(isOutdatedVideo(clip, { document: canvas(), world: store.worlds.getWorld(worldId) })).toBe(false)
})
