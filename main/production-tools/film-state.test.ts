import { expect, test, vi } from 'vitest'
import { toList, toRecord } from '#schema/record-reading'
import { addTestBlob } from '../store/test-store'
import { openTestStoryboard } from './canvas/test-storyboard'
import { describeFilm } from './film-state'
import { openTestTools } from './test-tools'

test('an agent changes a film by what it is told of it: cuts it, orders another take, which is as long as its prompt plans, and brings the first one back as it was cut', async () => {
  const { store, call, calls, createFilm, storeClip } = await openTestTools()
  const { projectId, episodeId, shotIds, node } = await createFilm()
  // Models make some frames more than they were asked for.
  const [red, blue] = [await storeClip('red', 8.04), await storeClip('blue', 8.04)]
  await call('update_shot', { shotId: shotIds[0], durationSeconds: 8 })
  await call('sync_episode_to_canvas', { projectId, episodeId, shotVideos: [{ shotId: shotIds[0], blobHash: red.blobHash }] })

  const film = toRecord(describeFilm(store, projectId))
  const [composition] = toList(film.compositions).map(toRecord)
  const [clip] = toList(composition?.clips).map(toRecord)
  expect(film).toMatchObject({
    episodes: [
      {
        id: episodeId,
        shots: [
          { id: shotIds[0], prompt: '@Ann climbs the stairs', clip: 'finished' },
          { dialogue: 'Ann: At last.', clip: 'missing' },
        ],
      },
    ],
    world: { characters: [{ name: 'Ann', visualDescription: 'A grey braid' }], scenes: [{ name: 'Lamp room' }] },
  })
  expect(clip).toMatchObject({ shotId: shotIds[0], durationSeconds: red.durationSeconds })
  expect(JSON.stringify(film).split(/A grey braid|Glass and brass/)).toHaveLength(3)
  const { windowId } = composition!
  const edit = { projectId, windowId, expectedRevision: film.canvasRevision, clips: [{ id: clip!.id, trimStart: 2, trimEnd: 6.5 }] }
  const { replaced: cut, revision } = await call('update_composition', edit)
  expect(cut).toEqual({ clips: [{ id: clip!.id, trimStart: 0, trimEnd: red.durationSeconds }] })

  const { id, replaced } = await call('submit_video_generation', { shotId: shotIds[0] })
  await expect.poll(() => calls.length).toBe(1)
  expect(calls[0]!.request).toMatchObject({ durationSeconds: 8, prompt: expect.stringContaining('climbs the stairs') })
  calls[0]!.succeed(blue)
  await call('get_generation_tasks', { taskIds: [id], waitSeconds: 20 })
  const clips = () => node(String(windowId)).data.clips
  expect(clips()).toMatchObject([{ blobHash: blue.blobHash, trimStart: 2, trimEnd: 6.5 }])

  const preview = async () => (await call('preview_video_generation_batch', { items: [{ shotId: shotIds[0] }] })).items[0].durationSeconds
  expect(await preview()).toBe(8)
  await call('sync_episode_to_canvas', { projectId, episodeId })
  expect(await preview()).toBe(8)
  await call('update_shot', { shotId: shotIds[0], durationSeconds: 9 })
  expect(await preview()).toBe(9)
  expect(await call('list_shots', { episodeId })).toMatchObject([{ clip: 'outdated' }, { clip: 'missing' }])

  await call('activate_canvas_media_version', { projectId, ...replaced })
  expect(clips()).toMatchObject([{ blobHash: red.blobHash, trimStart: 2, trimEnd: 6.5 }])
  const unknown = { projectId, windowId, expectedRevision: revision + 99, clips: [{ id: 'never-made' }] }
  await expect(call('update_composition', unknown)).rejects.toThrow('Give a new one its blobHash.')
})

test('the longer a film is, the less its agent is told of each shot', async () => {
  const describe = async (length: number) => {
    const frames = Array.from({ length }, (_, at) => ({
      visualDescription: `Gulls rise ${at + 1} times over the harbour, and the sea turns from grey to gold.`,
      lightingMood: 'Dawn',
    }))
    const { store, projectId, composeAll, generateVideos } = await openTestStoryboard(frames)
    composeAll(({ visualDescription }) => `${visualDescription} ${'The camera follows them. '.repeat(40)}`)
    await generateVideos()
    const film = toRecord(describeFilm(store, projectId))
    expect(JSON.stringify(film).length).toBeLessThan(7000)
    return toRecord(toList(film.episodes)[0])
  }
  const [short, long, longer, longest] = await Promise.all([3, 12, 35, 45].map(describe))
  expect(short?.shots).toMatchObject([{ prompt: expect.stringMatching(/^Gulls rise 1 .*follows/) }, {}, {}])
  expect(toList(long?.shots).at(-1)).toMatchObject({
    index: 12,
    clip: 'missing',
    rows: { 12: expect.stringContaining('Gulls rise 12 times') },
  })
  expect(JSON.stringify(long)).not.toContain('follows')
  expect(toList(longer?.shots).at(-1)).toMatchObject({ index: 35, clip: 'missing' })
  expect(JSON.stringify(longer)).not.toContain('Gulls')
  expect(longest).toEqual({ id: expect.any(String), title: expect.any(String), clips: 45 })
})

test("a shot's clip is ordered with its lines, which its prompt may already tell", async () => {
  const { call, calls, createFilm } = await openTestTools()
  const shotId = (await createFilm()).shotIds[1]
  const order = async (change?: object) => {
    const number = calls.length
    if (change) await call('update_shot', { shotId, ...change })
    const { id } = await call('submit_video_generation', { shotId })
    await expect.poll(() => calls.length).toBe(number + 1)
    calls[number]!.fail(new Error('[PROVIDER_TASK_FAILED] Refused.'))
    await call('get_generation_tasks', { taskIds: [id], waitSeconds: 20 })
    return calls[number]!.request.prompt.split('\nWorld visual style')[0]
  }
  expect(await order()).toBe('@Ann lights the lamp\nAnn: At last.')
  const prompt = '@Ann lights the lamp and sighs: "At last."'
  expect(await order({ prompt })).toBe(prompt)
})

test('the takes of a shot tell how a character looked that has another picture now', async () => {
  const { store, call, calls, createFilm, storeClip } = await openTestTools()
  const { projectId, worldId, characterId, shotIds } = await createFilm()
  const make = async (tool: string, request: object, result: object) => {
    const number = calls.length
    const { id, canvasWindowId } = await call(tool, { projectId, ...request })
    await expect.poll(() => calls.length).toBe(number + 1)
    calls[number]!.succeed(result)
    await call('get_generation_tasks', { taskIds: [id], waitSeconds: 20 })
    return canvasWindowId
  }
  const sheet = { worldId, targetAsset: { kind: 'character_sheet', entityId: characterId } }
  const picture = (colour: string) => ({ blobHash: addTestBlob(store, colour), mimeType: 'image/png', sizeBytes: 5 })
  await make('submit_image_generation', sheet, picture('grey'))
  const windowId = await make('submit_video_generation', { shotId: shotIds[0] }, await storeClip('red'))
  const looks = async () =>
    (await call('list_canvas_media_versions', { projectId, windowId })).map((take: { looks?: object }) => take.looks)
  expect(await looks()).toEqual([undefined])
  await call('update_character', { characterId, visualDescription: 'A red coat' })
  await make('submit_image_generation', sheet, picture('red'))
  expect(await looks()).toEqual([{ Ann: 'A grey braid' }])
})

test('of a damaged canvas nothing is told, so that the assistant can still be asked about it', async () => {
  const { store, createFilm } = await openTestTools()
  const { projectId } = await createFilm()
  expect(describeFilm(store, projectId)).toBeDefined()
  vi.spyOn(store.canvas, 'peekCanvasDocument').mockReturnValue({ windows: 'lost' })
  expect(describeFilm(store, projectId)).toBeUndefined()
})
