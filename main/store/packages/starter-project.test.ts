/*
 * Tests how the starter project is created, found again and told apart from the user's own
 * projects, using the real packages among the app's resources. Each test opens a store of its own,
 * so the flags and ids that are kept in the settings don't carry over. The first tests follow the
 * first start and repeated requests, the parametrised one checks the content of each language's
 * package, and the last two build small canvases by hand to try the search by node role.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { restoreMediaGenerationSettings } from '#schema/canvas/media-generation-settings'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import { findCatalogueVoice } from '#schema/production/voices/voice-catalogue'
import { suitsAge } from '#schema/production/voices/voice-choice'
import { type JsonRecord, readString } from '#schema/record-reading'
import { openTestStore } from '../test-store'

/**
 * Resolved from this folder, three levels up to the root, so the working directory of the test run
 * doesn't matter.
 */
const packageIn = (language: string) => join(import.meta.dirname, `../../../resources/starter-projects/${language}.tovanproject`)
const PACKAGE = packageIn('en')

test('a new store receives the starter project once, and the user opens it', async () => {
  const store = openTestStore()
  await store.starterProject.initializeStarterProject(PACKAGE)
  const [project] = store.projects.listProjects()
  // The import makes a duplicate, whose name gets a copy mark; the plain name shows that the mark
  // was removed again.
  expect(project?.name).toBe('The Lamp at Moon Harbour')
  expect(store.starterProject.getStarterProjectId()).toBe(project!.id)
  expect(store.settings.getActiveProjectId()).toBeNull()
  // Holds only while both dates of the project are equal and its world isn't newer, so the
  // renaming after the import must not count as an edit.
  expect(store.starterProject.findUntouchedStarter()?.id).toBe(project!.id)

  store.projects.deleteProject(project!.id)
  // The flag from the first call ends this one early, though the store is empty again.
  await store.starterProject.initializeStarterProject(PACKAGE)
  expect(store.projects.listProjects()).toEqual([])
  expect(store.starterProject.getStarterProjectId()).toBeNull()
})

test('a store that is in use gets no starter project by itself', async () => {
  const store = openTestStore()
  // The only project lies in the recycle bin: the list is empty, yet the store counts as used.
  store.projects.archiveProjectForRecycleBin(store.projects.createProject('Mine').id)
  await store.starterProject.initializeStarterProject(PACKAGE)
  expect(store.projects.listProjects()).toEqual([])
})

test('the first start is tried again when the package could not be read', async () => {
  const store = openTestStore()
  // The import throws before the flag is written, and the pending creation is cleared on failure
  // as well, so the next call starts afresh.
  await expect(store.starterProject.initializeStarterProject(`${PACKAGE}.missing`)).rejects.toThrow('ENOENT')
  await store.starterProject.initializeStarterProject(PACKAGE)
  expect(store.projects.listProjects()).toHaveLength(1)
})

test('there is one starter project, however often it is asked for', async () => {
  const store = openTestStore()
  const other = store.projects.createProject('Mine')
  const { starterProject } = store
  // Both calls begin before either import ends, so the second receives the promise of the first.
  // That is why the very same object is expected below.
  const [created, same] = await Promise.all([starterProject.createStarterProject(PACKAGE), starterProject.createStarterProject(PACKAGE)])
  expect(same).toBe(created)
  expect(created.missingBlobHashes).toEqual([])

  // As when the project came here by another way.
  store.db.prepare('DELETE FROM local_settings WHERE value_json = ?').run(JSON.stringify(created.projectId))
  // Makes another project active, so that the check below proves that reusing the starter switches
  // to it.
  store.settings.setActiveProjectId(other.id)
  const { projectId } = created
  // With its id forgotten, the project can be found only by the roles of its nodes.
  expect(await starterProject.createStarterProject(PACKAGE)).toMatchObject({ projectId, reusedExisting: true })
  expect(store.settings.getActiveProjectId()).toBe(projectId)
  // The user's own project and the one starter; a second import would make three.
  expect(store.projects.listProjects()).toHaveLength(2)
})

test.each([
  ['en', 'The Lamp at Moon Harbour'],
  ['zh', '月港的灯'],
  ['ja', '月の港のあかり'],
])('the starter project has its plain name and holds what its guide points to (%s)', async (language, name) => {
  const store = openTestStore()
  const { projectId, importedWorldId } = await store.starterProject.createStarterProject(packageIn(language))
  // Matching an array also compares its length, so a second project would fail here.
  expect(store.projects.listProjects()).toMatchObject([{ name }])
  const { windows } = store.canvas.getCanvasDocument(projectId) as { windows: { id: string; data: JsonRecord }[] }
  // A role that no node has makes this line throw, which fails the test at once.
  const [sample, practice] = ['sample', 'practice'].map((role) => windows.find(({ data }) => data.starterRole === role)!.data)
  expect(practice).toMatchObject({
    starterInitialPrompt: practice!.prompt,
    starterInitialBlobHash: practice!.videoBlobHash,
    status: 'complete',
  })
  for (const data of [sample, practice]) expect(store.blobs.getAssetFile(String(data!.videoBlobHash))?.mimeType).toBe('video/mp4')

  // Whoever has made another clip and chooses the first one again gets its prompt, too.
  const [made] = store.mediaVersions.listCanvasMediaVersions(projectId, windows.find(({ data }) => data === practice)!.id)
  const { prompt, promptMentionReferences } = practice!
  // The history's snapshot must have had its ids replaced just like the canvas, or the restored
  // mentions would differ from the node's.
  expect(restoreMediaGenerationSettings(made!)).toMatchObject({ prompt, promptMentionReferences, restoredHistory: { incomplete: false } })

  const { world, characters, scenes, props } = store.worlds.getWorld(importedWorldId!)!
  expect(world.name).not.toContain('copy')
  const names = new Map([...characters, ...scenes, ...props].map(({ id, name }) => [id, name]))
  const mentions = practice!.promptMentionReferences as { entityId: string; label: string }[]
  // A mention that still held an id from the package would find no name here and give undefined
  // instead of its label.
  expect(mentions.map(({ entityId }) => names.get(entityId))).toEqual(mentions.map(({ label }) => label))
  for (const { label } of mentions) expect(practice!.prompt).toContain(`@${label}`)

  // Nothing is filmed with real actors beside its drawings, and its people sound as old as they look.
  expect(parseWorldStyle(world.style).defaultProfileId).toBe('starter-style')
  const voices = characters.map(({ gender, voiceProfile }) => [gender, findCatalogueVoice(readString(voiceProfile, 'id'))!] as const)
  // Expects male characters to have a voice that suits an elderly person, and the others one that
  // suits a young person.
  for (const [gender, voice] of voices)
    expect([voice.gender, suitsAge(voice, gender === 'male' ? 'elderly' : 'young')]).toEqual([gender, true])
})

test('a starter project is recognised when its canvas arrives after its row', () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('From the cloud')
  // With no nodes yet, the project isn't noted as somebody else's. If it were, the canvas saved
  // next would no longer be looked at.
  expect(store.starterProject.getStarterProjectId()).toBeNull()
  store.canvas.saveCanvasDocument(id, { windows: [{ id: 'clip', type: 'video-generation', data: { starterRole: 'sample' } }] })
  expect(store.starterProject.getStarterProjectId()).toBe(id)
})

test('a project of the user’s own stays that, also with a copy of a node from the starter project', () => {
  const store = openTestStore()
  const { id } = store.projects.createProject('Mine')
  const clip = { id: 'clip', type: 'video-generation', data: {} }
  store.canvas.saveCanvasDocument(id, { windows: [clip] })
  // This call matters beyond its result: the project has nodes without a role, so it is noted as
  // not the starter. Without it, the copied node below would make the project pass for the
  // starter.
  expect(store.starterProject.getStarterProjectId()).toBeNull()
  store.canvas.saveCanvasDocument(id, { windows: [clip, { ...clip, id: 'copy', data: { starterRole: 'sample' } }] })
  expect(store.starterProject.getStarterProjectId()).toBeNull()
})
