import { dirname, join } from 'node:path'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CompositionClip } from '#schema/canvas/composition/composition-clip'
import { EDITED_COMPOSITION } from '#schema/canvas/composition/composition-record'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { expect, test, vi } from 'vitest'
import { decodeMedia, makeMedia } from '../../media/test-media'
import { openTestTools } from '../test-tools'

/** A finished film of two shots of a second each, which an agent cuts. */
async function openFilm() {
  const tools = await openTestTools()
  const { store, call, createFilm, storeClip } = tools
  const { projectId, episodeId, shotIds, canvas, node } = await createFilm()
  const [red, blue] = [await storeClip('red'), await storeClip('blue')]
  const shotVideos = [red, blue].map(({ blobHash }, at) => ({ shotId: shotIds[at], blobHash }))
  const { compositionWindowId: windowId } = await call('sync_episode_to_canvas', { projectId, episodeId, shotVideos })
  const importMedia = async (name: string, ...args: string[]): Promise<string> =>
    (await call('import_local_asset', { filePath: makeMedia(name, ...args) })).blobHash
  const clips = () => node(windowId).data.clips as CompositionClip[]
  const [first, second] = clips() as [CompositionClip, CompositionClip]
  const read = async (): Promise<number> => (await call('get_canvas_document', { projectId, windowIds: [windowId] })).revision
  return {
    ...{ ...tools, projectId, episodeId, shotIds, windowId, canvas, clips, first, second, read },
    tone: (seconds: number, hertz = 440) => importMedia('tone.mp3', '-f', 'lavfi', '-i', `sine=f=${hertz}:d=${seconds}`),
    filmed: (...picture: string[]) => importMedia('filmed.mp4', '-f', 'lavfi', '-i', 'sine=d=1', ...picture),
    cut: async (given: object[], expectedRevision?: number) =>
      call('update_composition', { projectId, windowId, clips: given, expectedRevision: expectedRevision ?? (await read()) }),
    addNode: (type: 'audio' | 'video-generation', data: object) =>
      store.canvas.saveCanvasDocument(projectId, {
        ...canvas(),
        windows: [...canvas().windows, createSampleWindow({ id: 'cello', type, x: -3000, data: { ...data } })],
      } as CanvasDocument),
  }
}

const GREEN = ['-f', 'lavfi', '-i', 'color=lime:s=160x90:d=1:r=12', '-pix_fmt', 'yuv420p']

test('a sound is heard, and covers no picture, whatever an agent leaves out and wherever it comes from', async () => {
  const { store, call, tone, filmed, addNode, cut, clips, first, second, projectId, windowId } = await openFilm()
  const [music, video, withoutPicture] = [await tone(1), await filmed(...GREEN), await filmed()]
  const shots = [{ id: first.id }, { id: second.id }]
  const lay = async (sound: object) => {
    await cut(shots)
    await cut([...shots, { id: 'sound', ...sound }])
    return clips()[2]
  }
  expect(await lay({ blobHash: music })).toMatchObject({ mediaKind: 'audio', track: 100, startOffset: 0 })
  expect(await lay({ blobHash: music, audioRole: 'sfx' })).toMatchObject({ mediaKind: 'audio', track: 102 })
  expect(await lay({ blobHash: withoutPicture })).toMatchObject({ mediaKind: 'audio', track: 100 })
  addNode('audio', { audioBlobHash: music })
  expect(await lay({ blobHash: music, track: 101, sourceWindowId: 'cello' })).toMatchObject({ mediaKind: 'audio', audioRole: 'music' })
  const silent = { id: 'sound', blobHash: first.blobHash, mediaKind: 'audio' }
  await expect(cut([...shots, silent])).rejects.toThrow('The file of clip sound has no sound.')

  addNode('video-generation', { videoBlobHash: video, videoResultDurationSeconds: 1, status: 'complete' })
  const ofVideo = { blobHash: video, mediaKind: 'audio', track: 101, sourceWindowId: 'cello' }
  expect(await lay(ofVideo)).toMatchObject({ mediaKind: 'audio', track: 101, blobHash: video })
  const { filePath } = store.blobs.getAssetFile((await call('export_composition', { projectId, windowId })).blobHash)!
  const [red, green] = decodeMedia(filePath, '-frames:v', '1', '-vf', 'scale=1:1', '-f', 'rawvideo', '-pix_fmt', 'rgb24')
  expect([red! > 200, green! < 50]).toEqual([true, true])
  expect(new Int8Array(decodeMedia(filePath, '-vn', '-f', 's8')).some((sample) => sample > 5)).toBe(true)
})

test('an agent that cuts a clip in the middle of a line hears of it once, and of none that is heard whole in two pieces', async () => {
  const { call, cut, read, first, second, shotIds, projectId } = await openFilm()
  const { blobHash, sourceWindowId } = first
  const silent = { projectId, expectedRevision: await read(), clips: [{ id: 'silent', blobHash, sourceWindowId }] }
  expect((await call('update_composition', silent)).warning).toBeUndefined()

  await call('update_shot', { shotId: shotIds[0], dialogue: 'Ann: "Go now!"' })
  const warnAt = async (...pieces: object[]) => {
    const given = pieces.map((piece, at) => (at === 0 ? { id: first.id, ...piece } : { ...first, id: `piece-${at}`, ...piece }))
    return (await cut([...given, { id: second.id }])).warning
  }
  expect(await warnAt({ trimEnd: 0.9 })).toBeUndefined()
  expect(await warnAt({ trimEnd: 0.4 })).toMatch(/breaks off what is said: .*Go now!.* \(about 0 to 0\.8 s of /)
  expect(await warnAt({ trimEnd: 0.5 })).toBeUndefined()
  expect(await warnAt({ trimEnd: 1 })).toBeUndefined()
  expect(await warnAt({ trimEnd: 0.4 }, { trimStart: 0.4, trimEnd: 1 })).toBeUndefined()
  expect(await warnAt({ trimStart: 0.8, trimEnd: 1 })).toBeUndefined()
})

test('an agent that shortens the film before a sound hears once where the pictures are with which it began and ended', async () => {
  const { tone, cut, first, second } = await openFilm()
  const bell = { id: 'bell', blobHash: await tone(2), label: 'Bell', track: 102, startOffset: 1, trimEnd: 0.5 }
  const music = { id: 'music', blobHash: await tone(5), label: 'Music', track: 101, trimEnd: 2 }
  const lay = async (firstSeconds: number, sound: object) =>
    (await cut([{ id: first.id, trimEnd: firstSeconds }, { id: second.id }, { id: 'music' }, { id: 'bell', ...sound }])).warning ?? ''
  await cut([{ id: first.id }, { id: second.id }, music, bell])
  const told =
    'Bell stays from 1.0 to 1.5 s of the film, but the picture with which it began is at 0.6 s now, and the picture with which it ended is at 1.1 s now.'
  const warning = await lay(0.6, {})
  expect(warning).toContain(told)
  expect(warning).not.toContain('Music stays')
  expect(await lay(0.6, {})).not.toContain('Bell')
  expect(await lay(1, { startOffset: 1.2 })).not.toContain('Bell')
})

test('another file takes the place of a clip: music stays as loud and ends with the film, and comes back as it was', async () => {
  const { call, tone, cut, clips, first, second, storeClip, projectId, windowId } = await openFilm()
  const shots = [{ id: first.id }, { id: second.id }]
  const [music, other] = [await tone(5), await tone(4, 880)]
  await cut([...shots, { id: 'music', blobHash: music, track: 101, trimStart: 1, trimEnd: 3, volume: 0.3 }])
  const before = clips()
  const { replaced, warning } = await cut([...shots, { id: 'music', blobHash: other }])
  expect(clips()[2]).toMatchObject({ blobHash: other, mediaKind: 'audio', track: 101, volume: 0.3, trimStart: 0, trimEnd: 2 })
  expect(warning).toBeUndefined()
  expect(await call('export_composition', { projectId, windowId })).toMatchObject({ durationSeconds: 2 })
  await cut(replaced.clips)
  expect(clips()).toEqual(before)

  const faded = { type: 'crossfade', durationSeconds: 0.5 }
  await cut([shots[0]!, { id: second.id, transitionIn: faded, volume: 0.5 }])
  const { blobHash } = await storeClip('lime', 0.75)
  const { replaced: former, blocker } = await cut([shots[0]!, { id: second.id, blobHash }])
  expect(clips()[1]).toMatchObject({ blobHash, volume: 0.5, trimEnd: 0.75, transitionIn: { type: 'crossfade', durationSeconds: 0.375 } })
  expect(blocker).toBeNull()
  const fed = { id: first.id, blobHash, sourceWindowId: first.sourceWindowId }
  expect((await cut([fed, { id: second.id }])).warning).toContain(`not the files that you name: ${first.id}.`)
  await cut(former.clips)
  expect(clips()[1]).toMatchObject({ blobHash: second.blobHash, sourceWindowId: second.sourceWindowId, transitionIn: faded })
})

test.each(['taken out', 'shortened'])('a clip that an agent has %s plays as long as its row again once that is undone', async (change) => {
  const { call, cut, clips, first, second, shotIds } = await openFilm()
  const plan = (seconds: number) => call('update_shot', { shotId: shotIds[0], rows: { 1: { seconds } } })
  await plan(0.8)
  const { replaced } = await cut([...(change === 'shortened' ? [{ id: first.id, trimEnd: 0.4 }] : []), { id: second.id }])
  await cut(replaced.clips)
  expect(clips()[0]).toMatchObject({ id: first.id, trimEnd: 0.8 })
  await plan(0.6)
  expect(clips()[0]).toMatchObject({ trimEnd: 0.6 })
})

test('who shortens a film over its music, or mixes formats, hears of it before anything is exported', async () => {
  const { tone, cut, first, second, storeClip } = await openFilm()
  const music = { id: 'music', blobHash: await tone(2), track: 101 }
  expect(await cut([{ id: first.id }, { id: second.id }, music])).not.toHaveProperty('warning')
  const { warning } = await cut([{ id: first.id }, { id: 'music' }])
  expect(warning).toMatch(/^The picture ends at 1\.0 s, and the sound goes on for 1\.0 s\./)
  const upright = { id: 'upright', label: 'Ann', blobHash: (await storeClip('lime', 1, '90x160')).blobHash }
  const { warning: mixed } = await cut([{ id: first.id }, upright])
  expect(mixed).toMatch(/^The film is 16:9\. .* 9:16, the edges are cut off: Ann\. .* buys 1 s/)
})

test('a title leaves the end of a film without its music, and an agent hears of that until the music goes on or is cut on purpose', async () => {
  const { call, calls, tone, cut, clips, first, second, storeClip, episodeId, projectId, windowId } = await openFilm()
  const music = { id: 'music', blobHash: await tone(5), track: 101 }
  expect(await cut([{ id: first.id }, { id: second.id }, { ...music, trimEnd: 1 }])).not.toHaveProperty('warning')
  await cut([{ id: first.id }, { id: second.id }, { id: music.id, trimEnd: 2 }])
  const { id: shotId } = await call('create_shot', { episodeId, index: 1, prompt: 'A title.' })
  const { id: taskId } = await call('submit_video_generation', { shotId })
  await expect.poll(() => calls.length).toBe(1)
  calls.pop()!.succeed(await storeClip('lime'))
  await call('get_generation_tasks', { taskIds: [taskId], waitSeconds: 20 })
  const warning = expect.stringMatching(/had filled it: the last 1\.0 s are without\./)
  expect(await call('export_composition', { projectId, windowId })).toMatchObject({ durationSeconds: 3, warning })
  const all = clips().map(({ id }) => ({ id }))
  expect(await cut(all)).toMatchObject({ warning })
  for (const trimEnd of [3, 1])
    expect(await cut(all.map((clip) => (clip.id === 'music' ? { ...clip, trimEnd } : clip)))).not.toHaveProperty('warning')
})

test('an agent hears how long a sound is, the film, and what that plays of each clip', async () => {
  const { call, cut, first, second, episodeId } = await openFilm()
  const sound = await call('import_local_asset', { filePath: makeMedia('tone.mp3', '-f', 'lavfi', '-i', 'sine=d=2') })
  expect(sound.durationSeconds).toBeCloseTo(2, 0)
  expect(await cut([{ id: first.id, trimEnd: 0.5 }, { id: second.id }])).toMatchObject({ filmSeconds: 1.5 })
  const list = () => call('list_shots', { episodeId })
  expect(await list()).toMatchObject([{ filmSeconds: 0.5 }, { filmSeconds: 1 }])
  await cut([{ id: first.id }])
  expect(await list()).toMatchObject([{}, { filmSeconds: 0 }])
})

test("an agent's own new take is no reason to refuse its next cut, and the user's cut is", async () => {
  const { store, call, calls, cut, clips, canvas, read, first, second, shotIds, projectId, windowId, storeClip } = await openFilm()
  const revision = await read()
  const retake = async (colour: string) => {
    const { id } = await call('submit_video_generation', { shotId: shotIds[0] })
    await expect.poll(() => calls.length).toBe(1)
    calls.pop()!.succeed(await storeClip(colour))
    await call('get_generation_tasks', { taskIds: [id], waitSeconds: 20 })
  }
  await retake('lime')
  const present = clips()[0]!.blobHash
  expect(present).not.toBe(first.blobHash)
  // Its copy of the clip is of the former take, which would come back.
  await expect(cut([{ id: first.id, blobHash: first.blobHash }, { id: second.id }], revision)).rejects.toThrow('Canvas revision conflict.')
  const { revision: next } = await cut([{ id: first.id, trimEnd: 0.5 }, { id: second.id }], revision)
  expect(clips()).toMatchObject([{ blobHash: present, trimEnd: 0.5 }, {}])

  const edited = canvas().windows.map((node) => {
    const shorter = clips().map((clip) => ({ ...clip, trimEnd: 0.7 }))
    return node.id === windowId ? { ...node, data: { ...node.data, clips: shorter } } : node
  })
  store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows: edited })
  await retake('yellow')
  await expect(cut([{ id: second.id }], next)).rejects.toThrow('Canvas revision conflict.')
})

test('a film whose cut changes while it renders says so, and is rendered once if the cut is the same again', async () => {
  const { store, services, call, clips, canvas, shotIds, projectId, windowId } = await openFilm()
  const media = { ...services.media }
  const rendering = vi.spyOn(services.media, 'composeStoredVideo')
  const before = clips()
  const folder = dirname(makeMedia('tone.mp3', '-f', 'lavfi', '-i', 'sine=d=1'))
  const show = (shown: object[]) => {
    const edited = { ...EDITED_COMPOSITION, clips: shown }
    const windows = canvas().windows.map((node) => (node.id === windowId ? { ...node, data: { ...node.data, ...edited } } : node))
    store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows } as CanvasDocument)
  }
  const shorter = before.map((clip) => ({ ...clip, trimEnd: 0.5 }))
  const exportTo = (name: string, waitSeconds?: number) =>
    call('export_composition', { projectId, windowId, waitSeconds, destinationPath: join(folder, name) })
  const exportWhile = (edit: () => void) =>
    rendering.mockImplementationOnce((input) => {
      edit()
      return media.composeStoredVideo(input)
    })

  exportWhile(() => (show(shorter), show(before)))
  const film = await exportTo('one.mp4')
  expect(film).not.toHaveProperty('warning')
  // Any later edit lets go of the studio's copies of films that were saved as files.
  await call('update_shot', { shotId: shotIds[0], prompt: 'Other words' })
  expect(await call('export_composition', { projectId, windowId })).toMatchObject({ blobHash: film.blobHash })
  expect(rendering).toHaveBeenCalledOnce()

  show(shorter)
  exportWhile(() => show(before))
  expect(await exportTo('two.mp4', 0)).toMatchObject({ status: 'running' })
  await expect
    .poll(() => canvas().windows.find(({ id }) => id === windowId)!.data.exportHistory)
    .toMatchObject([{ status: 'complete' }, {}, {}])
  expect(await exportTo('two.mp4')).toMatchObject({ durationSeconds: 1, warning: expect.stringContaining('The cut was changed') })
  await expect(exportTo('two.mp4')).rejects.toThrow('EEXIST')
})
