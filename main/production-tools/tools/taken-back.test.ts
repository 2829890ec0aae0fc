/*
 * Tests that what an agent changes through the tools can be taken back with what the answers hold,
 * and that a new name spreads to the right texts and no others. openFilm sets up a fresh film for
 * each test and hands out readState, a snapshot of project, World, shots and canvas without values
 * that are bound to differ. The rows of CALLS run through takeBack, which makes the calls, gathers
 * the opposite ones and runs those in reverse, after which the snapshot must equal the first. The
 * tests on names call the tools one by one and compare texts and warnings.
 */
import { expect, test } from 'vitest'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { episodeIds } from '#schema/canvas/episode-ids'
import { createSampleWindow } from '#schema/canvas/sample-canvas'
import { isEqual } from '#schema/is-equal'
import { readString } from '#schema/record-reading'
import { addTestBlob } from '../../store/test-store'
import { openTestTools } from '../test-tools'

type Film = Awaited<ReturnType<typeof openFilm>>
type Call = [tool: string, args: object]
/**
 * The ways back that an answer may offer: a token for a deletion, a ready call to another tool, or
 * the former values for the same tool. takeBack looks for them in that order.
 */
type Answer = { undoToken?: string; undo?: { tool: string; args: object }; replaced?: object }

/** What is counted, or worked out anew for each order. */
const UNSEEN = [
  ...['updatedAt', 'revision', 'entityRevision', 'zIndex', 'attachmentId', 'promotedAssetId'],
  ...['generationSource', 'assembledReferences', 'filmedReferences', 'agentWork', 'lastGivenStory'],
  // Who was renamed is known by both names.
  ...['aliases', 'proposedName', 'nameInShots', 'earlierTexts'],
]

/** A film with a clip and pictures, laid out on its canvas. */
async function openFilm() {
  const { store, client, call, createFilm, storeClip } = await openTestTools()
  const film = await createFilm()
  const { projectId, worldId, episodeId, characterId, sceneId, shotIds, canvas } = film
  // The name stands in both texts because the renaming test expects them as "Mira keeps the
  // light." and "Mira in oilskins".
  await call('update_character', { characterId, description: 'Ann keeps the light.', visualDescription: 'Ann in oilskins' })
  const clip = await storeClip('red')
  const { blobHash } = clip
  // Two pictures, so that the character has a version that is not the current one, which
  // activate_world_asset_image_version needs.
  for (const content of ['first', 'second']) {
    await call('save_world_asset_image', { worldId, entityKind: 'character', entityId: characterId, blobHash: addTestBlob(store, content) })
  }
  await call('save_world_asset_image', { worldId, entityKind: 'scene', entityId: sceneId, blobHash: addTestBlob(store, 'room') })
  await call('sync_episode_to_canvas', { projectId, episodeId, shotVideos: shotIds.map((shotId) => ({ shotId, blobHash })) })
  // Several tests compare this sentence word for word after a renaming, and the row that changes
  // the story by hand repeats it with the new name.
  await call('sync_episode_to_canvas', { projectId, episodeId, storyText: 'Ann climbs, and lights the lamp.' })
  const targetAsset = { kind: 'character_sheet', entityId: characterId, name: 'Ann' }
  const picture = createSampleWindow({ id: 'sheet', type: 'image-generation', title: 'Ann', data: { targetAsset } })
  // The sheet is saved straight into the store, without a tool. canvas() is read at this point so
  // that the windows from both syncs stay in the document.
  store.canvas.saveCanvasDocument(projectId, { ...canvas(), windows: [...canvas().windows, picture] })
  // Reads everything anew at each call. Only current pictures count, since taking back a new
  // picture may leave it behind as an older version. Windows and lines are sorted, and lines are
  // reduced to their two ends, so that a line put back with another id or in another order is
  // still the same.
  const readState = () => {
    const { characters, scenes, props, assetImageVersions } = store.worlds.getWorld(worldId)!
    const { windows, connections } = canvas() as CanvasDocument
    const told = {
      project: store.projects.listProjects(),
      world: { characters, scenes, props, pictures: assetImageVersions.filter(({ isCurrent }) => isCurrent) },
      shots: store.production.listShots(episodeId),
      canvas: {
        windows: windows.toSorted((a, b) => a.id.localeCompare(b.id)),
        connections: connections.map(({ fromWindowId, toWindowId }) => `${fromWindowId} ${toWindowId}`).toSorted(),
      },
    }
    // A shot that was brought up to date tells that it lists no things.
    const isUnseen = (key: string, value: unknown) => UNSEEN.includes(key) || (key === 'propRefs' && isEqual(value, []))
    // The replacer sees each key at every depth, so an unseen field is dropped from nested data,
    // too. The round trip through JSON also removes undefined values and leaves plain data for
    // toEqual.
    return JSON.parse(JSON.stringify(told, (key, value) => (isUnseen(key, value) ? undefined : value)))
  }
  /** Some tools tell it behind their answer. */
  async function change(tool: string, args: object): Promise<Answer> {
    // Goes to the client directly, since an answer may come in several text parts. Each part is
    // parsed and merged into one object, where a later part wins over an earlier one.
    const { content } = await client.callTool({ name: tool, arguments: { ...args } })
    return Object.assign({}, ...content.map((part) => JSON.parse(readString(part, 'text')!)))
  }
  return { ...film, store, call, change, storeClip, readState }
}

/**
 * Each key becomes the name of a test. The functions take the film because the ids exist only once
 * it is open, and all the arguments of a row are fixed before its first call runs.
 */
const CALLS: Record<string, (film: Film) => Call[]> = {
  archive_world: ({ worldId }) => [['archive_world', { worldId }]],
  delete_world_assets: ({ worldId, characterId, sceneId }) => [
    ['delete_world_assets', { worldId, assets: [{ kind: 'character', entityId: characterId }] }],
    ['delete_world_assets', { worldId, assets: [{ kind: 'scene', entityId: sceneId }] }],
  ],
  // Picture and description change in one call, so both have to come back from one answer.
  save_world_asset_image: ({ store, worldId, characterId }) => [
    [
      'save_world_asset_image',
      { worldId, entityKind: 'character', entityId: characterId, blobHash: addTestBlob(store, 'third'), description: 'A diver' },
    ],
  ],
  // Picks a version of the character that is not current; openFilm has saved two pictures, so
  // there is one.
  activate_world_asset_image_version: ({ store, worldId, characterId: entityId }) => {
    const { id: versionId } = store.worlds
      .getWorld(worldId)!
      .assetImageVersions.find((version) => version.entityId === entityId && !version.isCurrent)!
    return [['activate_world_asset_image_version', { worldId, entityKind: 'character', entityId, versionId }]]
  },
  'a new name, told in the story, too': ({ projectId, episodeId, characterId }) => [
    ['update_character', { characterId, name: 'Mira' }],
    ['sync_episode_to_canvas', { projectId, episodeId, storyTitle: 'Mira', storyText: 'Mira climbs, and lights the lamp.' }],
  ],
  'a new name, in the text of the story as well': ({ characterId }) => [
    ['update_character', { characterId, name: 'Mira' }],
    ['update_character', { characterId, inStory: { Ann: 'Mira' } }],
    ['update_character', { characterId, name: 'Nora', inStory: { Mira: 'Nora' } }],
  ],
  // The steps build on each other: the World is archived last, so it is the first to come back,
  // and the deletions are then taken back inside a World that is there again.
  everything: ({ worldId, characterId, sceneId, episodeId }) => [
    ['replace_episode_shots', { episodeId, shots: [] }],
    ['delete_world_assets', { worldId, assets: [{ kind: 'character', entityId: characterId }] }],
    ['delete_world_assets', { worldId, assets: [{ kind: 'scene', entityId: sceneId }] }],
    ['archive_world', { worldId }],
  ],
}

/** The calls that take those back, the last one first. */
async function takeBack({ call, change }: Film, calls: readonly Call[]): Promise<void> {
  // Filled from the front, which leaves the way back from the last call in first place.
  const undos: Call[] = []
  for (const [tool, args] of calls) {
    const { undoToken, undo, replaced } = await change(tool, args)
    const deletion: Call | undefined = undoToken ? ['undo_world_asset_deletion', { undoToken }] : undefined
    // Without a token or a ready call, the same tool is called again with the former values laid
    // over its arguments. A call with the name Mira that replaced the name Ann becomes one with
    // the name Ann and the same characterId.
    undos.unshift(deletion ?? (undo ? [undo.tool, undo.args] : [tool, { ...args, ...replaced }]))
  }
  // Starts only after all the changes are made, and waits for each call, because one undo may need
  // the state that the one before it has restored.
  for (const [tool, args] of undos) await call(tool, args)
}

test.each(Object.entries(CALLS))('%s is taken back wholly by the calls that it answers', async (_name, listCalls) => {
  const film = await openFilm()
  // Taken before listCalls, which may already add a blob to the store; the snapshot does not cover
  // blobs.
  const before = film.readState()
  await takeBack(film, listCalls(film))
  expect(film.readState()).toEqual(before)
})

test('a World whose name was taken meanwhile comes back under another, as from the recycle bin', async () => {
  const { call, change, worldId, store } = await openFilm()
  const { undo } = await change('archive_world', { worldId })
  // Takes the name of the archived World while it is away, which forces the other name on its
  // return.
  await call('create_world', { name: 'Dawn' })
  expect(await call(undo!.tool, undo!.args)).toMatchObject({ name: 'Dawn-1', warning: expect.stringContaining('Dawn-1') })
  // The project has the same World active again, by id, although its name is now another.
  expect(store.projects.listProjects()[0]?.activeWorldId).toBe(worldId)
})

test('a new name is in shots and titles at once, and the answer tells where the former one still stands', async () => {
  const { call, worldId, characterId, sceneId, shotIds, node, store } = await openFilm()
  // Two neighbours of the name Ann: Ann Lee is somebody else and must stay as she is, while the
  // text on Ann (wet) has to follow the new name.
  await call('create_character', { worldId, name: 'Ann Lee', gender: 'female' })
  await call('create_character', { worldId, name: 'Ann (wet)', gender: 'female', description: 'Ann after the storm, with Ann Lee' })
  await call('update_shot', { shotId: shotIds[0], prompt: '@Ann climbs the stairs to @Ann Lee' })
  await call('update_shot', { shotId: shotIds[1], dialogue: 'Ann: I am Ann.' })
  // Only the name at the end differs between the looks, so the warnings below depend on who is
  // named and on nothing else in the text.
  const look = (name: string) => ({ sceneId, visualDescription: `Brass lamps, all polished by ${name}` })
  expect((await call('update_scene', look('Ann'))).warning).toContain('earlier look')
  const { warning } = await call('update_character', { characterId, name: 'Mira' })
  expect([node('sheet').title, store.production.getShot(shotIds[0])?.prompt]).toEqual(['Mira', '@Mira climbs the stairs to @Ann Lee'])
  for (const told of [
    'say Mira now',
    `says "Ann" in ${shotIds[1]}.`,
    'texts on Lamp room still say Ann.',
    'story on the canvas still says Ann',
  ])
    expect(warning).toContain(told)
  expect(store.worlds.getWorld(worldId)!.characters.map(({ dna }) => [dna.profile, dna.visualDescription])).toEqual(
    expect.arrayContaining([
      ['Mira keeps the light.', 'Mira in oilskins'],
      ['Mira after the storm, with Ann Lee', expect.anything()],
    ]),
  )
  // The text writes the room in lower case, yet the warning about its new name has to find it.
  await call('create_character', { worldId, name: 'Bo', gender: 'male', description: 'Sleeps in the lamp room' })
  expect((await call('update_scene', { sceneId, name: 'Watch room' })).warning).toContain('texts on Bo still say Lamp room.')
  // Putting the new name where the former one stood is no change of the look, so there is no
  // warning. Naming Ann Lee instead brings in somebody else, and the pictures count as showing an
  // earlier look.
  expect(await call('update_scene', look('Mira'))).not.toHaveProperty('warning')
  expect((await call('update_scene', look('Ann Lee'))).warning).toContain('earlier look')
})

// The callback gets a whole row, not its inStory field. Spreading it into the arguments therefore
// adds inStory in the first case and nothing in the second.
test.each([{ inStory: { 'Old Ann': 'Old Eve', Ann: 'Eve' } }, {}])(
  'whoever gives somebody another name hears which shots still say a short one, with %j',
  async (inStory) => {
    const { call, worldId, characterId, shotIds } = await openFilm()
    // Annie contains Ann but is another person, so neither her name nor her speaker label may be
    // taken for the short one.
    await call('create_character', { worldId, name: 'Annie', gender: 'female' })
    await call('update_character', { characterId, name: 'Old Ann' })
    const [speaking, other] = shotIds
    await call('update_shot', { shotId: speaking, prompt: '@Annie waits.', dialogue: 'Annie: Put it in the barn, Ann.' })
    await call('update_shot', { shotId: other, prompt: '@Annie and @Old Ann wait.' })
    // The full stop right after the id ends the list of shots. The other shot, which has Ann only
    // inside Annie and Old Ann, must not follow it.
    const told = expect.stringContaining(`"Ann" is still said in ${speaking}.`)
    expect(await call('update_character', { characterId, name: 'Old Eve', ...inStory })).toMatchObject({ warning: told })
    await call('update_shot', { shotId: speaking, dialogue: 'Annie: Put it in the barn, Eve.' })
    // The line now says Eve, so this warning has to be gone; the fallback to an empty text covers
    // an answer without any warning.
    expect((await call('update_character', { characterId, ...inStory })).warning ?? '').not.toContain('still said')
  },
)

test('somebody whose new name has the short one, too, is rightly called so', async () => {
  const { call, characterId, shotIds } = await openFilm()
  await call('update_character', { characterId, name: 'Old Ann' })
  await call('update_shot', { shotId: shotIds[0], dialogue: 'Ben: Put it in the barn, Ann.' })
  // Ann is part of Ann Lee just as it was of Old Ann, so the line in the shot still fits and is
  // not reported.
  expect((await call('update_character', { characterId, name: 'Ann Lee' })).warning).not.toContain('still said')
})

test('whoever makes a woman of a man hears which shots may still tell of him', async () => {
  const { call, characterId, shotIds } = await openFilm()
  await call('update_shot', { shotId: shotIds[0], prompt: '@Ann shuts the door behind her.' })
  // The gender is cleared first, so that the two changes below start from a known state: from none
  // to female, where "her" fits the prompt, and then from female to male, where it no longer does.
  const { gender } = await call('update_character', { characterId, gender: null })
  const change = async (next: string) => (await call('update_character', { characterId, gender: next })).warning
  expect(gender).toBe(null)
  expect(await change('female')).not.toContain('may still tell')
  expect(await change('male')).toContain(`somebody female, as in "her": ${shotIds[0]}`)
})

test("somebody's hat goes by their new name, and by the former one once that is taken back", async () => {
  const { call, worldId, characterId, shotIds, store } = await openFilm()
  const { id: propId } = await call('create_prop', { worldId, name: "Ann's hat" })
  await call('update_shot', { shotId: shotIds[0], prompt: "@Ann puts on @Ann's hat." })
  // A function, because the texts are read once after the renaming and again after it is taken
  // back.
  const readTexts = () => [store.repositories.worlds.requireProp(propId).name, store.production.getShot(shotIds[0]!)!.prompt]
  const { replaced, warning } = await call('update_character', { characterId, name: 'Mira' })
  // The prompt names both the person and the hat, and the two references begin alike. Each has to
  // change to its own new name.
  expect([readTexts(), warning]).toEqual([
    ["Mira's hat", "@Mira puts on @Mira's hat."],
    expect.stringContaining("The new name is also in Mira's hat."),
  ])
  // The former values of the character are enough: the hat and the shot follow without a call of
  // their own.
  await call('update_character', { characterId, ...replaced })
  expect(readTexts()).toEqual(["Ann's hat", "@Ann puts on @Ann's hat."])
})

test('a name of one character is changed where it surely is one, and the answer tells where it may be another word', async () => {
  const { call, worldId, shotIds, store } = await openFilm()
  const { id: characterId } = await call('create_character', { worldId, name: '光', gender: 'male' })
  // The same character stands here once after an @, where it is surely the name, and once without
  // a mark, where it may be a word. Only the first is changed, and the shot is named in the
  // warning.
  await call('update_shot', { shotId: shotIds[0], prompt: '@光が灯台をのぼり、光が差す。' })
  await call('update_shot', { shotId: shotIds[1], prompt: '@光が手をふる。', dialogue: '光：おはよう' })
  const { warning } = await call('update_character', { characterId, name: '健太' })
  // In the second shot the name follows an @ or stands before the colon of a speaker, so every
  // place changes. Its prompt also holds the dialogue as a line of its own.
  expect(shotIds.slice(0, 2).map((id) => store.production.getShot(id))).toMatchObject([
    { prompt: '@健太が灯台をのぼり、光が差す。' },
    { prompt: '@健太が手をふる。\n健太：おはよう', dialogue: '健太：おはよう' },
  ])
  expect(warning).toContain(`which may be an ordinary word there: ${shotIds[0]}.`)
})

test('a story is given a new name only where that can be taken back, also when the user has written it', async () => {
  const { call, projectId, characterId, episodeId, canvas, node, store } = await openFilm()
  const { script, story } = episodeIds(episodeId)
  // Tries the name in capitals, as a word, and inside Joanna. The first two change, with the
  // capitals kept as MIRA, and Joanna stays whole.
  const own = createSampleWindow({ id: 'own', type: 'text-editor', data: { text: 'ANN! Ann hears Joanna.' } })
  // The line joins the user's own text to the script of the episode, which makes it a text of this
  // story beside the one from the sync.
  const joined = { id: 'line', fromWindowId: 'own', toWindowId: script, createdAt: own.createdAt }
  store.canvas.saveCanvasDocument(projectId, {
    ...canvas(),
    windows: [...canvas().windows, own],
    connections: [...canvas().connections, joined],
  })
  const texts = () => [node('own').data.text, node(story).data.text]
  await call('update_character', { characterId, name: 'Mira', inStory: { Ann: 'Mira' } })
  expect(texts()).toEqual(['MIRA! Mira hears Joanna.', 'Mira climbs, and lights the lamp.'])

  const before = texts()
  // Joanna is already in the user's text. Once Mira were called so as well, the way back could not
  // tell the two apart, so both texts stay, replaced has only the name, and the warning points to
  // another tool.
  const { warning, replaced } = await call('update_character', { characterId, name: 'Joanna', inStory: { Mira: 'Joanna' } })
  expect([texts(), replaced, warning]).toEqual([before, { name: 'Mira' }, expect.stringContaining('sync_episode_to_canvas')])
})

test("somebody's house has their new name in the story once it is called by it, and the answer tells where the former one is left", async () => {
  const { call, worldId, characterId, projectId, episodeId, node } = await openFilm()
  const { id: sceneId } = await call('create_scene', { worldId, name: 'House of Ann' })
  await call('sync_episode_to_canvas', { projectId, episodeId, storyText: 'Ann sleeps in House of Ann.' })
  const text = () => node(episodeIds(episodeId).story).data.text
  const inStory = { Ann: 'Mira' }
  await call('update_character', { characterId, name: 'Mira', inStory })
  // The person's name changes on its own, but not inside the name of the house, which is still
  // called House of Ann.
  expect(text()).toBe('Mira sleeps in House of Ann.')
  expect((await call('update_character', { characterId, inStory })).warning).toContain('says Ann only within House of Ann.')
  // Now that the scene itself has the new name, the story may follow, and nothing is left to warn
  // of.
  const { replaced, warning } = await call('update_scene', { sceneId, name: 'House of Mira', inStory })
  expect([text(), warning]).toEqual(['Mira sleeps in House of Mira.', undefined])
  await call('update_scene', { sceneId, ...replaced })
  // Taking back the name of the house restores just that: the person who sleeps there is still
  // Mira.
  expect(text()).toBe('Mira sleeps in House of Ann.')
})

test('a clip that an agent has put another in the place of comes back', async () => {
  const film = await openFilm()
  const { projectId, episodeId, shotIds, node, storeClip } = film
  const clip = { projectId, windowId: episodeIds(episodeId).video(shotIds[0]) }
  const shown = () => node(clip.windowId).data.videoBlobHash
  const before = shown()
  const [green, blue] = [await storeClip('green'), await storeClip('blue')]
  // The window goes from the first clip to green, to blue and back to green, so the way back has
  // to pass through each step in reverse to end at the clip it began with.
  await takeBack(film, [
    ['replace_canvas_media', { ...clip, blobHash: green.blobHash }],
    ['replace_canvas_media', { ...clip, blobHash: blue.blobHash }],
    ['activate_canvas_media_version', { ...clip, blobHash: green.blobHash }],
  ])
  expect(shown()).toBe(before)
})
