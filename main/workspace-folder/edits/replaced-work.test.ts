/*
 * Checks that nothing the user wrote is lost when something outside the canvas page replaces it.
 * Each entry of the table of outsiders sets up a place, has the user's word "Mine" written there
 * and lets another source overwrite it. The search then collects what every place says now and
 * what undo or the asset's history can bring back. The test at the end expects the other word now
 * and "Mine" among the two. It also compares the replacements that the store still has to tell
 * with a fixed list for each outsider.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { CanvasHistoryManager } from '#interface-rules/canvas/canvas-history-manager'
import { listWorkReplacements } from '#interface-rules/canvas/work-replacements'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { OverwrittenWork } from '#schema/canvas/replaced-work/index'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { type JsonRecord, toList, toRecord, toText } from '#schema/record-reading'
import type { WorldAssetImageVersion } from '#schema/records/world'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { listTextVersions } from '#schema/worlds/earlier-texts'
import type { KeptTexts } from '#schema/worlds/overwritten-texts'
import { openTestTools } from '../../production-tools/test-tools'
import type { LocalStore } from '../../store'
import { addTestBlob, openTestStore } from '../../store/test-store'
import { takeUntoldReplacements } from '../../store/untold-replacements'
import { openTestDevices, type TestDevice } from '../../sync/test-devices'
import { newFolder, startService } from '../test-folder'

/**
 * The ids belong to the project and the world, not to one store: after a sync the same ids are
 * used with the store of a second device.
 */
interface Place {
  store: LocalStore
  projectId: string
  worldId: string
}

const transform = { position: [0, 0, 0] }
/**
 * The actor's id stays the same whatever the name, so two stages differ in the word alone. The
 * result serves both as a node's data and as arguments of the agent's tools.
 */
const stage = (name: string) => ({ objects: [{ id: 'actor', kind: 'actor', name, transform }], cameras: [] })

/** A text, a stage, a prompt, a storyboard row and the descriptions of two assets that all say the same. */
function write({ store, projectId, worldId }: Place, word: string): void {
  const script = createSampleScript([createSampleShot({ index: 1, visualDescription: word })])
  const contents = {
    'text-editor': { text: word },
    'director-stage': stage(word),
    'image-generation': { prompt: word },
    script: { script },
  }
  // A window has its type as id, so a second call replaces the data of the same five windows
  // instead of adding others, and a told window can be recognized by its type.
  const windows = Object.entries(contents).map(([type, data]) => createSampleWindow({ id: type, type, data }))
  store.canvas.saveCanvasDocument(projectId, { ...createSampleDocument(windows) })
  // Both lists need at least one entry, which is why the scene and the prop are created before the
  // first call.
  const { scenes, props } = store.worlds.getWorld(worldId)!
  store.worlds.updateScene(scenes[0]!.id, { description: word })
  store.worlds.updateProp(props[0]!.id, { description: word })
}

/** What a node says where `write` and the agent's tools put it, and nowhere else. */
function readWord({ script, objects, text, prompt }: JsonRecord): string {
  // A node fills just one of the four places and the others add nothing to the joined text. For a
  // stage made with "Old" there is no row, text or prompt, so the actor's name alone gives "Old".
  const [row, actor] = [toRecord(script).shots, objects].map((list) => toRecord(toList(list)[0]))
  return [row?.visualDescription, actor?.name, text, prompt].map(toText).join('')
}

/**
 * Gives the scene an image version. The search looks for a scene's earlier description on such
 * versions, while a prop is looked up in its text history.
 */
function showPicture(store: LocalStore, worldId: string, entityId: string): void {
  const blobHash = addTestBlob(store, 'quay')
  store.worlds.attachSceneAsset(entityId, { blobHash, role: 'reference' })
  store.repositories.worlds.recordAssetImageVersion({ worldId, entityKind: 'scene', entityId, source: 'generated', blobHash })
}

function openPlace(store: LocalStore): Place {
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  const sceneId = store.worlds.createScene(worldId, { name: 'Quay' }).id
  showPicture(store, worldId, sceneId)
  store.worlds.createProp(worldId, { name: 'Rope' })
  const place = { store, worldId, projectId: store.projects.createProjectFromWorld('Dawn', worldId).id }
  // "Old" is the state before the user writes. A package exported at this point holds it.
  write(place, 'Old')
  return place
}

/** What the canvas says now and after undo, and what the assets say and can say again by their history. The prop has no picture. */
function search({ store, projectId, worldId }: Place) {
  const document = store.canvas.getCanvasDocument(projectId) as CanvasDocument & Record<string, unknown>
  const manager = new CanvasHistoryManager()
  // Each replacement becomes one step in a fresh history, with the document as it was before as
  // the state to return to.
  for (const { before, commit } of listWorkReplacements(document)) manager.record(before, document, commit)
  const read = ({ windows }: CanvasDocument) => Object.fromEntries(windows.map(({ type, data }) => [type, readWord(data)]))
  const { scenes, props, assetImageVersions } = store.worlds.getWorld(worldId)!
  // A version without a description adds an empty text, and several are joined by commas, so
  // callers look for a word inside the result instead of comparing it whole.
  const describe = (versions: WorldAssetImageVersion[]) => versions.map(({ description }) => description).join()
  const earlier = assetImageVersions.filter(({ isCurrent }) => !isCurrent)
  const { undoCount: stepCount } = manager.getState()
  // Takes back as many steps as were recorded, each from the result of the one before. With no
  // steps the document itself comes out, and "Mine" would then be missing from the undone side.
  const undone = Array.from({ length: stepCount }).reduce<CanvasDocument>((shown) => manager.undo(shown) ?? shown, document)
  const places: Record<'now' | 'undone', Record<string, string>> = {
    now: { ...read(document), scene: scenes[0]!.description ?? '', prop: props[0]!.description ?? '' },
    undone: { ...read(undone), scene: describe(earlier), prop: describe(listTextVersions('prop', props[0]!)) },
  }
  return { ...places, stepCount }
}

const replaceInFiles = (folder: string, name: string, from: string, to: string) => {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((path) => path.endsWith(name))
  // Without a matching file the edit would do nothing, and the test would fail later with a less
  // telling message.
  expect(paths.length).toBeGreaterThan(0)
  for (const path of paths) {
    const file = join(folder, path)
    writeFileSync(file, readFileSync(file, 'utf8').replaceAll(from, to))
  }
}

/** Each replaces what the user has written, which says 'Mine', by something else. */
const OUTSIDERS: Record<string, () => Promise<Place>> = {
  async 'the workspace folder'() {
    const place = openPlace(openTestStore())
    const [service, root] = [await startService(place.store), newFolder()]
    await service.selectRoot(root)
    write(place, 'Mine')
    // The files must say "Mine" before they are edited, as the replacement finds nothing in a file
    // that still says "Old".
    await service.flushPendingChanges()
    for (const name of ['canvas.json', 'world.json']) replaceInFiles(root, name, '"Mine"', '"Theirs"')
    await service.rescan()
    return place
  },
  async 'a package'() {
    const place = openPlace(openTestStore())
    const packagePath = join(newFolder(), 'dawn.tovanproject')
    // Exported before the user writes, so the import brings "Old" back over "Mine". That is why
    // the final check accepts "Old" as well as "Theirs".
    await place.store.packages.exportProjectPackage(place.projectId, packagePath)
    write(place, 'Mine')
    await place.store.packages.importProjectPackage(packagePath)
    return place
  },
  async 'another device'() {
    const { home, studio } = await openTestDevices()
    const place = openPlace(home.store)
    const at = ({ store }: TestDevice) => ({ ...place, store })
    // The studio needs the project and the world before it can write to them under the same ids,
    // so home syncs first.
    await home.sync()
    await studio.sync()
    write(at(home), 'Mine')
    write(at(studio), 'Theirs')
    // Home goes first and last: its "Mine" is out before the studio syncs, and the last round
    // fetches what the studio sent. The place returned is home's, where "Mine" must survive.
    for (const device of [home, studio, home]) await device.sync()
    return place
  },
  async 'an agent'() {
    const { store, call, createFilm } = await openTestTools()
    const { projectId, worldId, sceneId, canvas } = await createFilm()
    showPicture(store, worldId, sceneId)
    const { id: propId } = store.worlds.createProp(worldId, { name: 'Rope', description: 'Mine' })
    const { id: episodeId } = await call('upsert_episode', { projectId, title: 'One' })
    const [shot] = await call('replace_episode_shots', { episodeId, shots: [{ index: 1, prompt: 'Old' }] })
    await call('sync_episode_to_canvas', { projectId, episodeId, storyText: 'Old' })
    const { revision } = await call('get_canvas_document', { projectId })
    const { windowId } = await call('update_director_stage', { projectId, expectedRevision: revision, ...stage('Old') })
    // The clip has words of its own, which don't follow its shot.
    const written = JSON.stringify(canvas())
      .replaceAll('"prompt":"Old"', '"prompt":"Mine, closer"')
      .replaceAll('"promptSource":"script"', '"promptSource":"user"')
      .replaceAll('"Old"', '"Mine"')
    // Saved directly in the store, as the user's work, not through a tool. The prompts were
    // replaced before the general "Old", which would otherwise have turned them into plain "Mine".
    store.canvas.saveCanvasDocument(projectId, JSON.parse(written))
    store.worlds.updateScene(sceneId, { description: 'Mine' })

    await call('sync_episode_to_canvas', { projectId, episodeId, storyText: 'Theirs' })
    await call('update_shot', { shotId: shot.id, prompt: 'Theirs' })
    // The canvas has been saved since the first revision was read, so the tool is given the
    // present one.
    const { revision: expectedRevision } = await call('get_director_stage', { projectId, windowId })
    await call('update_director_stage', { projectId, windowId, expectedRevision, ...stage('Theirs') })
    await call('update_scene', { sceneId, description: 'Theirs' })
    await call('update_prop', { propId, description: 'Theirs' })
    return { store, projectId, worldId }
  },
}

/** Of what the user hears from the store. Of the canvas its page tells all but what another device has done. */
const TOLD: Record<string, string[]> = {
  'the workspace folder': ['scene', 'prop'],
  'a package': ['scene', 'prop'],
  'another device': ['scene', 'director-stage', 'image-generation', 'script'],
}

test.each(Object.keys(OUTSIDERS))('what is replaced by %s comes back with undo, or is in the history', async (outsider) => {
  const place = await OUTSIDERS[outsider]!()
  const { now, undone, stepCount } = search(place)
  // The world comes before the project, so the expected lists name assets before windows.
  const told = [place.worldId, place.projectId].flatMap((id) =>
    takeUntoldReplacements<Partial<KeptTexts & OverwrittenWork>>(place.store, id),
  )
  // An asset is known by its kind and a node by its window id. The agent has no entry in the list,
  // so nothing may be left to tell after its changes.
  expect(told.map(({ entityKind, windowId }) => entityKind ?? windowId)).toEqual(TOLD[outsider] ?? [])
  const prompt = outsider === 'an agent' ? 'video-generation' : 'image-generation'
  for (const place of ['text-editor', 'director-stage', prompt, 'script', 'scene', 'prop']) {
    expect(now[place], place).toMatch(/Theirs|Old/)
    // The name of the place is the message on failure, since one run checks six of them.
    expect([now[place], undone[place]].join(), place).toContain('Mine')
  }
  // A file and a package replace all of it at once.
  if (['the workspace folder', 'a package'].includes(outsider)) expect(stepCount).toBe(1)
})
