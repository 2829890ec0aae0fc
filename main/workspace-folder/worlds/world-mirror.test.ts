/*
 * Checks that worlds in a store and their folders on disk follow each other, using real files. A
 * test changes one side, by file operations or by calls on the store, and then looks at the other:
 * rescan takes in what the disk holds, and flushPendingChanges writes out what the store holds.
 * The single-computer tests mostly start from a small castle world, and those about two computers
 * link two such set-ups by copying chosen files between them. There the clock is faked, so a test
 * decides when a waiting time has passed.
 */
import { copyFileSync, cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { copyFolder } from '../../../scripts/copy-folder.mjs'
import { openTestStore } from '../../store/test-store'
import { listMissing } from '../mirror/indexed-files'
import { accessibleScopes } from '../formats'
import { generate, listVisible, newFolder, openTestFolder, picture, startService, textNode } from '../test-folder'

/**
 * Each picture holds its own path without the extension as its text, so that Hero.png contains
 * characters/Hero and a later read shows which picture it is. Map lies directly in the world's
 * folder and so becomes a draft. The world function asks the store anew on each call, while id is
 * fixed here and stays usable after the folder is renamed.
 */
async function openCastle() {
  const folder = await openTestFolder()
  const path = (name = '') => join(folder.root, 'local/Castle.world', name)
  for (const name of ['characters', 'scenes', 'props']) mkdirSync(path(name), { recursive: true })
  for (const name of ['characters/Hero', 'scenes/Street', 'props/Sword', 'Map']) writeFileSync(path(`${name}.png`), name)
  await folder.service.rescan()
  const { id } = folder.store.worlds.listWorlds()[0]!
  return { ...folder, path, id, world: () => folder.store.worlds.getWorld(id)! }
}

test('a folder of pictures becomes a world, and follows what happens to them', async () => {
  const { store, service, path, id, world } = await openCastle()
  const before = world()
  expect(before).toMatchObject({
    world: { name: 'Castle' },
    characters: [{ name: 'Hero' }],
    scenes: [{ name: 'Street' }],
    props: [{ name: 'Sword' }],
  })
  expect(store.drafts.listDraftAssets({ worldId: id })).toMatchObject([{ label: 'Map' }])
  // The rename and the copy leave two files with equal content, so content alone can't tell which
  // of them is the old Hero. The id has to stay with Villain, and Zwilling gets a character of its
  // own.
  renameSync(path('characters/Hero.png'), path('characters/Villain.png'))
  copyFileSync(path('characters/Villain.png'), path('characters/Zwilling.png'))
  writeFileSync(path('scenes/Street.png'), 'by night')
  rmSync(path('props/Sword.png'))
  // No rescan is asked for here, so the poll waits until the service has noticed the changes by
  // itself. Waiting for the current scan afterwards keeps the next checks from running halfway
  // through it.
  await expect.poll(() => world().props).toEqual([])
  await service.waitForCurrentScan()
  expect(world().characters).toContainEqual(expect.objectContaining({ id: before.characters[0]!.id, name: 'Villain' }))
  // New bytes under the same path count as a new revision of the one asset: the scene keeps its
  // id, and sceneAssets still has a single entry, now at revision 2.
  expect(world()).toMatchObject({ characters: [{}, {}], scenes: [{ id: before.scenes[0]!.id }], sceneAssets: [{ revision: 2 }] })
  expect(readFileSync(path('scenes/Street.png'), 'utf8')).toBe('by night')
})

test('the copy of a world’s folder is left alone while the original follows the studio, and stands for itself when that is gone', async () => {
  const { store, service, path, id, world } = await openCastle()
  const before = world()
  const backup = (name = '') => path(`../Backup.world/${name}`)
  // The copy includes the manifest, so two folders now claim the same world id. The scan has to
  // report that and keep both.
  copyFolder(path(), backup())
  expect((await service.rescan()).message).toContain(`both directories retained: world:${id}`)
  store.worlds.updateCharacter(before.characters[0]!.id, { name: 'Villain' })
  await service.flushPendingChanges()
  // The new name reaches the original folder only. The backup still shows Hero.png, so the two
  // folders now differ.
  expect([path, backup].map((folder) => listVisible(folder('characters')))).toEqual([['Villain.png'], ['Hero.png']])

  // With the original gone, the backup has to be taken in as a world of its own: it is named after
  // its folder and has fresh ids, while the picture's hash is the same because the bytes are.
  rmSync(path(), { recursive: true })
  expect(await service.rescan()).toMatchObject({ status: 'ready', worldCount: 1 })
  const [copy] = store.worlds.listWorlds()
  const bundle = store.worlds.getWorld(copy!.id)!
  expect(bundle).toMatchObject({
    world: { name: 'Backup' },
    characters: [{ name: 'Hero', primarySheetBlobHash: before.characters[0]!.primarySheetBlobHash }],
    scenes: [{ name: 'Street' }],
    props: [{ name: 'Sword' }],
  })
  expect(bundle.world.id).not.toBe(id)
  expect(bundle.characters[0]!.id).not.toBe(before.characters[0]!.id)
  expect(store.drafts.listDraftAssets({ worldId: copy!.id })).toMatchObject([{ label: 'Map' }])
  await service.stop()
  await service.start({ waitForScan: true })
  // After a restart the copy has to be found again under the ids it was just given. Comparing with
  // the whole bundle would show it if the scan made yet another world.
  await expect.poll(() => [service.getState(), store.worlds.getWorld(copy!.id)]).toMatchObject([{ status: 'ready', worldCount: 1 }, bundle])
})

test('folders that are moved by copying them first stay the same World and project', async () => {
  const { store, service, root, save, path, id, world, projectId, nodes } = await openCastle()
  store.repositories.projects.upsert({ ...store.requireProject(projectId), activeWorldId: id })
  await save(textNode('Story', 'Rain'))
  const before = world()
  const pilot = join(root, 'local/Pilot.project')
  // Here nothing is changed between copying and deleting, unlike in the test before. One scan sees
  // both folders and the next only the copies, which have to inherit the ids and not get new ones.
  copyFolder(path(), path('../Burg.world'))
  copyFolder(pilot, join(root, 'local/Dawn.project'))
  await service.rescan()
  for (const folder of [path(), pilot]) rmSync(folder, { recursive: true })
  expect(await service.rescan()).toMatchObject({ status: 'ready', worldCount: 1, projectCount: 1 })
  // The project's link to its world holds only if both ids survive the move, since it is stored as
  // an id.
  expect(store.requireProject(projectId)).toMatchObject({ name: 'Dawn', activeWorldId: id })
  expect(nodes()).toEqual([textNode('Story', 'Rain')])
  expect(world()).toMatchObject({ world: { name: 'Burg' }, characters: [{ id: before.characters[0]!.id }] })
  // The blob was first read from a file in the folder that is now deleted, so the store has to
  // find the same bytes elsewhere.
  expect(readFileSync(store.blobs.getAssetFile(before.characters[0]!.primarySheetBlobHash!)!.filePath, 'utf8')).toBe('characters/Hero')
})

test('an asset whose picture was deleted on a computer with Windows comes back with it on any other', async () => {
  const { service, root, path, world } = await openCastle()
  const [hero] = world().characters
  renameSync(path('characters/Hero.png'), path('../Hero.png'))
  await service.rescan()
  const [item] = await service.recycleBin.listRecycleBinItems()
  const record = join(root, 'local/.trash/assets', item!.id, 'item.json')
  // Each slash becomes two backslashes in the raw JSON, which is one after parsing:
  // characters/Hero.png is then read as a path with a single backslash. The pattern touches only
  // relativePath and originalRelativePath, so the rest of the record stays as it was written.
  const asOnWindows = (_: string, field: string, name: string) => field + name.replaceAll('/', '\\\\')
  writeFileSync(record, readFileSync(record, 'utf8').replaceAll(/("(?:originalR|r)elativePath": )("[^"]*")/g, asOnWindows))
  renameSync(path('../Hero.png'), path('characters/Hero.png'))
  await service.rescan()
  expect(world().characters).toMatchObject([{ id: hero!.id }])
})

test('an asset that went with its picture comes back with it, or from the recycle bin', async () => {
  const { store, service, path, world } = await openCastle()
  // The profile can't be derived from the picture, so finding it again later proves that the old
  // record came back and that no new character was made from the file.
  const { id } = store.worlds.updateCharacter(world().characters[0]!.id, { dna: { profile: 'Tall, with a scar' } })
  await service.flushPendingChanges()
  const hero = { id, name: 'Hero', dna: { profile: 'Tall, with a scar' } }
  // Moves the picture out of the world's folder, where the scan doesn't count it as the world's
  // any more, and keeps its bytes so that it can be put back.
  const lose = async () => {
    renameSync(path('characters/Hero.png'), path('../Hero.png'))
    await service.rescan()
    expect(world().characters).toEqual([])
  }

  // First way back: the same file returns to its place while no other character has the name. The
  // asset returns with its id and profile, and its entry leaves the recycle bin.
  await lose()
  renameSync(path('../Hero.png'), path('characters/Hero.png'))
  await service.rescan()
  expect(world()).toMatchObject({ characters: [hero], characterAssets: [{ parentId: id }] })
  expect(await service.recycleBin.listRecycleBinItems()).toEqual([])

  await lose()
  // Second way back: a new character without a picture now bears the name Hero, so the returning
  // file goes to that one. The lost character stays in the recycle bin and has to be restored by
  // hand.
  const other = store.worlds.createCharacter(world().world.id, { name: 'Hero' })
  renameSync(path('../Hero.png'), path('characters/Hero.png'))
  await service.rescan()
  // Renaming the new character frees the name Hero, which the restored one is expected to have
  // again below.
  store.worlds.updateCharacter(other.id, { name: 'Double' })
  await service.rescan()
  expect(world().characters).toMatchObject([{ id: other.id }])
  const items = await service.recycleBin.listRecycleBinItems()
  expect(items).toMatchObject([{ displayName: 'Hero', parentName: 'Castle' }])
  expect((await service.recycleBin.restoreRecycleBinItems([items[0]!.id])).failures).toEqual([])
  await service.rescan()
  expect(world().characters).toMatchObject([{ id: other.id }, hero])
})

test('assets that an agent has deleted come back from the recycle bin', async () => {
  const { store, service, path, id: worldId, world } = await openCastle()
  // A scene without a picture has no file in the scenes folder, so its deletion and return can't
  // be seen there and depend on its record alone.
  store.worlds.createScene(worldId, { name: 'Cellar', description: 'Without a picture' })
  await service.flushPendingChanges()
  const before = world()
  const assets = before.scenes.map(({ id: entityId }) => ({ kind: 'scene' as const, entityId }))
  // The deletion goes through the store and not through the service's recycle bin. The flush after
  // it has to take the picture out of the folder and still make entries that can be restored.
  store.worldAssetDeletion.deleteWorldAssets({ worldId, assets })
  await service.flushPendingChanges()
  expect(listVisible(path('scenes'))).toEqual([])

  const items = await service.recycleBin.listRecycleBinItems()
  expect((await service.recycleBin.restoreRecycleBinItems(items.map((item) => item.id))).failures).toEqual([])
  await service.rescan()
  expect(world().scenes).toMatchObject(before.scenes.map(({ id, name, description }) => ({ id, name, description })))
  // Only Street has a file to bring back. Cellar returns in the store without one.
  expect(listVisible(path('scenes'))).toEqual(['Street.png'])
})

test('an asset that an agent deletes once more after taking that back comes back as it was last', async () => {
  const { store, service, id: worldId, world } = await openCastle()
  const { id: entityId } = store.worlds.createScene(worldId, { name: 'Cellar' })
  await service.flushPendingChanges()
  const remove = () => store.worldAssetDeletion.deleteWorldAssets({ worldId, assets: [{ kind: 'scene', entityId }] })
  const { undoToken } = remove()
  // Flushing here lets the mirror deal with the first deletion by itself. What it keeps of the
  // scene at that time has no description, so restoring that state later would lose the word
  // Flooded.
  await service.flushPendingChanges()
  store.worldAssetDeletion.undoWorldAssetDeletion(undoToken)
  store.worlds.updateScene(entityId, { description: 'Flooded' })
  await service.flushPendingChanges()
  remove()
  await service.flushPendingChanges()
  const items = await service.recycleBin.listRecycleBinItems()
  await service.recycleBin.restoreRecycleBinItems(items.map((item) => item.id))
  expect(world().scenes).toContainEqual(expect.objectContaining({ id: entityId, description: 'Flooded' }))
})

test('a draft that becomes an asset takes its picture along, and is not in the recycle bin', async () => {
  const { store, service, path, id: worldId } = await openCastle()
  const [map] = store.drafts.listDraftAssets({ worldId })
  store.draftPromotion.promoteDraftAsset({ draftAssetId: map!.id, worldId, targetKind: 'prop_ref' })
  await service.flushPendingChanges()
  // The picture has to move from the world's folder into props, not be copied: Map.png is gone
  // from the first list and present in the second. Names that start with a dot, like the
  // manifest's, don't show in these lists.
  expect([listVisible(path()), listVisible(path('props'))]).toEqual([
    ['characters', 'props', 'scenes', 'world.json'],
    ['Map.png', 'Sword.png'],
  ])
  // To the folder a moved picture looks like a deleted one in its old place, so the bin has to be
  // checked for a false entry.
  expect(await service.recycleBin.listRecycleBinItems()).toEqual([])
})

test('a draft that another device has deleted comes back, also beside the next one of its node', async () => {
  const { store, service, path, id: worldId, projectId } = await openCastle()
  const draft = async (label: string) => {
    const blobHash = await generate(store, label)
    // Both drafts name the same source node. The picture's content is its label, by which the two
    // files are told apart at the end.
    return store.drafts.createDraftAsset({ worldId, projectId, sourceNodeId: 'node', targetKind: 'scene_ref', label, blobHash })
  }
  const { id } = await draft('Pier')
  await service.flushPendingChanges()
  // Dismissing the draft in the store plays the part of the deletion that comes from another
  // device.
  store.drafts.updateDraftAsset(id, { status: 'dismissed' })
  await service.flushPendingChanges()
  // Quay now takes the place of Pier as the current draft of the node. Restoring Pier must bring
  // it back beside Quay, without replacing it or being dropped for it.
  await draft('Quay')
  const items = await service.recycleBin.listRecycleBinItems()
  expect((await service.recycleBin.restoreRecycleBinItems(items.map((item) => item.id))).failures).toEqual([])
  await service.flushPendingChanges()
  const labels = store.drafts.listDraftAssets({ worldId }).map(({ label }) => label)
  // Sets are compared because the order in which the drafts are listed doesn't matter here.
  expect(new Set(labels)).toEqual(new Set(['Map', 'Pier', 'Quay']))
  expect(['Pier.png', 'Quay.png'].map((name) => readFileSync(path(name), 'utf8'))).toEqual(['Pier', 'Quay'])
})

test('the draft of a deleted project keeps its picture until the project is back', async () => {
  const { store, service, path, id: worldId, projectId } = await openCastle()
  const blobHash = await generate(store, 'Pier')
  store.drafts.createDraftAsset({ worldId, projectId, targetKind: 'scene_ref', label: 'Pier', blobHash })
  await service.flushPendingChanges()
  const { id } = await service.recycleBin.moveProjectToRecycleBin(projectId)
  // The new scene makes the mirror write the world while the draft's project is away. Without such
  // a change the flush might have nothing to do, and the draft's picture would not be put to the
  // test.
  store.worlds.createScene(worldId, { name: 'Gate' })
  await service.flushPendingChanges()
  // The project must be the only entry: its draft's picture may not turn up as a deleted item of
  // its own.
  expect(await service.recycleBin.listRecycleBinItems()).toMatchObject([{ id }])
  await service.recycleBin.restoreRecycleBinItems([id])
  await service.rescan()
  expect(store.drafts.listDraftAssets({ worldId })).toContainEqual(expect.objectContaining({ label: 'Pier' }))
  expect(readFileSync(path('Pier.png'), 'utf8')).toBe('Pier')
})

test('a folder that vanishes during a scan has no missing images', async () => {
  const { store, root, path } = await openCastle()
  const folder = { scope: accessibleScopes(store, root)[0]!, kind: 'world', directory: path() } as const
  const hero = { relativePath: 'characters/Gone.png', sizeBytes: 4, modifiedAtMs: 1 }
  // The folder is there and the picture isn't, so the picture is rightly reported as missing.
  expect(await listMissing(folder, [hero], [])).toEqual([hero])
  // Once the root is renamed, each picture below it looks deleted. Rejecting keeps that from being
  // mistaken for a list of deletions, so the records stay as they are.
  renameSync(root, `${root} away`)
  await expect(listMissing(folder, [hero], [])).rejects.toThrow('original files and client records were retained')
})

test('an asset’s earlier image outlives its replacement and a new installation', async () => {
  const { store, service, path, root, id, world } = await openCastle()
  const hero = world().characters[0]!
  store.worlds.updateCharacter(hero.id, { name: 'Queen', primarySheetBlobHash: await generate(store, 'crowned') })
  await service.flushPendingChanges()
  expect(listVisible(path('characters'))).toEqual(['Queen.png'])
  // The copy is taken after the flush, and the new store below has nothing but these files to go
  // by. Whatever it knows of the earlier image must therefore lie in the folder.
  const copy = newFolder()
  copyFolder(root, copy)

  const fresh = openTestStore()
  expect(await (await startService(fresh)).selectRoot(copy)).toMatchObject({ status: 'ready', worldCount: 1 })
  expect(fresh.worlds.getWorld(id)).toMatchObject({ characters: [{ id: hero.id, name: 'Queen' }], characterAssets: [{}] })
  // This is the hash from before the replacement. Only Queen.png is visible among the characters,
  // so the earlier bytes have to be found elsewhere in the copied root.
  expect(readFileSync(fresh.blobs.getAssetFile(hero.primarySheetBlobHash!)!.filePath, 'utf8')).toBe('characters/Hero')
  expect(fresh.drafts.listDraftAssets({ worldId: id })).toMatchObject([{ label: 'Map' }])
})

test('an image that was replaced on both sides is kept twice', async () => {
  const { store, service, path, world } = await openCastle()
  // The file and the store both change before any scan, so neither picture follows from the other.
  // The next scan may not choose one: the folder ends with two files and the world with two
  // characters.
  writeFileSync(path('characters/Hero.png'), 'retouched')
  store.worlds.updateCharacter(world().characters[0]!.id, { primarySheetBlobHash: await generate(store, 'generated') })
  await service.rescan()
  const files = listVisible(path('characters')).map((name) => readFileSync(path(`characters/${name}`), 'utf8'))
  expect([files.sort(), world().characters.length]).toEqual([['generated', 'retouched'], 2])
})

/**
 * Destructuring a plain array gives these the type string or undefined where unchecked access is
 * reported, hence the exclamation marks at later uses.
 */
const [MANIFEST, HERO, WORLD] = ['.tovan-world.json', 'characters/Hero.png', 'world.json']
// Each case is wrapped once more because test.each spreads the outer array over the arguments, and
// names has to receive the whole list. The four orders put the manifest, the picture and the world
// file first in turn.
test.each([[[MANIFEST, HERO, WORLD]], [[WORLD, MANIFEST, HERO]], [[HERO, WORLD, MANIFEST]], [[HERO, MANIFEST, WORLD]]])(
  'a world that a cloud drive brings in parts is the same world (%s)',
  async (names) => {
    const [there, here] = [await openCastle(), await openTestFolder()]
    const target = join(here.root, 'local/Other.world')
    mkdirSync(join(target, 'characters'), { recursive: true })
    for (const name of names) {
      const whole = readFileSync(there.path(name))
      // The world file is written twice, first cut off after 40 bytes and then whole, like a file
      // still being transferred. The scan has to stay ready although the first piece is no
      // complete JSON.
      for (const part of name === WORLD ? [whole.subarray(0, 40), whole] : [whole]) {
        writeFileSync(join(target, name), part)
        expect(await here.service.rescan()).toMatchObject({ status: 'ready' })
      }
    }
    expect(here.store.worlds.getWorld(there.id)).toMatchObject({ characters: [{ id: there.world().characters[0]!.id, name: 'Hero' }] })
    // When the picture comes first, a scan may make a world for it before the manifest says whose
    // it is. In the end no such second world may be left.
    expect(here.store.worlds.listWorlds()).toHaveLength(1)
  },
)

/** A World that two computers use, each in a folder of its own between which a cloud drive carries files. */
async function openSharedCastle() {
  // The studios scan only when they are told to.
  const [there, here] = [await openCastle(), await openTestFolder()]
  // Only the date and these two timers are faked, so promises and file access go on as usual. Time
  // then passes only where a test sets the clock, and a timer set from here on doesn't fire by
  // itself.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const target = join(here.root, 'local/Castle.world')
  // Keeping the timestamps makes both folders agree on when each file was changed, so the copy
  // doesn't look like a fresh edit.
  copyFolder(there.path(), target, { preserveTimestamps: true })
  // Copies one way between the two folders. The history files go along on each call, even with an
  // empty list of names. Folders are merged into the target, so a file that was deleted at the
  // source stays at the target.
  const carry = (names: readonly string[], from: string, to: string) => {
    const histories = readdirSync(from).filter((name) => name.startsWith('.tovan-history'))
    for (const name of [...histories, ...names]) cpSync(join(from, name), join(to, name), { recursive: true, preserveTimestamps: true })
  }
  // The first scan lets this computer take in the world and write what it has to tell. That is
  // then carried over and the answer carried back, so both know of each other before a test
  // begins.
  await here.service.rescan()
  carry([], target, there.path())
  await there.service.rescan()
  carry([], there.path(), target)
  await here.service.rescan()
  return { there, here, target, carry, scenes: () => here.store.worlds.getWorld(there.id)!.scenes }
}

test.each([
  ['after all that tells of it', [WORLD!, MANIFEST!]],
  ['before the file of its World', [MANIFEST!, 'scenes']],
])('an asset whose picture a cloud drive brings %s stays on both computers', async (_, first) => {
  const { there, here, target, carry, scenes } = await openSharedCastle()
  const { id } = there.store.worlds.createScene(there.id, { name: 'Gate', description: 'Oak.' })
  there.store.worlds.attachSceneAsset(id, { role: 'master', blobHash: await generate(there.store, await picture('red')) })
  await there.service.flushPendingChanges()
  // In the first case the scene is known here before its picture has come; in the second the
  // picture lies here before the file that says which scene it belongs to. Neither half may be
  // cleared away for lack of the other.
  carry(first, there.path(), target)
  for (const _scan of ['before it is taken in', 'afterwards']) await here.service.rescan()
  // Each case checks the half that has arrived: the picture in the folder or the scene in the
  // store.
  if (first.includes('scenes')) expect(listVisible(join(target, 'scenes'))).toContain('Gate.png')
  else expect(scenes()).toContainEqual(expect.objectContaining({ id, description: 'Oak.' }))
})

test('an asset whose picture another computer may just be replacing goes only when none comes', async () => {
  const { here, target, scenes } = await openSharedCastle()
  rmSync(join(target, 'scenes/Street.png'))
  await here.service.rescan()
  expect(scenes()).toHaveLength(1)
  // Right after the deletion the scene has to stay, as a new picture may be on its way. A scan 61
  // seconds later, with still no picture, has to let it go.
  vi.setSystemTime(Date.now() + 61_000)
  await here.service.rescan()
  expect(scenes()).toEqual([])
})

test('the first picture of an asset stays that when the file of its World comes long after it', async () => {
  const { there, here, target, carry, scenes } = await openSharedCastle()
  const { id } = there.store.worlds.createScene(there.id, { name: 'Gate' })
  // This first exchange tells the other computer of Gate while the scene has no picture yet, so
  // that the one sent later is its first.
  await there.service.flushPendingChanges()
  carry([WORLD!, MANIFEST!], there.path(), target)
  await here.service.rescan()
  const blobHash = await generate(there.store, await picture('red'))
  there.store.worlds.attachSceneAsset(id, { role: 'reference', blobHash })
  await there.service.flushPendingChanges()
  // The picture and the manifest come in the first round and the world file in the fourth. With 61
  // seconds after each round that is 183 seconds later, and the rounds between them bring no more
  // than the history files.
  for (const names of [[MANIFEST!, 'scenes'], [], [], [WORLD!], []]) {
    carry(names, there.path(), target)
    await here.service.rescan()
    // Checked in each round, because a duplicate or a removed file might be put right again by a
    // later one.
    expect(listVisible(join(target, 'scenes'))).toEqual(['Gate.png', 'Street.png'])
    vi.setSystemTime(Date.now() + 61_000)
  }
  expect(scenes().map(({ name }) => name)).toEqual(['Gate', 'Street'])
  // The picture has to be the scene's own asset with the same hash. An entry among the earlier
  // versions would mean that it had been taken for a replacement.
  expect(here.store.worlds.getWorld(there.id)).toMatchObject({ sceneAssets: [{}, { parentId: id, blobHash }], assetImageVersions: [] })
})

/** A computer has made an asset for a picture, and the file of the World with the scene whose picture it is comes only now. */
async function openEarlyPicture() {
  const shared = await openSharedCastle()
  const { there, here, target, carry, scenes } = shared
  const { id } = there.store.worlds.createScene(there.id, { name: 'Gate' })
  there.store.worlds.attachSceneAsset(id, { role: 'master', blobHash: await generate(there.store, await picture('red')) })
  await there.service.flushPendingChanges()
  // Only the pictures are carried, twice and with 61 seconds in between, so the other computer
  // stops waiting for the world file and makes a scene of its own for Gate.png.
  for (const _scan of ['at once', 'later']) {
    carry(['scenes'], there.path(), target)
    await here.service.rescan()
    vi.setSystemTime(Date.now() + 61_000)
  }
  const standIn = scenes().find(({ name }) => name === 'Gate')!
  expect(standIn.id).not.toBe(id)
  // Sends everything both ways and returns the scene ids of both computers, sorted so that they
  // can be compared whatever the order in each store.
  const exchange = async () => {
    // One round isn't enough to rely on: what the second computer decides after its scan reaches
    // the first only in the next one.
    for (const _round of ['first', 'second']) {
      carry([MANIFEST!, WORLD!, 'scenes'], target, there.path())
      await there.service.rescan()
      carry([MANIFEST!, WORLD!, 'scenes'], there.path(), target)
      await here.service.rescan()
    }
    return [there, here].map(({ store }) =>
      store.worlds
        .getWorld(there.id)!
        .scenes.map((scene) => scene.id)
        .sort(),
    )
  }
  return { ...shared, id, standIn, exchange }
}

test.each([
  ['where it was made', [WORLD!, MANIFEST!]],
  ['where it was made, before the manifest comes', [WORLD!]],
  ['on the other computer', []],
  ['on the other computer, which gets the manifest before it', [MANIFEST!]],
])('an asset that was made for an early picture gives way to the one whose picture it is, first %s', async (_, first) => {
  const { there, here, target, carry, scenes, id, standIn, exchange } = await openEarlyPicture()
  const street = scenes().find(({ name }) => name === 'Street')!.id
  // A node on the canvas points to the scene made for the early picture. When that scene gives
  // way, the node has to be led over to the real one, or it would point to nothing.
  await here.save({ id: 'gate', type: 'world-asset', title: 'Gate', data: { worldId: there.id, entityId: standIn.id } })
  // The cases decide which computer learns of the double first. With the world file it is the one
  // that made the extra scene; otherwise it is the other, and with an empty list the exchange
  // itself brings the news.
  if (first.includes(WORLD!)) {
    carry(first, there.path(), target)
    await here.service.rescan()
  } else if (first.length > 0) {
    carry(first, target, there.path())
    await there.service.rescan()
  }
  // Both computers must end with exactly the real Gate and Street, so the extra scene has to be
  // gone on each of them.
  expect(await exchange()).toEqual(Array(2).fill([id, street].sort()))
  for (const [folder, { store, service }] of [[there.path(), there] as const, [target, here] as const]) {
    expect(store.worlds.getWorld(there.id)!.scenes).toContainEqual(expect.objectContaining({ id, name: 'Gate' }))
    // The scene that gave way was nobody's work, so it may not be offered for restoring.
    expect(await service.recycleBin.listRecycleBinItems()).toEqual([])
    expect(listVisible(join(folder, 'scenes'))).toEqual(['Gate.png', 'Street.png'])
  }
  expect(here.nodes()).toMatchObject([{ data: { entityId: id } }])
})

test('an asset that was made for an early picture stays beside the one whose picture it is when somebody has worked on it', async () => {
  const { here, id, standIn, exchange } = await openEarlyPicture()
  // The description makes the extra scene more than a trace of the file. From now on giving way
  // would lose work, so both scenes have to remain on both computers.
  here.store.worlds.updateScene(standIn.id, { description: 'Oak.' })
  await here.service.flushPendingChanges()
  for (const ids of await exchange()) expect(ids).toEqual(expect.arrayContaining([id, standIn.id]))
})

test('an asset that was renamed before a restart stays when the manifest of another computer knows its picture by the former name', async () => {
  const { there, here, target, carry, scenes } = await openSharedCastle()
  here.store.worlds.updateScene(scenes()[0]!.id, { name: 'Pier' })
  await here.service.flushPendingChanges()
  await here.service.stop()
  // This overwrites the manifest here with one that still lists Street.png, while the folder holds
  // Pier.png. The restarted service finds a file named that isn't there and may not take the scene
  // for deleted.
  carry([MANIFEST!], there.path(), target)
  const service = await startService(here.store)
  // The scans fall at 0, 61 and 122 seconds, so a removal that happens only after a waiting time
  // would show too.
  for (const _scan of ['at once', 'later', 'much later']) {
    await service.rescan()
    vi.setSystemTime(Date.now() + 61_000)
  }
  expect([scenes().map(({ name }) => name), listVisible(join(target, 'scenes'))]).toEqual([['Pier'], ['Pier.png']])
})

test('what two computers make of a World is put together, too, that both had before either told of it', async () => {
  const { there, here, target, carry, scenes } = await openSharedCastle()
  // Clears the history in both stores and both folders. The two computers then hold the same world
  // without any record of a common past, which is the state to start from here.
  for (const [folder, { store }] of [[there.path(), there] as const, [target, here] as const]) {
    store.workspaces.setDocumentHistory(there.id, { canvas: '', version: {}, written: [] })
    for (const name of readdirSync(folder).filter((other) => other.startsWith('.tovan-history'))) rmSync(join(folder, name))
  }
  const add = ({ store }: typeof here, name: string) => store.worlds.createScene(there.id, { name })
  const follow = async () => {
    await there.service.flushPendingChanges()
    carry([WORLD!, MANIFEST!], there.path(), target)
    await here.service.rescan()
  }
  // Gate is made on one side and its history carried back, so both sides share at least this one
  // step before they part.
  add(there, 'Gate')
  await follow()
  carry([], target, there.path())
  await there.service.rescan()
  // Each computer adds a scene before it hears of the other's. The world file that arrives next
  // knows nothing of Mine, so taking it over as it stands would drop that scene.
  add(here, 'Mine')
  add(there, 'Theirs')
  await follow()
  expect(scenes().map(({ name }) => name)).toEqual(expect.arrayContaining(['Street', 'Gate', 'Mine', 'Theirs']))
})

test('a world of early pictures that somebody has worked on stays beside the one whose manifest arrives late', async () => {
  const [there, here] = [await openCastle(), await openTestFolder()]
  const target = join(here.root, 'local/Other.world')
  mkdirSync(join(target, 'characters'), { recursive: true })
  // Only the picture comes at first, so the scan makes a world of its own for it, with an id
  // unlike the one in the manifest that follows.
  writeFileSync(join(target, HERO!), readFileSync(there.path(HERO)))
  await here.service.rescan()
  const [early] = here.store.worlds.listWorlds()
  // The edit isn't flushed before the files arrive, so at the next scan it exists in the store
  // alone and can't be found in the folder.
  here.store.worlds.updateCharacter(here.store.worlds.getWorld(early!.id)!.characters[0]!.id, { dna: { hair: 'grey' } })
  for (const name of [WORLD!, MANIFEST!]) writeFileSync(join(target, name), readFileSync(there.path(name)))
  await here.service.rescan()
  await here.service.flushPendingChanges()
  // Both ids have to be there: the arriving world must not be merged into the edited one or
  // replace it.
  expect(here.store.worlds.listWorlds().map(({ id }) => id)).toEqual(expect.arrayContaining([early!.id, there.id]))
})

test('a world that has nothing but its lore stays when a cloud drive puts another into its folder', async () => {
  const [there, here] = [await openCastle(), await openTestFolder()]
  // There are no assets and no pictures here, so the lore is the only sign that somebody has
  // worked on this world.
  const { id } = here.store.worlds.createWorld({ name: 'Other', lore: { era: 'Iron' } })
  await here.service.flushPendingChanges()
  // The folder's own world file and manifest are overwritten, after which nothing on disk speaks
  // for the world called Other. It can only be kept from what the store has.
  for (const name of [WORLD!, MANIFEST!]) writeFileSync(join(here.root, 'local/Other.world', name), readFileSync(there.path(name)))
  await here.service.rescan()
  await here.service.flushPendingChanges()
  expect(here.store.worlds.listWorlds().map((world) => world.id)).toEqual(expect.arrayContaining([id, there.id]))
})

test('an edited world file is taken in, also when the studio writes first', async () => {
  const { service, path, id, world } = await openCastle()
  writeFileSync(path('world.json'), JSON.stringify({ ...world(), world: { ...world().world, lore: { era: 'Iron' } } }))
  // Deleting through the service makes it write the world before any scan has read the edited
  // file. The new lore has to survive that write, although the file also still lists the deleted
  // prop.
  await service.recycleBin.deleteWorldAssets({ worldId: world().world.id, assets: [{ kind: 'prop', entityId: world().props[0]!.id }] })
  expect(await service.rescan()).toMatchObject({ status: 'ready' })
  expect(world().world.lore).toEqual({ era: 'Iron' })
  // A new name also moves the folder, so the file is read from Keep.world.
  await service.updateWorld(id, { name: 'Keep' })
  expect(readFileSync(path('../Keep.world/world.json'), 'utf8')).toContain('"name": "Keep"')
})

test.each([-1, 1])('what two computers write of one asset at the same time is all kept when their clocks differ by %s h', async (hours) => {
  // The studios scan only when they are told to.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { store, service, root } = await openTestFolder()
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  const { id } = store.worlds.createScene(worldId, { name: 'Quay', description: 'Old' })
  await service.flushPendingChanges()
  const other = openTestStore()
  const otherService = await startService(other)
  // Both services work on the same root here, so no files have to be carried between them.
  await otherService.selectRoot(root)
  other.worlds.updateScene(id, { description: 'Theirs' })
  await otherService.flushPendingChanges()
  const now = Date.now()
  // Only this one edit is made under the shifted clock. With -1 it is stamped an hour before the
  // other computer's edit although it was made later; with 1 it is stamped an hour after it.
  // Comparing times alone would drop one of the texts.
  vi.setSystemTime(now + hours * 3_600_000)
  store.worlds.updateScene(id, { description: 'Mine' })
  vi.setSystemTime(now)
  await service.rescan()
  // Either order is accepted, as long as both texts are there with an empty line between them. The
  // old description must not remain.
  expect(store.worlds.getWorld(worldId)!.scenes[0]!.description).toMatch(/^(Theirs\n\nMine|Mine\n\nTheirs)$/)
})

test('a deleted asset comes back with its picture, until it is removed for good', async () => {
  const { service, path, id, world } = await openCastle()
  const deletion = { worldId: id, assets: [{ kind: 'scene' as const, entityId: world().scenes[0]!.id }] }
  const { undoToken } = await service.recycleBin.deleteWorldAssets(deletion)
  await service.rescan()
  expect(listVisible(path('scenes'))).toEqual([])
  await service.recycleBin.undoWorldAssetDeletion(undoToken)
  await service.rescan()
  // The count matters as much as the file: if the returning picture were taken for a new one,
  // there would be two scenes.
  expect([listVisible(path('scenes')), world().scenes.length]).toEqual([['Street.png'], 1])

  await service.recycleBin.deleteWorldAssets(deletion)
  const [item] = await service.recycleBin.listRecycleBinItems()
  await service.recycleBin.removeRecycleBinItems([item!.id], true)
  // The scan after the removal shows that nothing left in the folder brings the entry back.
  await service.rescan()
  expect(await service.recycleBin.listRecycleBinItems()).toEqual([])
})

test('a shot that has locked an earlier picture has it after a new installation', async () => {
  const { store, service, root } = await openTestFolder()
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  const { id } = store.worlds.createCharacter(worldId, { name: 'Mei' })
  // Each call makes a picture the character's newest sheet and flushes it, so that the folder gets
  // to know both pictures and not just the last.
  const show = async (colour: string) => {
    const blobHash = await generate(store, await picture(colour))
    store.worlds.attachCharacterAsset(id, { role: 'character_sheet', blobHash })
    await service.flushPendingChanges()
    return blobHash
  }
  const locked = await show('red')
  // The revision is read between the two pictures, so the reference stands for the character as it
  // was with the red one.
  const characterRefs = [{ id, revision: store.worlds.getWorld(worldId)!.characters[0]!.revision }]
  await show('blue')
  await service.stop()

  // A new store on the same root knows only what the folder tells it, so the link from the older
  // revision to its picture must have been written there.
  const anew = openTestStore()
  await (await startService(anew)).selectRoot(root)
  const { references } = anew.production.assembleShotReferences({ worldId, shotId: 'shot', characterRefs })
  // The blue sheet is the newer one. Getting red alone shows that the revision in the reference
  // decides.
  expect(references.map(({ blobHash }) => blobHash)).toEqual([locked])
  expect(anew.blobs.getAssetFile(locked)).not.toBeNull()
})

test('a World keeps what was made in it while another computer, which has called its own World the same, numbers the two', async () => {
  const { store, service, root } = await openTestFolder()
  const other = openTestStore()
  const otherService = await startService(other)
  await otherService.selectRoot(root)
  // The later one of two that are called the same gets the number.
  const [theirs, ours] = ['Quay', 'Pier'].map((name) => store.worlds.createWorld({ name }).id).sort() as [string, string]
  // Each service scans twice, in turn, so that what the second writes in the first pass is read by
  // the first in the next.
  const settle = async () => {
    for (const each of [service, otherService, service, otherService]) await each.rescan()
  }
  await settle()
  // Each computer gives a different world the name Port without having seen the other's change, so
  // the clash appears only when they scan.
  await service.updateWorld(ours, { name: 'Port' })
  await otherService.updateWorld(theirs, { name: 'Port' })
  // The lamp is in this store only when the other computer scans and may rename the world's
  // folder. Reading the world anew from there must not lose it.
  store.worlds.createProp(ours, { name: 'Lamp' })
  await otherService.rescan()
  await settle()
  const look = () =>
    [store, other].map(({ worlds }) => {
      const [one, two] = [theirs, ours].map((id) => worlds.getWorld(id)!)
      return [one!.world.name, two!.world.name, two!.props.length]
    })
  // Both stores have to agree on which world is numbered, and the lamp has to be in that one on
  // both sides.
  expect(look()).toEqual(Array(2).fill(['Port', 'Port-1', 1]))
  // Renaming may not leave an old folder behind or bring a third one into being.
  expect(readdirSync(join(root, 'local')).filter((name) => name.endsWith('.world'))).toHaveLength(2)

  // The computer that didn't make the lamp now renames its world. The number gives way to the
  // chosen name, and the lamp has to move along once more.
  await otherService.updateWorld(ours, { name: 'Port-2' })
  await settle()
  expect(look()).toEqual(Array(2).fill(['Port', 'Port-2', 1]))
})
