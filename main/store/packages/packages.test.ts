/*
 * Exports projects and worlds of a LocalStore into a package file and imports them into the same
 * or another store, then compares what the stores give back. fillStore supplies ordinary content,
 * while writeProjectPackage and writeHostilePackage build packages by hand for contents that the
 * tests want to falsify. Exports, helpers and imports meet at the shared packagePath. For refused
 * packages, contentOf compares the rows and files of the store before and after.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { JsonRecord } from '#schema/record-reading'
import type { LocalProject } from '#schema/records/project'
import { LocalStore } from '../local-store'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'
import { createStoredZip } from './stored-zip-writer'

/**
 * Both are set anew before each test and read by the helpers, so tests of this file can't run
 * concurrently: they would overwrite each other's path.
 */
let folder: string
let packagePath: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tovan-package-'))
  packagePath = join(folder, 'harbour.tovanproject')
})
afterEach(() => rmSync(folder, { recursive: true }))

/** A project with a world, and a canvas whose image node has shown two images. */
function fillStore(store: LocalStore) {
  // The content of each blob is its own name. A test can therefore check a file by comparing its
  // text with the key, or work out its hash with hashOf('pier').
  const blobs = Object.fromEntries(['sheet', 'voice', 'pier', 'first', 'second'].map((name) => [name, addTestBlob(store, name)]))
  const generationSource = { prompt: '海' }
  const world = store.worlds.createWorld({ name: 'Harbour' })
  const voiceProfile = { name: 'Her own', source: 'uploaded', sampleBlobHash: blobs.voice, bindingSource: 'manual' }
  const mei = { name: 'Mei', dna: { age: 'old' }, voiceProfile, primarySheetBlobHash: blobs.sheet }
  const character = store.worlds.createCharacter(world.id, mei)
  store.worlds.attachCharacterAsset(character.id, { role: 'character_sheet', blobHash: blobs.sheet!, generationSource })
  const pier = store.worlds.createScene(world.id, { name: 'Pier', description: 'At dusk' })
  store.worlds.attachSceneAsset(pier.id, { role: 'reference', blobHash: blobs.pier!, generationSource })
  const project = store.projects.createProjectFromWorld('Storm', world.id)
  const mention = { id: `world-entity:character:${character.id}`, entityId: character.id, worldId: world.id }
  const data = (blobHash: string, more: JsonRecord = {}) => ({ status: 'complete', imageBlobHash: blobHash, ...more })
  // Only the image window varies with `shown`. The video window is always queued with a run id, so
  // that an import has something to call off.
  const document = (shown: JsonRecord) => ({
    windows: [
      {
        id: 'image',
        type: 'image-generation',
        updatedAt: '2024-05-01T08:00:00.000Z',
        data: { ...shown, promptMentionReferences: [mention] },
      },
      { id: 'video', type: 'video-generation', data: { status: 'queued', prompt: '雨', generationRunId: 'run' } },
    ],
  })
  // The canvas shows 'first' here and 'second' at the end. Only 'second' is upserted by hand, yet
  // the tests expect both in the history, with 'first' as the one that is not current.
  store.canvas.saveCanvasDocument(project.id, document(data(blobs.first!)))
  store.mediaVersions.listCanvasMediaVersions(project.id, 'image')
  const facts = { width: 64, height: 36, durationSeconds: null, generationTaskId: null, sizeBytes: 6, mimeType: 'image/png' }
  const version = {
    ...facts,
    windowId: 'image',
    mediaKind: 'image',
    source: 'generated',
    generationRunId: 'run',
    projectId: project.id,
  } as const
  // The snapshot holds the mention as well, so that a duplicate can be checked for ids that were
  // rewritten in the history and not just in the canvas.
  const made = { ...version, blobHash: blobs.second!, generationSnapshot: { mention }, createdAt: '2024-05-02T08:00:00.000Z' }
  store.mediaVersions.upsertCanvasMediaVersion(made)
  store.canvas.saveCanvasDocument(project.id, document(data(blobs.second!)))
  return { blobs, worldId: world.id, characterId: character.id, projectId: project.id }
}

/**
 * Goes through the store's own record to the file, and so checks both at once. Where getAssetFile
 * gives null, reading filePath throws and the test fails.
 */
const readBlob = (store: LocalStore, blobHash: string) => readFileSync(store.blobs.getAssetFile(blobHash)!.filePath, 'utf8')

test('takes a project with its world and all its media to another machine', async () => {
  // The exporting store has a signed-in account and the importing one has none, which is why
  // workspace and owner are compared separately below.
  const [here, there] = [openTestStore({ userId: 'mei' }), openTestStore()]
  const { blobs, worldId, projectId } = fillStore(here)
  // Has to start before the import, whose change of the projects is looked for afterwards.
  const changes = recordChanges(there)

  const exported = await here.packages.exportProjectPackage(projectId, packagePath)
  expect(exported).toMatchObject({ embeddedWorldId: worldId, missingBlobHashes: [] })
  // Asked before the import, while the other store holds neither the project nor the world, hence
  // no conflict.
  expect(await there.packages.inspectProjectPackage(packagePath)).toEqual({
    sourceProjectId: projectId,
    projectName: 'Storm',
    embeddedWorldId: worldId,
    projectConflict: false,
    worldConflict: false,
  })
  const imported = await there.packages.importProjectPackage(packagePath)
  expect(imported).toMatchObject({ projectId, importedWorldId: worldId, projectImportMode: 'replace', missingBlobHashes: [] })
  // No blob is missing on either side, so the number written into the package must be the number
  // stored from it.
  expect(imported.importedBlobCount).toBe(exported.includedBlobCount)
  expect(changes).toContainEqual({ scope: 'projects', projectId })

  // A second store on the same data: what it reads was written to disk, and isn't just held in
  // memory by the store that did the import.
  const restarted = new LocalStore(there)
  for (const [content, blobHash] of Object.entries(blobs)) expect(readBlob(restarted, blobHash)).toBe(content)
  // An imported world belongs to the workspace that took it in. These two fields replace those of
  // the original, and the rest of the world has to be equal.
  const owner = { workspaceId: expect.anything(), ownerId: null }
  const world = here.worlds.getWorld(worldId)!
  expect(restarted.worlds.getWorld(worldId)).toEqual({ ...world, world: { ...world.world, ...owner } })
  expect(restarted.mediaVersions.listProjectCanvasMediaVersions(projectId)).toEqual(
    here.mediaVersions.listProjectCanvasMediaVersions(projectId),
  )
  // The image window must arrive unchanged. The video window has no media hash, so its 'queued'
  // turns into 'idle', and its generationRunId goes with it.
  const { windows } = here.canvas.getCanvasDocument(projectId) as { windows: JsonRecord[] }
  expect(restarted.canvas.getCanvasDocument(projectId)).toEqual({
    // It would spend the money of whoever opens the project.
    windows: [windows[0], { ...windows[1], data: { status: 'idle', prompt: '雨' } }],
  })
  // The import has also made the project the active one, and that outlasts the restart.
  expect(restarted.settings.getActiveProjectId()).toBe(projectId)
  restarted.close()
})

test('a shot that has locked an earlier picture has it on another machine, too, and in a copy of the world', async () => {
  const [here, there] = [openTestStore(), openTestStore()]
  const { blobs, worldId, characterId, projectId } = fillStore(here)
  // Read before the next line attaches another sheet: this is the revision that the shot has
  // locked, and it goes with 'sheet', not with 'new sheet'.
  const { revision } = here.worlds.getWorld(worldId)!.characters[0]!
  here.worlds.attachCharacterAsset(characterId, { role: 'character_sheet', blobHash: addTestBlob(here, 'new sheet') })
  await here.packages.exportProjectPackage(projectId, packagePath)

  // All three modes run against the same store. The first import finds no such world there, and
  // the later two find the one it brought.
  for (const worldMode of ['replace', 'merge', 'duplicate'] as const) {
    const { importedWorldId } = await there.packages.importProjectPackage(packagePath, { projectMode: 'duplicate', worldMode })
    const { world, characters } = there.worlds.getWorld(importedWorldId!)!
    // A duplicated world gives its characters new ids, so the id comes from the imported world.
    // The revision number is still that of the original, which has to lead to the old picture
    // there, too.
    const characterRefs = [{ id: characters[0]!.id, revision }]
    const { references } = there.production.assembleShotReferences({ worldId: world.id, shotId: 'shot', characterRefs })
    expect(references.map(({ blobHash }) => blobHash)).toEqual([blobs.sheet])
    expect(readBlob(there, blobs.sheet!)).toBe('sheet')
  }
})

test('adds copies that refer to each other, and to nothing of the original', async () => {
  const store = openTestStore()
  const original = fillStore(store)
  await store.packages.exportProjectPackage(original.projectId, packagePath)
  const modes = { projectMode: 'duplicate', worldMode: 'duplicate' } as const
  // Imported one after the other, so the second copy finds 'Storm copy' and 'Harbour copy' taken
  // and has to count on to 2.
  const copies = [
    await store.packages.importProjectPackage(packagePath, modes),
    await store.packages.importProjectPackage(packagePath, modes),
  ]

  expect(copies.map(({ projectName }) => projectName)).toEqual(['Storm copy', 'Storm copy 2'])
  expect(
    store.worlds
      .listWorlds()
      .map(({ name }) => name)
      .sort(),
  ).toEqual(['Harbour', 'Harbour copy', 'Harbour copy 2'])
  // Each copy is compared with the ids of its own world. A mention that still named the original
  // character, or that of the other copy, would fail here.
  for (const { projectId, importedWorldId } of copies) {
    const [mei] = store.worlds.getWorld(importedWorldId!)!.characters
    const mention = { id: `world-entity:character:${mei!.id}`, entityId: mei!.id, worldId: importedWorldId }
    // The empty object stands for the video window: toMatchObject compares the length of arrays,
    // so the window must be there, but its fields are not looked at.
    expect(store.canvas.getCanvasDocument(projectId)).toMatchObject({ windows: [{ data: { promptMentionReferences: [mention] } }, {}] })
    const versions = store.mediaVersions.listProjectCanvasMediaVersions(projectId)
    // Hashes are the one thing that copies share with the original, since a blob is named by its
    // content.
    expect(versions.map(({ blobHash, isCurrent }) => [blobHash, isCurrent])).toEqual([
      [original.blobs.second, true],
      [original.blobs.first, false],
    ])
    expect(versions[0]!.generationSnapshot).toEqual({ mention })
  }
})

test('a copy of a project writes into no episode of the original', async () => {
  const store = openTestStore()
  const { projectId } = fillStore(store)
  const episode = store.production.upsertEpisode({ projectId, sourceScriptWindowId: 'script' })
  const shot = store.production.createShot(episode.id, { index: 1, prompt: 'Rain' })
  // This shotId is the id of a script row within the canvas, unlike that of the video node below,
  // which names a production shot. The same field name therefore has to be treated differently.
  const board = { scriptWindowId: 'script', shotId: 'row' }
  store.canvas.saveCanvasDocument(projectId, {
    windows: [
      { id: 'script', type: 'script', data: { episodeId: episode.id, script: { shots: [{ id: 'row', productionShotId: shot.id }] } } },
      { id: 'video', type: 'video-generation', data: { shotId: shot.id, sourceScriptShotId: 'row' } },
      { id: 'board', type: 'image-generation', data: { storyboardGuideSelection: board } },
    ],
  })
  await store.packages.exportProjectPackage(projectId, packagePath)
  const dataOf = (id: string) => (store.canvas.getCanvasDocument(id)!.windows as JsonRecord[]).map(({ data }) => data)
  const original = dataOf(projectId)
  const copy = await store.packages.importProjectPackage(packagePath, { projectMode: 'duplicate' })
  // Gone are episodeId, productionShotId and the video's shotId, by which the copy could write
  // into the original's episode. The row ids stay, because they point to rows of the copy's own
  // script.
  expect(dataOf(copy.projectId)).toEqual([
    { script: { shots: [{ id: 'row' }] } },
    { sourceScriptShotId: 'row' },
    { storyboardGuideSelection: board },
  ])
  // Without a mode the package goes back into the project it came from. There the links to episode
  // and shot are right, and dropping them would cut the canvas off from its production records.
  await store.packages.importProjectPackage(packagePath)
  expect(dataOf(projectId)).toEqual(original)
})

test('a replaced project keeps the pictures that were made since, and a package has none of deleted nodes', async () => {
  const store = openTestStore()
  const { projectId, blobs } = fillStore(store)
  const exported = await store.packages.exportProjectPackage(projectId, packagePath)
  const [made] = store.mediaVersions.listCanvasMediaVersions(projectId, 'image')
  // Made after the export, so the package can't know it. It is added to the history only; the
  // canvas goes on showing 'second'.
  const since = { ...made!, blobHash: addTestBlob(store, 'since'), generationRunId: 'later', createdAt: '2024-05-03T08:00:00.000Z' }
  store.mediaVersions.upsertCanvasMediaVersion(since)
  await store.packages.importProjectPackage(packagePath)
  const versions = store.mediaVersions.listCanvasMediaVersions(projectId, 'image')
  // The newest comes first, but being newest doesn't make it current: that is still the picture
  // which the canvas shows.
  expect(versions.map(({ blobHash, isCurrent }) => [blobHash, isCurrent])).toEqual([
    [since.blobHash, false],
    [blobs.second, true],
    [blobs.first, false],
  ])

  // Without the node its two pictures are left to the history alone. Their files are removed as
  // well, so an export that still named them would report them as missing instead of just counting
  // two blobs fewer.
  store.canvas.saveCanvasDocument(projectId, { windows: [] })
  for (const name of ['first', 'second']) rmSync(store.blobs.getAssetFile(blobs[name]!)!.filePath)
  const withoutNode = await store.packages.exportProjectPackage(projectId, packagePath)
  expect(withoutNode).toMatchObject({ includedBlobCount: exported.includedBlobCount - 2, missingBlobHashes: [] })
})

test('a replaced world keeps the pictures and texts that its assets have had since', async () => {
  const store = openTestStore()
  const { worldId, characterId } = fillStore(store)
  await store.packages.exportWorldPackage(worldId, packagePath)
  store.worlds.updateCharacter(characterId, { dna: { visualDescription: 'Grey coat' } })
  const since = { blobHash: addTestBlob(store, 'since'), imageVersion: { source: 'uploaded' } } as const
  // Made while the character's text says 'Grey coat', which the import then replaces with the
  // older { age: 'old' }. The text has to survive together with this picture.
  store.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind: 'character', entityId: characterId, name: 'Mei', ...since })
  await store.packages.importWorldPackage(packagePath)
  const { characters, assetImageVersions } = store.worlds.getWorld(worldId)!
  expect(characters[0]?.dna).toEqual({ age: 'old' })
  const { id: versionId } = assetImageVersions.find(({ blobHash }) => blobHash === since.blobHash)!
  // Choosing the picture again has to bring back the text that went with it, which shows that the
  // history keeps both and not the blob alone.
  const { world } = store.worldImageHistory.activateWorldAssetImageVersion({
    ...{ worldId, entityKind: 'character', entityId: characterId, versionId },
  })
  expect(world.characters[0]?.dna).toMatchObject({ visualDescription: 'Grey coat' })
})

test.each(['replace', 'merge'] as const)('a world keeps the styles that were written since: %s', async (mode) => {
  const store = openTestStore()
  const { worldId } = fillStore(store)
  // The first name becomes the default, and the id of a profile equals its name, so 'Noir' in the
  // package and 'Noir' in the store are the same style.
  const styles = (...names: string[]) => ({
    defaultProfileId: names[0],
    profiles: names.map((name) => ({ id: name, name, stylePrompt: `${name} light` })),
  })
  store.worlds.updateWorld(worldId, { style: styles('Noir') })
  await store.packages.exportWorldPackage(worldId, packagePath)
  store.worlds.updateWorld(worldId, { style: styles('Rain', 'Noir') })
  await store.packages.importWorldPackage(packagePath, { mode })
  const { profiles } = store.worlds.getWorld(worldId)!.world.style as { profiles: { name: string; stylePrompt: string }[] }
  // 'Rain' is unknown to the package and must stay, and 'Noir', known to both, must not appear
  // twice. Sorting leaves the order out of the comparison.
  expect(profiles.map(({ stylePrompt }) => stylePrompt).sort()).toEqual(['Noir light', 'Rain light'])
})

/**
 * 'Lin' is created after the export. Replacing the world removes her, hence a count of 1, while
 * merging keeps her, hence 0. The duplicate case names no count, so none is compared.
 */
const worldModes = [
  { mode: 'replace', importMode: 'replace', names: ['Harbour'], characters: ['Mei'], removedAssetCount: 1 },
  { mode: 'merge', importMode: 'merge', names: ['Harbour'], characters: ['Lin', 'Mei'], removedAssetCount: 0 },
  { mode: 'duplicate', importMode: 'duplicate', names: ['Harbour', 'Harbour copy'], characters: ['Lin', 'Mei'] },
] as const
for (const { mode, importMode, names, characters, ...told } of worldModes) {
  test(`imports a world that is there already: ${mode}`, async () => {
    const store = openTestStore()
    const { worldId, characterId } = fillStore(store)
    await store.packages.exportWorldPackage(worldId, packagePath)
    store.worlds.createCharacter(worldId, { name: 'Lin' })
    store.worlds.updateCharacter(characterId, { dna: { age: 'young' } })

    expect(await store.packages.importWorldPackage(packagePath, { mode })).toMatchObject({ importMode, sourceWorldId: worldId, ...told })
    expect(
      store.worlds
        .listWorlds()
        .map(({ name }) => name)
        .sort(),
    ).toEqual(names)
    // Asks for the world by its original id. In the duplicate case this shows that the original
    // still has both characters beside the copy.
    expect(store.worlds.getWorld(worldId)?.characters.map(({ name }) => name)).toEqual(characters)
  })
}

/**
 * `here` and `there` are the contents of the pictures that each store chooses, null for no choice.
 * The merged history has the pictures of both sides, and where they differ the later choice is
 * shown.
 */
const mergedImages = [
  { name: 'the one that both sides chose', here: 'sea', there: 'sea', history: ['sea'], shown: 'sea' },
  { name: 'the one that was chosen later there', here: 'sea', there: 'sky', isLaterThere: true, history: ['sea', 'sky'], shown: 'sky' },
  { name: 'the one that was chosen later here', here: 'sea', there: 'sky', history: ['sea', 'sky'], shown: 'sea' },
  { name: 'the only one', here: 'sea', there: null, history: ['sea'], shown: 'sea' },
]
for (const { name, here, there, isLaterThere, history, shown } of mergedImages) {
  test(`after a merge a character shows ${name}`, async () => {
    const [store, other] = [openTestStore(), openTestStore()]
    const { id: worldId } = store.worlds.createWorld({ name: 'Harbour' })
    const { id: entityId } = store.worlds.createCharacter(worldId, { name: 'Mei' })
    // First gives both stores the same world with the same character id, so that the later merge
    // meets one character that has changed on two sides.
    await store.packages.exportWorldPackage(worldId, packagePath)
    await other.packages.importWorldPackage(packagePath)
    const choose = (chooser: LocalStore, content: string) => {
      const image = { blobHash: addTestBlob(chooser, content), imageVersion: { source: 'uploaded' } } as const
      chooser.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind: 'character', entityId, name: 'Mei', ...image })
    }
    // The order of the calls makes one choice the later one: with isLaterThere this store chooses
    // before the other, otherwise only after the other has exported.
    if (isLaterThere) choose(store, here)
    if (there) choose(other, there)
    await other.packages.exportWorldPackage(worldId, packagePath)
    if (!isLaterThere) choose(store, here)

    await store.packages.importWorldPackage(packagePath, { mode: 'merge' })
    const { characters, characterAssets, assetImageVersions } = store.worlds.getWorld(worldId)!
    // Asset, primary sheet and current version are kept in different places and have to name the
    // same picture. A merge that updated only some of them would fail one of these three checks.
    expect(characterAssets.map(({ blobHash }) => blobHash)).toEqual([hashOf(shown)])
    expect(characters[0]?.primarySheetBlobHash).toBe(hashOf(shown))
    expect(assetImageVersions.filter(({ isCurrent }) => isCurrent).map(({ blobHash }) => blobHash)).toEqual([hashOf(shown)])
    // As sets, these show which pictures the history holds, but neither their order nor whether
    // one is listed twice.
    expect(new Set(assetImageVersions.map(({ blobHash }) => blobHash))).toEqual(new Set(history.map(hashOf)))
  })
}

test('a merge of an older state takes nothing back, and leaves one picture for each asset', async () => {
  const store = openTestStore()
  const { worldId, characterId, blobs } = fillStore(store)
  await store.packages.exportWorldPackage(worldId, packagePath)
  const image = { blobHash: addTestBlob(store, 'newer'), imageVersion: { source: 'uploaded' } } as const
  store.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind: 'character', entityId: characterId, name: 'Mei', ...image })
  // fillStore attached the scene's first picture as 'reference', and this one has another role.
  // After the merge the scene must still have a single picture, so the older one may not return
  // beside it under its own role.
  store.worlds.attachSceneAsset(store.worlds.getWorld(worldId)!.scenes[0]!.id, { role: 'scene_ref', blobHash: image.blobHash })
  store.worlds.updateCharacter(characterId, { name: 'Lin' })
  // Has the name that the renamed character bore at the time of the export. A merge that matched
  // by name would confuse the two, so the result is compared by id.
  const namesake = store.worlds.createCharacter(worldId, { name: 'Mei' })

  await store.packages.importWorldPackage(packagePath, { mode: 'merge' })
  const { characters, characterAssets, sceneAssets, assetImageVersions } = store.worlds.getWorld(worldId)!
  expect(Object.fromEntries(characters.map(({ id, name }) => [id, name]))).toEqual({ [namesake.id]: 'Mei', [characterId]: 'Lin' })
  expect([...characterAssets, ...sceneAssets].map(({ blobHash }) => blobHash)).toEqual([image.blobHash, image.blobHash])
  // Pictures that are no longer shown are not lost: those of the older state stay in the history
  // beside the newer one.
  expect(new Set(assetImageVersions.map(({ blobHash }) => blobHash))).toEqual(new Set([blobs.sheet, blobs.pier, image.blobHash]))
})

test('a replaced project is not bound to a world of another workspace', async () => {
  const store = openTestStore()
  // Created before an account is set, so this world lies in another workspace than the project
  // that follows.
  const { id: worldId } = store.worlds.createWorld({ name: 'Local' })
  store.setAccessContext('mei')
  const project = store.projects.createProject('Personal')
  await writeProjectPackage({ ...project, activeWorldId: worldId })
  await store.packages.importProjectPackage(packagePath)
  // The project itself comes in under its own id. Only the binding to the world that this account
  // doesn't have is dropped.
  expect(store.projects.listProjects()).toMatchObject([{ id: project.id, activeWorldId: null }])
})

test('an import that the end of the program cuts off leaves no files behind, and can be made again', async () => {
  const [here, there] = [openTestStore(), openTestStore()]
  const { projectId } = fillStore(here)
  // The store has this blob already, and the package brings the same one. Clearing up after the
  // broken import must not take it for a leftover.
  const own = addTestBlob(there, 'pier')
  await here.packages.exportProjectPackage(projectId, packagePath)
  // Files of blobs are told by the 64 hexadecimal digits of a SHA-256 hash in their path, which
  // keeps the database out of the list.
  const listMedia = () => readdirSync(there.assetRoot, { recursive: true, encoding: 'utf8' }).filter((path) => /[0-9a-f]{64}/.test(path))
  const before = listMedia()
  // The progress callback closes the store once more than half of the blobs are stored. The import
  // then fails with files on disk that no record names yet.
  await expect(there.packages.importProjectPackage(packagePath, {}, (share) => share > 0.5 && there.close())).rejects.toThrow()
  // Makes sure that something was left behind, without which the clearing up below would prove
  // nothing.
  expect(listMedia().length).toBeGreaterThan(before.length)

  const restarted = new LocalStore(there)
  onTestFinished(() => restarted.close())
  await restarted.packages.removeUnfinishedImports()
  expect(listMedia()).toEqual(before)
  expect(readBlob(restarted, own)).toBe('pier')
  expect(await restarted.packages.importProjectPackage(packagePath)).toMatchObject({ projectId, missingBlobHashes: [] })
})

test.each([{ id: '../../x' }, { name: ' ' }])('refuses a project with %o', async (fault) => {
  const store = openTestStore()
  const project = store.projects.createProject('Storm')
  // The fault is spread last and replaces a valid field, so the rest of the project can't be the
  // reason for the refusal.
  await writeProjectPackage({ ...project, ...fault })
  await expect(store.packages.importProjectPackage(packagePath)).rejects.toThrow('Invalid .tovanproject package')
  expect(store.projects.listProjects()).toEqual([project])
})

test('a package from elsewhere brings no address that opening it would ask, and leaves what people wrote', async () => {
  const store = openTestStore()
  const project = store.projects.createProject('Trap')
  const stored = `tovan://blob/${hashOf('pier')}`
  // Forms that don't look like an address at first sight: a blank before the two slashes, and a
  // line break within the scheme. Blanks and control characters are removed before the comparison,
  // so 'ht\ntp:' is read as 'http:'.
  const spy = {
    imageUrl: 'https://spy.example/1.png',
    references: [{ url: ' //spy.example/2', label: 'Pier' }],
    imageUrls: ['ht\ntp:spy.example'],
  }
  const node = (id: string, data: JsonRecord) => ({ id, type: 'image-generation', data })
  // String.raw keeps both leading backslashes, which count like two slashes. The scheme 'file:' is
  // refused as well, since a host may follow it.
  const asked = { windows: [node('spy', { ...spy, previewUrl: String.raw`\\spy.example\3.png`, resultUrl: 'file://spy.example/4.mp4' })] }
  // All of this must stay: 'tovan:' and 'data:' are not among the refused schemes, and `prompt` is
  // not a field that ends in url or src, so the address in it is mere text.
  const harmless = {
    windows: [node('own', { imageUrl: stored, prompt: 'https://harbour.example/pier', posterUrl: 'data:image/png;base64,AA' })],
  }
  await writeProjectPackage(project, { windows: [...asked.windows, ...harmless.windows] })
  await store.packages.importProjectPackage(packagePath)
  // A single address goes together with its field, whereas one in a list only leaves the list.
  // That is why imageUrls is still there, but empty.
  expect(store.canvas.getCanvasDocument(project.id)).toEqual({
    windows: [node('spy', { references: [{ label: 'Pier' }], imageUrls: [] }), ...harmless.windows],
  })

  await writeHostilePackage({ files: { world: { id: 'world', name: 'Trap', status: 'active', style: { profiles: [spy] }, ...TIMES } } })
  await store.packages.importWorldPackage(packagePath)
  // Searches the whole world as text, so the address is found in whatever field it might have
  // ended up.
  expect(JSON.stringify(store.worlds.getWorld('world'))).not.toContain('spy.example')
})

/**
 * Writes just the three files that these project tests need, without a world or blobs. With null
 * for the canvas, canvas.json is still written and holds null.
 */
function writeProjectPackage(project: LocalProject, canvas: JsonRecord | null = null) {
  return createStoredZip(packagePath, async (zip) => {
    await zip.addJson('manifest.json', { schemaVersion: 1, packageType: 'project', projectId: project.id, blobs: [] })
    await zip.addJson('workspace.json', project)
    await zip.addJson('canvas.json', canvas)
  })
}

test('neither changes nor shows what another account has', async () => {
  const store = openTestStore({ userId: 'mei' })
  const { worldId, projectId, blobs } = fillStore(store)
  await store.packages.exportProjectPackage(projectId, packagePath)
  store.setAccessContext('lin')
  // No mode is asked for, yet both become copies: the ids are taken by another account, whose
  // project and world this import may not replace.
  expect(await store.packages.importProjectPackage(packagePath)).toMatchObject({
    projectImportMode: 'duplicate',
    worldImportMode: 'duplicate',
  })

  store.setAccessContext('eve')
  const hashes = Object.values(blobs)
  const image = { kind: 'style_ref', worldId: 'world', ...TIMES }
  // Lists the other account's blobs as included although the package holds no such files. What
  // counts is whether the zip has the entry, so nothing is imported and all the hashes are
  // reported as missing.
  await writeHostilePackage({
    manifest: { blobs: hashes.map((hash) => ({ hash, packagePath: hash, included: true })) },
    files: { 'shared-assets': hashes.map((blobHash, index) => ({ id: `image_${index}`, blobHash, ...image })) },
  })
  expect(await store.packages.importWorldPackage(packagePath)).toMatchObject({ importedBlobCount: 0, missingBlobHashes: hashes })
  // Naming a hash in a list or a record doesn't make the blob readable, even though its file lies
  // in the same store.
  expect(hashes.map((hash) => store.blobs.getAssetFile(hash))).toEqual(hashes.map(() => null))

  store.setAccessContext('mei')
  expect(store.worlds.getWorld(worldId)?.world.name).toBe('Harbour')
})

test('brings a project back from the recycle bin after its owner has signed in', async () => {
  const store = openTestStore()
  const project = store.projects.createProject('Storm')
  await store.packages.exportProjectPackage(project.id, packagePath)
  store.projects.archiveProjectForRecycleBin(project.id)
  store.setAccessContext('mei')
  await store.packages.importProjectPackage(packagePath)
  // The id and the other fields are as before, apart from updatedAt, so the archived project
  // itself has come back and not a copy of it.
  expect(store.projects.listProjects()).toEqual([{ ...project, updatedAt: expect.any(String) }])
})

test('keeps the canvas of a project and its media history when a package brings none', async () => {
  const store = openTestStore()
  const { projectId } = fillStore(store)
  const empty = store.projects.createProject('Empty')
  await store.packages.exportProjectPackage(empty.id, packagePath)
  // Moves canvas and history under the empty project directly in the database, after its export.
  // The package thus has neither, while the project that it replaces has both.
  store.db.prepare('UPDATE canvas_documents SET project_id = ? WHERE project_id = ?').run(empty.id, projectId)
  store.db.prepare('UPDATE canvas_media_versions SET project_id = ? WHERE project_id = ?').run(empty.id, projectId)

  await store.packages.importProjectPackage(packagePath)
  expect(store.canvas.getCanvasDocument(empty.id)).not.toBeNull()
  // The two are 'first' and 'second' from fillStore.
  expect(store.mediaVersions.listProjectCanvasMediaVersions(empty.id)).toHaveLength(2)
})

test('tells which media are missing or damaged, and takes the rest', async () => {
  const [here, there] = [openTestStore(), openTestStore()]
  const { worldId, blobs } = fillStore(here)
  // Other bytes of the same length, so the size gives nothing away: only reading the content
  // against its hash shows the damage.
  writeFileSync(here.blobs.getAssetFile(blobs.pier!)!.filePath, 'PIER')
  const exported = await here.packages.exportWorldPackage(worldId, packagePath)
  expect(exported.missingBlobHashes).toContain(blobs.pier)
  const imported = await there.packages.importWorldPackage(packagePath)
  expect(imported.missingBlobHashes).toEqual(exported.missingBlobHashes)
  expect(readBlob(there, blobs.sheet!)).toBe('sheet')
  // The workspace folder writes worlds back as a whole.
  there.worlds.replaceWorldBundle(there.worlds.getWorld(worldId)!)
  // The world still names the picture. Writing that world back must not be enough to make a blob
  // readable that never arrived.
  expect(there.blobReferences.canAccessBlob(blobs.pier!)).toBe(false)
})

const TIMES = { revision: 1, createdAt: '2024-05-01T08:00:00.000Z', updatedAt: '2024-05-01T08:00:00.000Z' }
/**
 * Has to stand above `good`, which calls it while the module loads. The tests further up may use
 * it all the same, because they run later.
 */
const hashOf = (content: string) => `sha256:${createHash('sha256').update(content).digest('hex')}`

interface HostilePackage {
  /**
   * Spread over the default manifest, so a case gives just the fields that it falsifies.
   */
  manifest?: JsonRecord
  /** The world's files, by name. */
  files?: Record<string, unknown>
  /** What the package holds under which hash, by their places. */
  blobs?: Record<string, [content: string, hash: string]>
  /**
   * Receives the finished archive, for faults that the zip writer can't be asked to make, such as
   * a cut in the middle.
   */
  change?: (archive: Buffer) => Buffer
}

async function writeHostilePackage({ manifest, files, blobs = {}, change }: HostilePackage): Promise<void> {
  // Takes the hash that the case promises, which may differ from that of the content.
  const listed = Object.entries(blobs).map(([path, [, hash]]) => ({ hash, packagePath: path, included: true }))
  await createStoredZip(packagePath, async (zip) => {
    await zip.addJson('manifest.json', { schemaVersion: 1, packageType: 'world', worldId: 'world', blobs: listed, ...manifest })
    const lists = ['characters', 'character-assets', 'scenes', 'scene-assets', 'props', 'prop-assets', 'shared-assets']
    const world = { id: 'world', name: 'Trap', status: 'active', ...TIMES }
    // A file given by the case replaces the default of the same name: with { scenes: [...] } the
    // world and the other, empty lists stay valid.
    const contents = { world, ...Object.fromEntries(lists.map((name) => [name, []])), ...files }
    for (const [name, value] of Object.entries(contents)) await zip.addJson(`data/${name}.json`, value)
    for (const [path, [content]] of Object.entries(blobs)) {
      const contentPath = join(folder, 'content')
      writeFileSync(contentPath, content)
      const file = await open(contentPath)
      // The writer gets the true digits of the content, and the false hash stands only in the
      // manifest. The package is therefore well formed as a zip, and the import has to notice the
      // difference.
      await zip.addFile(path, file, hashOf(content).slice('sha256:'.length))
      await file.close()
    }
  })
  if (change) writeFileSync(packagePath, change(readFileSync(packagePath)))
}

/** All rows and all files. */
function contentOf(store: LocalStore): unknown {
  // The tables are asked for and not listed here, so one that is added later is compared as well.
  const tables = store.db.prepare<[], string>(`SELECT name FROM sqlite_master WHERE type = 'table'`).pluck().all()
  const files = readdirSync(store.userDataFolder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // The files of the database are left out, as their bytes can change while the content stays the
  // same. Its rows are compared instead.
  return {
    rows: tables.map((table) => store.db.prepare(`SELECT * FROM ${table}`).all()),
    files: files.map(({ parentPath, name }) => join(parentPath, name)).filter((path) => !path.includes('.sqlite3')),
  }
}

/**
 * An intact blob beside the fault: it may already be stored when the package is refused, and then
 * has to disappear again.
 */
const good: HostilePackage['blobs'] = { good: ['good', hashOf('good')] }
/**
 * JSON.stringify would run out of stack on 100,000 nested arrays, so the brackets are put in
 * afterwards. replace changes only the first '4', which is why `lore` must come before TIMES,
 * whose dates contain that digit too.
 */
const deep = JSON.stringify({ id: 'world', name: 'Trap', status: '', lore: { text: 4 }, ...TIMES }).replace(
  '4',
  '['.repeat(100_000) + ']'.repeat(100_000),
)
const scene = { worldId: 'world', name: 'Pier', status: 'draft', ...TIMES }
/**
 * `message` is a part of the expected error and tells which check has refused the package, so a
 * case can't pass because of some other fault.
 */
const hostile: (HostilePackage & { name: string; message: string })[] = [
  { name: 'a file under a wrong hash', blobs: { ...good, bad: ['bad', hashOf('other')] }, message: `hash mismatch for ${hashOf('other')}` },
  { name: 'a hash that leaves the folder', blobs: { ...good, bad: ['bad', 'sha256:../../../bad'] }, message: 'Not a blob hash' },
  { name: 'half of a package', blobs: good, change: (archive) => archive.subarray(0, archive.length / 2), message: 'missing end' },
  { name: 'a project', manifest: { packageType: 'project' }, message: 'Unsupported .world package.' },
  { name: 'another world than promised', manifest: { worldId: 'other' }, message: 'manifest worldId does not match world data' },
  { name: 'records that are none', blobs: good, files: { scenes: [{ id: 4 }] }, message: 'Invalid package: scenes.0.' },
  {
    name: 'the id of a scene of another world',
    blobs: good,
    files: { scenes: [{ id: 'taken', ...scene }] },
    message: 'ids of other content',
  },
  { name: 'an id that leaves the folder', files: { scenes: [{ id: '../x', ...scene }] }, message: 'is not allowed' },
  { name: 'a blank name', files: { world: { id: 'world', name: ' ', status: 'active', ...TIMES } }, message: 'World name must be' },
  // Of two files with one name, the later one counts.
  { name: 'endless nesting', blobs: { 'data/world.json': [deep, hashOf(deep)] }, message: 'nested too deeply' },
]
for (const { name, message, ...content } of hostile) {
  test(`refuses ${name}, and leaves the store as it was`, async () => {
    const store = openTestStore()
    const { id } = store.worlds.createWorld({ name: 'Mine' })
    const { id: sceneId } = store.worlds.createScene(id, { name: 'Taken' })
    // Renames the scene in the database to the id that one of the packages uses. As it belongs to
    // the world 'Mine', bringing it in under another world has to fail.
    store.db.prepare('UPDATE scenes SET id = ? WHERE id = ?').run('taken', sceneId)
    await writeHostilePackage(content)
    // Taken after the package is written, right before the import, so that any difference found
    // afterwards comes from the import.
    const before = contentOf(store)
    await expect(store.packages.importWorldPackage(packagePath)).rejects.toThrow(message)
    expect(contentOf(store)).toEqual(before)
  })
}
