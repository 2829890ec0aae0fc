/*
 * Plays out what happens when two devices, home and studio, work on one shared project without
 * hearing from each other. Typically both stores are given a common start through a sync of each,
 * then diverge through local saves, and are synced in the order home, studio, home before they are
 * read back. The third sync is needed because home's first one ran before studio had sent
 * anything. Many expectations run over both stores, so a merge that is right on one side only
 * still fails. Two edits may end as one combined value, as one winner with the loser kept for undo
 * or history, or as a run that stays with the device that ordered it.
 */
import { expect, test } from 'vitest'
import type { OverwrittenText } from '#bridge/local-store/worlds'
import { listWorkReplacements, returnReplacedWork } from '#interface-rules/canvas/work-replacements'
import { createUserPromptUpdate } from '#interface-rules/script-prompts/index'
import { isScriptShotPromptUnclear } from '#interface-rules/script-state/index'
import { createEmptyDocument } from '#schema/canvas/canvas-document'
import { ORDERED_ELSEWHERE, readTaskStanding, TEXT_ORDERED_ELSEWHERE } from '#schema/canvas/generation-state/index'
import { keepUnseenPrompt, withoutReplacedWork } from '#schema/canvas/replaced-work/index'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { normalizeDirectorStageData } from '#schema/production/director-stage/director-stage'
import { createDirectorStageCamera, touchDirectorStageCameras } from '#schema/production/director-stage/director-stage-editing'
import type { GeneratedScriptShot } from '#schema/production/generated-script'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { createCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { findLockedSnapshot } from '#schema/production/locked-snapshots'
import type { MaterializationInput } from '#schema/records/generated-world-asset'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { readAssetTexts } from '#schema/worlds/image-version-texts'
import { addTestBlob } from '../store/test-store'
import { takeUntoldReplacements } from '../store/untold-replacements'
import { shareProject, type TestDevice } from './test-devices'

// Covers the plain merge: edits to different windows, to different fields of one window, new
// records on both sides, and a deletion against an untouched or an edited copy.
test('what two devices made of one project and world while they were apart stays, and both have all of it', async () => {
  const { home, studio, id, worldId, sceneId, episodeId } = await shareProject()
  const devices = [home, studio]
  const node = (id: string, text: string, more = {}) => ({ id, data: { text, ...more } })
  // The id comes from the target window, so a link to the same window is the same record on both
  // devices and can be matched when they merge.
  const line = (toWindowId: string) => ({ id: `to ${toWindowId}`, fromWindowId: 'one', toWindowId })
  const save = ({ store }: TestDevice, windows: JsonRecord[], ...linked: string[]) =>
    store.canvas.saveCanvasDocument(id, { windows, connections: linked.map(line) })
  // This state, once synced to both, is the common ancestor. Without it a window missing on one
  // side could not be told from a window newly added on the other.
  save(home, [node('one', 'start'), node('two', 'start'), node('gone', 'start'), node('kept', 'start')], 'kept')
  await home.sync()
  await studio.sync()

  // Home leaves out both 'gone' and 'kept', and passes no links, so the link to 'kept' is removed
  // here as well.
  save(home, [node('one', 'a day of work'), node('two', 'start', { title: 'Two' }), node('new', 'from home')])
  // Studio does not touch 'gone' but edits 'kept'. That difference decides which of home's two
  // deletions holds. It also draws a new link to 'gone', which home has deleted by now.
  save(
    studio,
    [node('one', 'start'), node('two', 'another day'), node('gone', 'start'), node('kept', 'edited'), node('added', 'studio')],
    'kept',
    'gone',
  )
  for (const [index, { store }] of devices.entries()) {
    const name = ['Home', 'Studio'][index]!
    store.worlds.createCharacter(worldId, { name })
    store.production.createShot(episodeId, { index: index + 1, prompt: name })
  }
  // The two updates touch different fields of the same scene, so neither may overwrite the other:
  // the name has to come from studio and the description from home.
  home.store.worlds.updateScene(sceneId, { description: 'Fog' })
  studio.store.worlds.updateScene(sceneId, { name: 'Pier' })
  for (const device of [home, studio, home]) await device.sync()

  for (const { store } of devices) {
    // Window 'two' carries studio's text and home's title at once. 'gone' stays deleted since
    // studio had not changed it, while 'kept' returns because its edit outweighs the deletion.
    // Home's new window follows those that studio holds.
    expect(store.canvas.getCanvasDocument(id)?.windows).toEqual([
      node('one', 'a day of work'),
      node('two', 'another day', { title: 'Two' }),
      node('kept', 'edited'),
      node('added', 'studio'),
      node('new', 'from home'),
    ])
    // The link to 'kept' survives together with its window although home had dropped it. Studio's
    // new link to 'gone' disappears, as it would point to a window that no longer exists.
    expect(store.canvas.getCanvasDocument(id)?.connections).toEqual([line('kept')])
    const world = store.worlds.getWorld(worldId)!
    expect(world.characters.map(({ name }) => name).sort()).toEqual(['Home', 'Studio'])
    expect(world.scenes).toMatchObject([{ name: 'Pier', description: 'Fog' }])
    // Both new shots survive beside the one from the shared project, and are listed by the index
    // they were given: 1 for home and 2 for studio.
    expect(store.production.getEpisode(episodeId)?.shots.map(({ prompt }) => prompt)).toEqual(['Gulls rise', 'Home', 'Studio'])
  }
})

test('a device that an older version last synchronised does not bring back what the other has changed since', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, ...texts: string[]) =>
    store.canvas.saveCanvasDocument(id, { windows: texts.map((text, index) => ({ id: `${index}`, data: { text } })) })
  save(home, 'start', 'start', 'deleted later')
  await home.sync()
  await studio.sync()
  // Emptying this table leaves studio with its documents but without the record of what was last
  // synced, which is the state an older version leaves behind.
  studio.store.db.prepare('DELETE FROM synced_snapshots').run()
  // This sync runs while both devices still hold the same content. It has to give studio a new
  // base to compare with, before the edits below make the two differ.
  await studio.sync()

  save(home, 'a day of work', 'start')
  // Studio still lists 'deleted later' unchanged. Without a base that window would look like
  // something studio had added, and it would return on home.
  save(studio, 'start', 'edited', 'deleted later')
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    expect(toList(store.canvas.getCanvasDocument(id)?.windows).map((node) => toRecord(toRecord(node).data).text)).toEqual([
      'a day of work',
      'edited',
    ])
  }
})

// Covers merging inside one text, both for a text window on the canvas and for the description of
// a scene.
test('a sentence that is typed on an outdated device leaves the paragraphs that the other has written', async () => {
  const { home, studio, id, worldId, sceneId } = await shareProject()
  const write = ({ store }: TestDevice, text: string) => {
    store.canvas.saveCanvasDocument(id, { windows: [{ id: 'story', type: 'text-editor', data: { text } }] })
    store.worlds.updateScene(sceneId, { description: text })
  }
  write(home, 'Gulls rise.\n\nFog')
  await home.sync()
  await studio.sync()
  // Home adds two paragraphs and sends them at once, while studio still holds the text with two
  // paragraphs.
  write(home, 'Gulls rise.\n\nFog\n\nWaves\n\nNight')
  await home.sync()
  // Studio writes from its outdated text, so its version lacks 'Waves' and 'Night'. Compared with
  // the base, it only extends the first paragraph, and only that change may be applied.
  write(studio, 'Gulls rise. They cry.\n\nFog')
  // Two syncs are enough here because home has already sent its paragraphs: studio merges and
  // sends the result, then home receives it.
  for (const device of [studio, home]) await device.sync()
  const united = 'Gulls rise. They cry.\n\nFog\n\nWaves\n\nNight'
  for (const { store } of [home, studio]) {
    expect(store.canvas.getCanvasDocument(id)?.windows).toEqual([{ id: 'story', type: 'text-editor', data: { text: united } }])
    expect(store.worlds.getWorld(worldId)?.scenes).toMatchObject([{ description: united }])
  }
})

// Unlike the free text in the test before, a prompt or a storyboard is not merged from parts of
// both. One version wins entirely and the other has to remain reachable through undo.
test('of two prompts or storyboards that were written apart for one node one stays whole, and undo has the other', async () => {
  const { home, studio, id } = await shareProject()
  // Each id contains the shot's own text, so storyboards with different texts share no shot ids. A
  // merge by id would therefore put all four shots, three from home and one from studio, into one
  // list.
  const shots = (...texts: string[]) =>
    texts.map((visualDescription, index) => ({ id: `${visualDescription} ${index}`, index, visualDescription }))
  // Without generatedAt the script node gets empty data, so at the common start neither device has
  // a storyboard and both of the later ones are new.
  const write = ({ store }: TestDevice, text: string, generatedAt?: string, ...texts: string[]) => {
    const script = { title: text, characters: [], scenes: [], props: [], shots: shots(...texts) }
    const nodes = { 'image-generation': { prompt: text }, script: generatedAt ? { generatedAt, script } : {} }
    const windows = Object.entries(nodes).map(([type, data]) => createSampleWindow({ id: type, type, data }))
    store.canvas.saveCanvasDocument(id, { ...createEmptyDocument('solo'), id: 'canvas', windows })
  }
  write(home, 'start')
  await home.sync()
  await studio.sync()
  write(home, 'home', '2026-01-01', 'Gulls', 'Waves', 'Fog')
  write(studio, 'studio', '2026-01-02', 'Rain')
  for (const device of [home, studio, home]) await device.sync()

  for (const { store } of [home, studio]) {
    const document = readCanvasDocument(store.canvas.getCanvasDocument(id), 'solo')!
    // Reduces a document to one entry per window: the prompt where there is one, otherwise the
    // descriptions of the storyboard's shots.
    const read = ({ windows }: typeof document) =>
      windows.map(({ data }) => data.prompt ?? toList(toRecord(data.script).shots).map((shot) => toRecord(shot).visualDescription))
    // Studio's prompt and its single shot win as a whole. None of home's three shots may slip in
    // between.
    expect(read(document)).toEqual(['studio', ['Rain']])
    // Also on a canvas that was open all the time.
    for (const known of [
      undefined,
      { ...document, windows: document.windows.map((node) => ({ ...node, data: withoutReplacedWork(node.data) })) },
    ]) {
      // One replacement is expected per window, in window order. Each holds a document from before
      // it was replaced, so replacement 0 is read for the prompt and replacement 1 for the
      // storyboard.
      const undone = listWorkReplacements(document, known).map(({ before }, index) => read(before)[index])
      expect(undone).toEqual(['home', ['Gulls', 'Waves', 'Fog']])
    }
  }
})

test('of two cuts of one film one stays whole, and undo has the other', async () => {
  const { home, studio, id } = await shareProject()
  // The clip has the same id in every cut, so both devices change one and the same clip rather
  // than adding clips of their own.
  const cut = ({ store }: TestDevice, clip: JsonRecord) => {
    const film = createSampleWindow({ id: 'film', type: 'composition', data: { clips: [{ id: 'gulls', ...clip }] } })
    store.canvas.saveCanvasDocument(id, { ...createEmptyDocument('solo'), id: 'canvas', windows: [film] })
  }
  cut(home, { trimStart: 0, trimEnd: 10 })
  await home.sync()
  await studio.sync()
  cut(home, { trimStart: 0, trimEnd: 3 })
  // Against the base of 0 to 10, home has changed only trimEnd and studio only trimStart, apart
  // from the volume. Merging by field would give a start of 7 and an end of 3, a cut that nobody
  // made and that ends before it begins.
  cut(studio, { trimStart: 7, trimEnd: 10, volume: 0.5 })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    const document = readCanvasDocument(store.canvas.getCanvasDocument(id), 'solo')!
    const read = ({ windows }: typeof document) => toRecord(toList(windows[0]?.data.clips)[0])
    expect(read(document)).toMatchObject({ trimStart: 7, trimEnd: 10, volume: 0.5 })
    // Home's cut is kept as a pair too, so undo returns 0 to 3 and not a mixture with studio's
    // values.
    expect(listWorkReplacements(document).map(({ before }) => read(before))).toMatchObject([{ trimStart: 0, trimEnd: 3 }])
  }
})

// The counterpart to the tests above: where both changes fit together, nothing was lost, and
// offering an undo would be wrong.
test('of a stage where one device moved an actor and the other added one nothing is said to be replaced', async () => {
  const { home, studio, id } = await shareProject()
  const view = { position: [0, 1, 5], target: [0, 1, 0], fov: 45 } as const
  // Made once outside arrange, so that both devices start from the same camera and differ in their
  // actors only.
  const camera = createDirectorStageCamera(view, 'Front')
  const arrange = ({ store }: TestDevice, places: Record<string, number>) => {
    // The actor's name also serves as its id, so Haru is the same object on both devices while Mio
    // exists on studio alone.
    const objects = Object.entries(places).map(([name, x]) => ({ id: name, name, transform: { position: [x, 0, 0] } }))
    const data = touchDirectorStageCameras(normalizeDirectorStageData({ objects, cameras: [camera] }))
    const windows = [createSampleWindow({ id: 'stage', type: 'director-stage', data: { ...data } })]
    store.canvas.saveCanvasDocument(id, { ...createEmptyDocument('solo'), id: 'canvas', windows })
  }
  arrange(home, { Haru: 0 })
  await home.sync()
  await studio.sync()
  arrange(home, { Haru: 1 })
  // Studio still has Haru at 0, which is the base value. That must count as unchanged and not as a
  // move back from home's 1.
  arrange(studio, { Haru: 0, Mio: 2 })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    const document = readCanvasDocument(store.canvas.getCanvasDocument(id), 'solo')!
    const { objects } = normalizeDirectorStageData(document.windows[0]!.data)
    expect(objects.map(({ name, transform }) => [name, transform.position[0]])).toEqual([
      ['Haru', 1],
      ['Mio', 2],
    ])
    // An empty list is the point of the test: Haru's move and the added Mio both went in, so no
    // work was replaced on either device.
    expect(listWorkReplacements(document)).toEqual([])
  }
})

test('of two clips that were made apart for one node one stays with its own length, and the other in the history', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, data: JsonRecord) =>
    store.canvas.saveCanvasDocument(id, { windows: [{ id: 'clip', type: 'video-generation', data }] })
  // The base has a length of 5 but no clip. Studio's clip will also last 5 seconds, so its length
  // will look unchanged next to home's 10.
  save(home, { videoResultDurationSeconds: 5 })
  await home.sync()
  await studio.sync()
  // The length belongs to the clip it was measured on. Merged field by field, home's 10 would be
  // the only changed length and would end up beside studio's clip of 5 seconds.
  const own = { videoBlobHash: addTestBlob(studio.store, 'short'), videoResultDurationSeconds: 5 }
  const other = { videoBlobHash: addTestBlob(home.store, 'long'), videoResultDurationSeconds: 10, prompt: 'Longer' }
  save(home, other)
  save(studio, own)
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    // Clip and length come from studio together, while the prompt, which only home has changed, is
    // still merged into the same node.
    expect(store.canvas.getCanvasDocument(id)?.windows).toMatchObject([{ id: 'clip', data: { ...own, prompt: 'Longer' } }])
  }
  const history = home.store.mediaVersions.listCanvasMediaVersions(id, 'clip')
  // Home's clip lost its place on the node but must stay in the history as a version that is not
  // current. The order of the versions is left open.
  expect(history.map(({ blobHash, isCurrent }) => [blobHash, isCurrent])).toEqual(
    expect.arrayContaining([
      [own.videoBlobHash, true],
      [other.videoBlobHash, false],
    ]),
  )
})

// Deletes at two levels, first the episode and then its whole show, and swaps the roles of the
// devices in between. An edit to one shot has to bring back everything around it.
test('an episode that one device deleted and the other went on with stays with all its shots', async () => {
  const { home, studio, episodeId, shotId } = await shareProject()
  const other = home.store.production.createShot(episodeId, { index: 1, prompt: 'Waves' }).id
  // This shot is deleted by itself before its episode is. It tells a deliberate deletion apart
  // from one that only followed from deleting the episode.
  const dropped = home.store.production.createShot(episodeId, { index: 2, prompt: 'Dropped' }).id
  await home.sync()
  await studio.sync()
  // Show and status are read before the first deletion, since they serve as the expected state
  // after each round.
  const showId = home.store.production.getEpisode(episodeId)!.episode.showId!
  const show = home.store.production.getShow(showId)!

  for (const [deleting, editing, text] of [
    [home, studio, 'Gulls land'],
    [studio, home, 'Gulls sleep'],
  ] as const) {
    const { production } = deleting.store
    // Only the first round deletes this shot. By the second it is gone from both devices.
    if (deleting === home) production.deleteShot(dropped)
    if (deleting === home) production.deleteEpisode(episodeId)
    else production.deleteShow(showId)
    editing.store.production.updateShot(shotId, { prompt: text })
    for (const device of [home, studio, home]) await device.sync()
    for (const { store } of [home, studio]) {
      // The untouched shot 'Waves' returns along with the edited one, because an episode that
      // lives on needs all its shots. Arrays are matched with their length, so a returning
      // 'Dropped' would fail here.
      expect(store.production.getEpisode(episodeId)?.shots).toMatchObject([
        { id: shotId, prompt: text },
        { id: other, prompt: 'Waves' },
      ])
      // Bringing back the episode is not enough if its show remains deleted, so the show needs its
      // earlier status again.
      expect(store.production.getShow(showId)?.status).toBe(show.status)
    }
  }
})

test('of a shot that one device rewrote and then deleted the words of the other stay', async () => {
  const { home, studio, episodeId, shotId } = await shareProject()
  studio.store.production.updateShot(shotId, { dialogue: 'Land!' })
  // Studio's own rewrite comes before its deletion. Since studio gave the shot up, 'Land!' must
  // neither win over 'Fog!' nor be joined to it.
  studio.store.production.deleteShot(shotId)
  home.store.production.updateShot(shotId, { dialogue: 'Fog!' })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) expect(store.production.listShots(episodeId)).toMatchObject([{ dialogue: 'Fog!' }])
})

test('a paid answer that is still to be stored stays when the edits of another device arrive', async () => {
  const { home, studio, id } = await shareProject()
  // The answer could not be saved, so this task entry on home is what still refers to the paid
  // run. If a merge dropped it, the answer could no longer be stored.
  const held = { promptCompositionStatus: 'idle', promptCompositionTasks: { shot: { runId: 'run', saveFailed: true } } }
  const save = ({ store }: TestDevice, data: JsonRecord, text: string) =>
    store.canvas.saveCanvasDocument(id, {
      windows: [
        { id: 'script', data },
        { id: 'note', data: { text } },
      ],
    })
  save(home, held, 'start')
  await home.sync()
  await studio.sync()
  const readScript = () => toRecord(toRecord(toList(home.store.canvas.getCanvasDocument(id)?.windows)[0]).data)

  // The first pass leaves the script node alone on home, the second edits it there as well. The
  // task has to survive both when the incoming node is simply taken over and when two edits are
  // merged.
  for (const title of [undefined, 'edited here too']) {
    // Studio saves the script node without any tasks. That absence must not be read as a wish to
    // delete home's task.
    save(studio, { promptCompositionStatus: 'idle' }, `edited ${title}`)
    await studio.sync()
    // The note is saved with the text that the first pass produced, where the undefined title was
    // written into the string. Home thus changes the script node only and not the note.
    if (title) save(home, { ...held, title }, 'edited undefined')
    await home.sync()
    expect(readScript()).toEqual({ ...held, ...(title && { title }) })
    // Brings studio level with home, so that the next pass starts from a common state again.
    await studio.sync()
  }
})

// Puts several collisions into one exchange: equal names, two pictures for one place, two drafts
// from one node, and a scene that is deleted on one side and edited on the other.
test('what two devices have named alike or made for the same place stands in the way of neither', async () => {
  const { home, studio, id, worldId, sceneId } = await shareProject()
  const gate = home.store.worlds.createScene(worldId, { name: 'Gate' })
  const picture = addTestBlob(home.store, 'gate')
  home.store.worlds.attachSceneAsset(gate.id, { blobHash: picture, role: 'reference' })
  await home.sync()
  await studio.sync()

  for (const [name, { store }] of Object.entries({ home, studio })) {
    const blobHash = addTestBlob(store, name)
    store.worlds.createCharacter(worldId, { name: 'Lan' })
    store.worlds.attachSceneAsset(sceneId, { blobHash, role: 'reference' })
    store.production.createShow({ projectId: id, worldId, title: 'Dawn', synopsis: name })
    // Both drafts name the same source node, and only one draft can stand for it afterwards.
    store.drafts.createDraftAsset({ projectId: id, blobHash, targetKind: 'unclassified', label: name, sourceNodeId: 'node' })
  }
  home.store.worlds.deleteScene(gate.id)
  // The edit has to bring the scene back from home's deletion, including the picture attached to
  // it, which studio does not touch.
  studio.store.worlds.updateScene(gate.id, { description: 'Open' })
  for (const device of [home, studio, home]) await device.sync()

  for (const { store } of [home, studio]) {
    const { characters, scenes, sceneAssets, assetImageVersions } = store.worlds.getWorld(worldId)!
    // Both characters called Lan are kept as separate records, and one gets a suffix so that the
    // names stay distinct.
    expect(characters.map(({ name }) => name).sort()).toEqual(['Lan', 'Lan-1'])
    expect(scenes.map(({ name }) => name).sort()).toEqual(['Gate', 'Quay'])
    expect(sceneAssets.filter(({ parentId }) => parentId === gate.id)).toMatchObject([{ blobHash: picture }])
    // Lists the picture in use first and the recorded versions after it, so the comparison below
    // also shows which of the two ended up where.
    const pictures = [...sceneAssets.filter(({ parentId }) => parentId === sceneId), ...assetImageVersions]
    // Adding the same content again yields the same hash, so the expected hashes can be computed
    // in either store. Studio's picture holds the place and home's is found in the version
    // history.
    expect(pictures.map(({ blobHash }) => blobHash)).toEqual([addTestBlob(store, 'studio'), addTestBlob(store, 'home')])
    const shows = store.production.listShows({ projectId: id }).map(({ title, synopsis }) => `${title}: ${synopsis}`)
    // The synopsis shows whose show was renamed: studio's keeps the title 'Dawn' and home's
    // becomes 'Dawn-1'. 'Tides' belongs to the shared project.
    expect(shows.sort()).toEqual(['Dawn-1: home', 'Dawn: studio', 'Tides: null'])
    expect(store.drafts.listDraftAssets({ projectId: id })).toMatchObject([{ label: 'studio' }])
  }
})

// Follows one paid run through starting, failing, running again and finishing, while studio keeps
// saving the same canvas.
test('a clip that one device pays for stays its own while the other edits its canvas, and arrives finished', async () => {
  const { home, studio, id } = await shareProject()
  const run = { generationRunId: 'run', generationTaskId: 'task' }
  const save = ({ store }: TestDevice, clip: JsonRecord, text: string) =>
    store.canvas.saveCanvasDocument(id, {
      windows: [
        { id: 'clip', data: clip },
        { id: 'note', data: { text } },
      ],
    })
  const readData = ({ store }: TestDevice) => toList(store.canvas.getCanvasDocument(id)?.windows).map((node) => toRecord(node).data)
  save(home, { status: 'generating', ...run }, 'start')
  await home.sync()
  await studio.sync()
  // Studio does not get the run itself but a fixed marker in its place, so it cannot take the run
  // for one of its own.
  expect(readData(studio)[0]).toEqual(ORDERED_ELSEWHERE)

  // Saving a canvas writes all its windows, so studio sends the marker back along with its edited
  // note. The marker must not replace the real run on home.
  save(studio, ORDERED_ELSEWHERE, 'edited')
  await studio.sync()
  const failed = { status: 'failed', ...run }
  save(home, failed, 'start')
  await home.sync()
  // Home keeps its failed run, with its ids, and still takes studio's new note. The two windows
  // are merged independently of each other.
  expect(readData(home)).toEqual([failed, { text: 'edited' }])

  save(home, { status: 'generating', ...run }, 'edited')
  await home.sync()
  await studio.sync()
  save(studio, ORDERED_ELSEWHERE, 'edited again')
  const finished = { status: 'complete', videoBlobHash: addTestBlob(home.store), ...run }
  save(home, finished, 'edited')
  for (const device of [home, studio, home]) await device.sync()
  // Once the clip is finished there is nothing left to protect, so studio receives the full data
  // instead of the marker, and its last note arrives as well.
  for (const device of [home, studio]) expect(readData(device)).toEqual([finished, { text: 'edited again' }])
})

test('what one device has ordered is not due on the other until it ends there, and can be ordered anew when that device is lost', async () => {
  const { home, studio, id, worldId, sceneId } = await shareProject()
  const picture = { worldId, entityType: 'scene', entityId: sceneId, sourceProjectId: null, sourceWindowId: null } as const
  // The same state is written to a canvas node and to the picture generation of a scene, because
  // both places have to treat foreign orders alike.
  const save = ({ store }: TestDevice, data: JsonRecord, text = '') => {
    store.canvas.saveCanvasDocument(id, { text, windows: [{ id: 'clip', type: 'video-generation', data }] })
    store.worlds.upsertWorldAssetGenerationState({ ...picture, state: data })
  }
  const read = ({ store }: TestDevice) => [
    toRecord(toRecord(toList(store.canvas.getCanvasDocument(id)?.windows)[0]).data),
    store.worlds.listWorldAssetGenerationStates(worldId)[0]!.state,
  ]
  // The name fills the run id, the task id and the day, so each order is distinct and later than
  // the one before. The extra fields are spread last and can therefore override the task id.
  const order = (name: string, more: JsonRecord) => ({
    ...{ generationMode: 'cloud', generationRunId: name, generationTaskId: name, queuedAt: `2026-01-0${name}T00:00:00.000Z` },
    ...more,
  })

  // A timeout only says that the answer did not arrive, so that order may still be running and
  // stays unclear. A failure reported by the provider is final. The last row is unclear on
  // purpose, so that the new order below replaces one that is still open.
  for (const { state, standing } of [
    { state: order('1', { status: 'queued', generationTaskId: '' }), standing: 'unclear' },
    { state: order('2', { status: 'generating' }), standing: 'unclear' },
    { state: order('3', { status: 'failed', generationErrorCode: 'CLOUD_REQUEST_TIMEOUT' }), standing: 'unclear' },
    { state: order('4', { status: 'failed', generationProviderStatus: 'failed' }), standing: 'settled' },
    { state: order('5', { status: 'generating' }), standing: 'unclear' },
  ]) {
    save(home, state)
    await home.sync()
    await studio.sync()
    expect(read(studio).map(readTaskStanding)).toEqual([standing, standing])
    // Changes the canvas text and the scene but neither of the two states, so studio sends records
    // that contain its own view of home's order.
    studio.store.canvas.saveCanvasDocument(id, { ...studio.store.canvas.getCanvasDocument(id), text: 'edited' })
    studio.store.worlds.updateScene(sceneId, { description: standing })
    await studio.sync()
    await home.sync()
    // Exact equality matters: nothing that studio was shown in place of the order may leak back
    // into home's copy.
    expect(read(home)).toEqual([state, state])
  }

  // Studio now orders for itself over home's fifth order, which never ended. If that were refused,
  // a lost device would block the node for good.
  const again = order('6', { status: 'generating' })
  save(studio, again)
  // Studio goes first to send its order, home then has to accept it rather than defend its old
  // one, and studio's second sync shows that nothing old comes back.
  for (const device of [studio, home, studio]) await device.sync()
  expect(read(studio)).toEqual([again, again])
})

// Scripts use other status values than clips, so studio is shown an ordinary idle or failed state
// with an explaining text.
test('a script that one device is writing is not offered as due on the other, and arrives there', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, data: JsonRecord, text: string) =>
    store.canvas.saveCanvasDocument(id, { text, windows: [{ id: 'script', type: 'script', data }] })
  const read = ({ store }: TestDevice) => toRecord(toRecord(toList(store.canvas.getCanvasDocument(id)?.windows)[0]).data)
  const run = { status: 'processing', generationRunId: 'run', generationMode: 'cloud' }
  // Runs once for a first script and once for a rewrite of an existing one, as studio has
  // something to show only in the second case.
  for (const earlier of [{}, { script: createSampleScript([]) }]) {
    save(home, { ...run, ...earlier }, 'start')
    await home.sync()
    await studio.sync()
    // With an earlier script the node remains usable and reads as idle. Without one there is
    // nothing to show, so it reads as failed. Both carry the same text saying where the work was
    // ordered.
    expect(read(studio)).toMatchObject({ status: earlier.script ? 'idle' : 'failed', error: TEXT_ORDERED_ELSEWHERE })
    // Studio saves back exactly what it was shown, including that status and text. Home must
    // recognise them as no real edit and keep its run.
    save(studio, read(studio), 'edited')
    await studio.sync()
    await home.sync()
    expect(read(home)).toEqual({ ...run, ...earlier })

    const written = { status: 'succeeded', generatedAt: '2026-01-01', script: createSampleScript([createSampleShot({ index: 1 })]) }
    save(home, written, 'edited')
    for (const device of [home, studio]) await device.sync()
    // The exact comparison also proves that the explaining text is gone from studio once the
    // script has arrived.
    expect(read(studio)).toEqual(written)
  }
})

// Here the order concerns one shot inside a script node, so the mark has to sit on that shot and
// not on the whole node.
test('a prompt that one device has ordered is left out of a batch on the other until its answer comes or is called off', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, text: string, shot: Partial<GeneratedScriptShot>, tasks: JsonRecord) => {
    const data = { script: createSampleScript([createSampleShot({ index: 1, id: 'gulls', ...shot })]), promptCompositionTasks: tasks }
    store.canvas.saveCanvasDocument(id, { text, windows: [{ id: 'script', type: 'script', data }] })
  }
  const readShot = ({ store }: TestDevice) => {
    const [node] = toList(store.canvas.getCanvasDocument(id)?.windows).map(toRecord)
    return toList(toRecord(toRecord(node?.data).script).shots)[0] as GeneratedScriptShot
  }
  // The two ways an order can end: with a prompt, or called off without one. Both have to clear
  // the mark on studio.
  for (const answer of [{ finalPrompt: 'Gulls rise' }, {}]) {
    // The task is filed under the shot's id. That link tells which shot on studio has to be
    // marked.
    save(home, 'ordered', {}, { gulls: { runId: 'run', sourceSignature: '' } })
    await home.sync()
    await studio.sync()
    expect(isScriptShotPromptUnclear(readShot(studio))).toBe(true)
    studio.store.canvas.saveCanvasDocument(id, { ...studio.store.canvas.getCanvasDocument(id), text: 'edited' })
    await studio.sync()
    await home.sync()
    // Studio's edit travels back together with its marked shot, yet home, which knows the real
    // task, must not find an error on its own copy.
    expect(readShot(home).finalPromptError).toBeUndefined()

    // Home empties its task list in the same save, whether or not an answer came, so afterwards
    // nothing marks the shot as ordered.
    save(home, 'edited', answer, {})
    await home.sync()
    await studio.sync()
    expect(readShot(studio)).toEqual(readShot(home))
    expect(readShot(studio)).toMatchObject(answer)
    expect(isScriptShotPromptUnclear(readShot(studio))).toBe(false)
  }
})

test('a storyboard that both have changed is numbered anew, and a shot stays that one deleted and the other has rewritten', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, ...texts: string[]) => {
    const shots = texts.map((visualDescription, index) =>
      createSampleShot({ id: visualDescription.split(' ')[0]!, index: index + 1, visualDescription }),
    )
    store.canvas.saveCanvasDocument(id, { windows: [{ id: 'script', type: 'script', data: { script: createSampleScript(shots) } }] })
  }
  save(home, 'gulls', 'fog', 'rain')
  await home.sync()
  await studio.sync()
  save(home, 'gulls', 'waves', 'rain')
  // Against the base, studio adds 'dawn', rewrites 'fog' and deletes 'rain'. Home has deleted
  // 'fog' and added 'waves', but left 'rain' as it was.
  save(studio, 'dawn', 'gulls', 'fog rises')
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    const [node] = toList(store.canvas.getCanvasDocument(id)?.windows).map(toRecord)
    const shots = toList(toRecord(toRecord(node?.data).script).shots).map(toRecord)
    // 'rain' is gone since only its deletion changed anything, and 'fog' stays because it was
    // rewritten. 'waves' had index 2 on home, the same as 'gulls' on studio, and becomes 4 as the
    // merged list is counted from 1 again.
    expect(shots.map(({ index, visualDescription }) => [index, visualDescription])).toEqual([
      [1, 'dawn'],
      [2, 'gulls'],
      [3, 'fog rises'],
      [4, 'waves'],
    ])
  }
})

// The deletion is made either with knowledge of the run or before the run was heard of. A paid
// result needs its place in both cases.
for (const isKnownThere of [true, false]) {
  test(`what one device is paying for finds its place though the other deletes it ${isKnownThere ? 'later' : 'before it knows'}`, async () => {
    const { home, studio, id, worldId, sceneId } = await shareProject()
    const run = { status: 'generating', generationRunId: 'run', generationTaskId: 'task' }
    const save = ({ store }: TestDevice, ...windows: JsonRecord[]) => store.canvas.saveCanvasDocument(id, { windows })
    const picture = { worldId, entityType: 'scene', entityId: sceneId, sourceProjectId: null, sourceWindowId: null } as const
    save(home, { id: 'clip', data: {} })
    await home.sync()
    await studio.sync()

    // Starts a run for the clip and one for the scene's picture, then sends both. It is a function
    // because the two cases call it at different moments.
    const order = () => {
      save(home, { id: 'clip', data: run })
      home.store.worlds.upsertWorldAssetGenerationState({ ...picture, state: run })
      return home.sync()
    }
    if (isKnownThere) await order()
    if (isKnownThere) await studio.sync()
    // Saving with no windows deletes the clip, and the next line deletes the scene that the
    // picture is meant for.
    save(studio)
    studio.store.worlds.deleteScene(sceneId)
    // In the known case studio sends its deletion after having seen the run. In the other it stays
    // local while home places the order, and the two meet only in the syncs below.
    if (isKnownThere) await studio.sync()
    else await order()
    for (const device of [home, studio, home]) await device.sync()

    expect(home.store.canvas.getCanvasDocument(id)?.windows).toEqual([{ id: 'clip', data: run }])
    expect(home.store.worlds.listWorldAssetGenerationStates(worldId)).toMatchObject([{ state: run }])
    // The place returns on studio as well, with the marker instead of the run, so its next save
    // does not delete the clip again unnoticed.
    expect(studio.store.canvas.getCanvasDocument(id)?.windows).toEqual([{ id: 'clip', data: ORDERED_ELSEWHERE }])
    expect(studio.store.worlds.getWorld(worldId)?.scenes).toMatchObject([{ id: sceneId }])
  })
}

test('what is deleted after a push whose answer was lost does not come back with the edits that the other device built on it', async () => {
  const { cloud, home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, ...texts: string[]) =>
    store.canvas.saveCanvasDocument(id, { windows: texts.map((text) => ({ id: text.split(' ')[0], data: { text } })) })
  save(home, 'one', 'two')
  await home.sync()
  await studio.sync()
  save(home, 'one', 'two edited')
  // The connection is cut after the push, so the edit reaches the cloud while home's sync fails.
  // Home cannot tell from this error whether its edit was stored.
  cloud.faults.at('sync-push', { kind: 'cut', when: 'after' })
  await expect(home.sync()).rejects.toThrow()
  // Home deletes 'two' while its last confirmed state still has the text 'two'. The 'two edited'
  // that it will receive is its own earlier push and must not pass for an edit by studio.
  save(home, 'one')
  await studio.sync()
  // Studio changes only 'one' and hands on 'two edited' as it received it, so there is no edit of
  // its own that could outweigh the deletion.
  save(studio, 'one edited', 'two edited')
  await studio.sync()
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    expect(store.canvas.getCanvasDocument(id)?.windows).toEqual([{ id: 'one', data: { text: 'one edited' } }])
  }
})

// A picture's origin is stored beside its hash and has to travel with it. If only the picture
// arrived, studio could not tell which preset it came from.
test('the other device knows how a picture was made', async () => {
  const { home, studio, worldId } = await shareProject()
  const generationSource = { source: 'world_style_preset', presetId: 'noir' }
  home.store.worlds.attachWorldSharedAsset(worldId, { kind: 'style_ref', blobHash: addTestBlob(home.store), generationSource })
  await home.sync()
  await studio.sync()
  expect(studio.store.worlds.getWorld(worldId)?.sharedAssets).toMatchObject([{ generationSource }])
})

test('two devices that open the same script make its episode and shots once', async () => {
  const { home, studio, id, episodeId } = await shareProject()
  const shots = ['Gulls rise', 'Waves'].map((prompt, index) => ({ index, prompt, sourceScriptShotId: `shot-${index}` }))
  // Each device derives the episode by itself before hearing of the other. The same script window
  // and the same shot ids have to lead to the same records, or the syncs would leave two episodes.
  for (const { store } of [home, studio]) {
    const { id: derivedId } = store.production.upsertEpisode({ projectId: id, sourceScriptWindowId: 'script' })
    store.production.reconcileEpisodeShots({ episodeId: derivedId, sourceScriptWindowId: 'script', shots })
  }
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    // Leaves out the episode that came with the shared project, so only derived ones remain.
    const derived = store.production.listEpisodes({ projectId: id }).filter((episode) => episode.id !== episodeId)
    // The single inner list proves that there is one derived episode, and its two prompts that no
    // shot was doubled.
    expect(derived.map((episode) => store.production.listShots(episode.id).map(({ prompt }) => prompt))).toEqual([['Gulls rise', 'Waves']])
  }
})

// Compares two records of one shot: the production shot itself and the note of what the script
// said about it.
test('of a shot that both devices have changed what is noted is what it says', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, shot: Partial<GeneratedScriptShot>) => {
    const written = { finalPrompt: 'Gulls', finalPromptSource: 'optimized', finalPromptStatus: 'ready' } as const
    const script = createSampleScript([createSampleShot({ index: 1, id: 'gulls', ...written, ...shot })])
    const windows = [createSampleWindow({ id: 'script', type: 'script', data: { script } })]
    store.canvas.saveCanvasDocument(id, { ...createEmptyDocument('solo'), id: 'canvas', windows })
  }
  save(home, {})
  for (const device of [home, studio]) await device.sync()
  save(home, { finalPrompt: 'Gulls rise', finalPromptSource: 'user' })
  // Studio's save still contains the old prompt 'Gulls'. Only its duration differs from the base,
  // so home's new prompt must win in the merged shot.
  save(studio, { durationSeconds: 9 })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    const { shots } = store.repositories
    const episode = shots.findEpisodeOfScript(id, 'script')!
    // The note has to follow the merged script. If it kept studio's 'Gulls', it would disagree
    // with the prompt that the shot holds.
    expect(shots.listLinkedShots(episode.id, 'script')).toMatchObject([{ said: { prompt: 'Gulls rise' } }])
    expect(store.production.listShots(episode.id)).toMatchObject([{ prompt: 'Gulls rise', durationSeconds: 9 }])
  }
})

// Replacing a text that one has seen is ordinary editing. Only a replacement of something that
// arrived after the editor was opened has to be reported to its author.
test('who wrote what another device has replaced unread hears of it once, and it comes back', async () => {
  const { home, studio, worldId } = await shareProject()
  const save = ({ store }: TestDevice, visualDescription: string, more: Partial<MaterializationInput> = {}) =>
    store.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind: 'character', name: 'Lin', visualDescription, ...more })
  const read = ({ store }: TestDevice) => store.worlds.getWorld(worldId)!.characters[0]!
  const listTold = () => [home, studio].map(({ store }) => takeUntoldReplacements<OverwrittenText>(store, worldId))
  const sync = async (...devices: TestDevice[]) => {
    for (const device of devices) await device.sync()
  }
  save(home, 'Red coat')
  await sync(home, studio)
  // Remembers what studio's editor showed when editing began, which is 'Red coat'. Home's addition
  // arrives only after this.
  const textsBeforeEditing = readAssetTexts(read(studio))
  save(home, 'Red coat, wet')
  await sync(home, studio)
  // Studio took over the newer text without having written anything itself, so nobody has lost
  // words and neither side has anything to report.
  expect(listTold()).toEqual([[], []])

  // Studio's store already holds 'Red coat, wet', but the texts handed over still say 'Red coat'.
  // That difference shows that the newer words were replaced unread.
  save(studio, 'Grey coat', { textsBeforeEditing })
  await sync(studio, home, studio)
  const [[told, ...others], here] = listTold() as [OverwrittenText[], OverwrittenText[]]
  // Only home, whose words were replaced, is told. Studio, which replaced them, gets nothing.
  expect([told?.by, others, here]).toEqual(['device', [], []])
  // Taking the reports also uses them up, so a second call finds both lists empty.
  expect(listTold()).toEqual([[], []])
  // The report itself identifies the version to return to, so it can be passed on without looking
  // anything up.
  home.store.worldImageHistory.activateWorldAssetImageVersion(told!)
  expect(read(home).dna).toMatchObject({ visualDescription: 'Red coat, wet' })
  await sync(home, studio)
  // Returning to the older words replaces studio's text in turn, but this was done knowingly and
  // must not set off another report.
  expect(listTold()).toEqual([[], []])
})

test('a prompt that another device has replaced unread is told where it was written, and comes back with undo', async () => {
  const { home, studio, id } = await shareProject()
  const save = ({ store }: TestDevice, data: JsonRecord, shot: Partial<GeneratedScriptShot>) => {
    const script = createSampleScript([createSampleShot({ index: 1, id: 'gulls', finalPromptSource: 'user', ...shot })])
    const nodes = { 'image-generation': data, script: { script } }
    const windows = Object.entries(nodes).map(([type, content]) => createSampleWindow({ id: type, type, data: content }))
    store.canvas.saveCanvasDocument(id, { ...createEmptyDocument('solo'), id: 'canvas', windows })
  }
  const listTold = () => [home, studio].map(({ store }) => takeUntoldReplacements(store, id))
  const [own, other] = [{ prompt: 'Gulls' }, { prompt: 'Rain' }]
  const shot = { ...createSampleShot({ index: 1 }), finalPrompt: 'Gulls', finalPromptSource: 'user' as const }
  // The flag says whether the prompt being replaced arrived without having been read. Whoever
  // edits has to state it, as the texts alone do not show it.
  const replace = (text: string, isOverUnseen: boolean) => createUserPromptUpdate(shot, isOverUnseen, text)
  save(home, own, { finalPrompt: 'Gulls' })
  for (const device of [home, studio]) await device.sync()
  save(studio, { prompt: 'Gulls at dawn' }, replace('Gulls at dawn', false))
  for (const device of [studio, home]) await device.sync()
  save(home, own, { finalPrompt: 'Gulls' })
  for (const device of [home, studio]) await device.sync()
  // Up to here each device has overwritten prompts that it had seen, in both directions, so no
  // report may arise.
  expect(listTold()).toEqual([[], []])

  // Now studio replaces home's 'Gulls' unread. Both forms of a prompt are covered: the node keeps
  // the replaced one through keepUnseenPrompt, the shot through the flag.
  save(studio, { ...other, ...keepUnseenPrompt('image-generation', own, 'Rain') }, replace('Rain', true))
  for (const device of [studio, home, studio]) await device.sync()
  // Home gets one entry for each place, and the one in the script also names the shot, since the
  // window alone would not say which prompt is meant.
  expect(listTold()).toEqual([[{ windowId: 'image-generation' }, { windowId: 'script', shotId: 'gulls' }], []])
  const document = readCanvasDocument(home.store.canvas.getCanvasDocument(id), 'solo')!
  expect(document.windows[0]?.data).toMatchObject(other)
  // Exact equality shows that undo brings back the prompt and also removes the kept copy, so the
  // same replacement is not offered again.
  expect(returnReplacedWork(document, 'image-generation')?.windows[0]?.data).toEqual(own)
})

// Once both devices share the single picture, and once each has added its own. The losing
// description has to be found in the history either way.
for (const hasOtherPicture of [false, true]) {
  test(`of two descriptions of a place ${hasOtherPicture ? 'with pictures of their own ' : ''}one stays, and its history brings the other back`, async () => {
    const { home, studio, worldId, sceneId } = await shareProject()
    const show = ({ store }: TestDevice, content: string) => {
      const image = { blobHash: addTestBlob(store, content), generationPrompt: content }
      store.worlds.attachSceneAsset(sceneId, { blobHash: image.blobHash, role: 'reference' })
      store.repositories.worlds.recordAssetImageVersion({ worldId, entityKind: 'scene', entityId: sceneId, source: 'generated', ...image })
    }
    show(home, 'quay')
    await home.sync()
    await studio.sync()
    for (const [name, device] of Object.entries({ home, studio })) {
      if (hasOtherPicture) show(device, name)
      device.store.worlds.updateScene(sceneId, { description: `Seen from ${name}` })
    }
    for (const device of [home, studio, home]) await device.sync()

    const read = ({ store }: TestDevice) => store.worlds.getWorld(worldId)!
    const describe = (device: TestDevice) => read(device).scenes.map(({ description }) => description)
    expect([home, studio].map(describe)).toEqual([['Seen from studio'], ['Seen from studio']])
    const key = { worldId, entityKind: 'scene', entityId: sceneId } as const
    // Looked up on studio although it was written on home, so the history entry must have
    // travelled with the losing description.
    const other = read(studio).assetImageVersions.find(({ description }) => description === 'Seen from home')!
    studio.store.worldImageHistory.activateWorldAssetImageVersion({ ...key, versionId: other.id })
    expect(describe(studio)).toEqual(['Seen from home'])
  })
}

// Contrast to the test before: there a picture version could hold the losing description. Here
// there is none, so both texts are joined and neither is lost.
test('of a place without a picture both descriptions stay, one below the other', async () => {
  const { home, studio, worldId, sceneId } = await shareProject()
  for (const [name, { store }] of Object.entries({ home, studio })) store.worlds.updateScene(sceneId, { description: `Seen from ${name}` })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    expect(store.worlds.getWorld(worldId)?.scenes).toMatchObject([{ description: 'Seen from studio\n\nSeen from home' }])
  }
})

// Lore has no fixed fields, so each entry shows the rule for one kind of value: text, list, nested
// record, number, removed entry and newly added entry.
test('the lore of a World says what both devices have written into it', async () => {
  const { home, studio, worldId } = await shareProject()
  const write = ({ store }: TestDevice, lore: JsonRecord) => store.worlds.updateWorld(worldId, { lore })
  const laws = ['Nobody flies', 'Two moons']
  write(home, { era: '铁器时代。', laws, capital: { name: 'Port' }, moons: 2, old: 'Gone' })
  await home.sync()
  await studio.sync()
  // Home drops the first law and adds one, adds a river to the capital, and leaves out 'old',
  // which studio keeps unchanged and which therefore disappears.
  write(home, {
    era: '铁器时代。帆船。',
    laws: ['Two moons', 'Salt is money'],
    capital: { name: 'Port', river: 'Lee' },
    moons: 3,
    tides: 'High',
  })
  write(studio, { era: '铁器时代。城墙。', laws: [...laws, 'No iron'], capital: { name: 'Quay' }, moons: 4, old: 'Gone', tides: 'Low' })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    // The era is merged by sentence although no spaces separate them. The lists lose what home
    // removed and gain what each added. Two different numbers cannot be merged, so 3 and 4 become
    // one text with studio's first, and the two tides are joined likewise.
    expect(store.worlds.getWorld(worldId)?.world.lore).toEqual({
      era: '铁器时代。城墙。帆船。',
      laws: ['Two moons', 'No iron', 'Salt is money'],
      capital: { name: 'Quay', river: 'Lee' },
      moons: '4\n\n3',
      tides: 'Low\n\nHigh',
    })
  }
})

// A voice profile is made of fields that depend on each other, so it is taken from one device
// entirely.
test('of two voices that a character gets apart it has one whole, and the one that a user has chosen', async () => {
  const { home, studio, worldId } = await shareProject()
  const [ann, bo] = ['Ann', 'Bo'].map((name) => home.store.worlds.createCharacter(worldId, { name, gender: 'female' }).id) as [
    string,
    string,
  ]
  await home.sync()
  await studio.sync()
  const recording = { source: 'uploaded', sampleBlobHash: addTestBlob(home.store), mimeType: 'audio/wav', bindingSource: 'manual' }
  // Home gives the recording to both characters, so Ann meets a second deliberate choice on
  // studio, while Bo meets none.
  for (const id of [ann, bo]) home.store.worlds.updateCharacter(id, { voiceProfile: { ...recording, id, name: 'Mine' } })
  const chosen = { ...createCharacterVoiceProfile(DEFAULT_VOICE_CATALOG[0]!) }
  studio.store.worlds.updateCharacter(ann, { voiceProfile: chosen })
  // Changes only Bo's gender. Whatever voice goes with that on studio was not picked by a user and
  // must not displace home's recording.
  studio.store.worlds.updateCharacter(bo, { gender: 'male' })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    const voices = store.worlds.getWorld(worldId)!.characters.map(({ voiceProfile }) => voiceProfile)
    // Ann has the catalogue voice with no field of the recording mixed in, and Bo keeps the
    // recording despite the changed gender.
    expect(voices).toEqual([chosen, { ...recording, id: bo, name: 'Mine' }])
  }
})

// Covers a lock on either device and on both. In the last case two shots lock the same scene at
// the same revision number but mean different pictures.
for (const lockers of [['home'], ['studio'], ['home', 'studio']]) {
  test(`shots that ${lockers.join(' and ')} locked to a picture keep it where the other device has made another of the same revision`, async () => {
    const { home, studio, worldId, sceneId, episodeId } = await shareProject()
    const locks = Object.entries({ home, studio }).map(([name, { store }], index) => {
      const blobHash = addTestBlob(store, name)
      store.worlds.attachSceneAsset(sceneId, { blobHash, role: 'reference' })
      const { revision } = store.worlds.getWorld(worldId)!.scenes[0]!
      // Without a lock this is false, and spreading false adds nothing, so the shot is created
      // without a reference policy.
      const policy = lockers.includes(name) && { referencePolicy: { sceneRef: { id: sceneId, revision } } }
      const { id } = store.production.createShot(episodeId, { index: index + 1, prompt: name, sceneId, ...policy })
      return { id, blobHash, revision, isLocked: lockers.includes(name) }
    })
    // Checks the precondition: each device counted its own picture as the same revision. If the
    // numbers differed, the collision would not arise and the rest would prove nothing.
    expect(locks[0]!.revision).toBe(locks[1]!.revision)
    // The fourth sync lets studio receive whatever home sent in its second one, so both stores can
    // be compared in their final state.
    for (const device of [home, studio, home, studio]) await device.sync()
    for (const { store } of [home, studio]) {
      const snapshots = store.repositories.worlds.listAssetRevisionSnapshots(worldId)
      for (const { id, blobHash } of locks.filter(({ isLocked }) => isLocked)) {
        // The revision is read from the merged shot instead of the remembered lock, because it may
        // have been renumbered. With two locks the numbers must differ by now, as one number can
        // lead to only one of the two pictures.
        const { revision } = store.production.getShot(id)!.referencePolicy.sceneRef as { revision: number }
        // Exactly one snapshot has to match, and it must hold the picture the shot was locked to
        // on its own device, even if the scene now shows the other one.
        expect(findLockedSnapshot(snapshots, 'scene', sceneId, revision)).toMatchObject([{ blobHash }])
      }
    }
  })
}
