import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listWorkReplacements } from '#interface-rules/canvas/work-replacements'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { copyFolder } from '../../scripts/copy-folder.mjs'
import { generate, imageNode, newFolder, picture, startService, textNode } from '../workspace-folder/test-folder'
import { openTestDevices, type TestDevice } from './test-devices'

async function withFolder(device: TestDevice, root = newFolder()) {
  const folder = await startService(device.store)
  await folder.selectRoot(root)
  const scan = async () => {
    await folder.flushPendingChanges()
    expect(await folder.rescan()).toMatchObject({ status: 'ready' })
  }
  /** The second run would send what the folder made of the first. */
  async function settle() {
    for (let run = 0; run < 2; run++) await scan().then(() => device.sync())
  }
  const listFiles = () =>
    readdirSync(root, { recursive: true, encoding: 'utf8' })
      .filter((path) => /\.(md|png)$/.test(path) && !/(^|[\\/])\./.test(path))
      .map((path) => basename(path))
      .sort()
  return { ...device, root, folder, settle, listFiles }
}

test('the workspace folder follows what is pulled, and takes none of it for an edit of its own', async () => {
  const devices = await openTestDevices()
  const [home, studio] = [await withFolder(devices.home), await withFolder(devices.studio)]
  async function carryOver() {
    await home.settle()
    const pushes = devices.count('sync-push')
    await studio.settle()
    expect(devices.count('sync-push')).toBe(pushes)
    return studio.listFiles()
  }
  const { store, folder } = home
  const [red, blue] = [await picture('red'), await picture('blue')]
  const [first, second] = [await generate(store, red), await generate(store, blue)]
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  const sceneId = store.worlds.createScene(worldId, { name: 'Quay' }).id
  store.worlds.attachSceneAsset(sceneId, { blobHash: first, role: 'reference' })
  const { id } = store.projects.createProjectFromWorld('Dawn', worldId)
  folder.saveCanvasDocument(id, { windows: [textNode('Notes', 'one'), imageNode('Poster', first)], connections: [] })
  expect(await carryOver()).toEqual(['Notes.md', 'Poster.png', 'Quay.png'])

  folder.saveCanvasDocument(id, { windows: [textNode('Notes', 'two', 'Plan'), imageNode('Poster', second)], connections: [] })
  await folder.renameProject(id, 'Dusk')
  store.worlds.updateScene(sceneId, { name: 'Pier' })
  expect(await carryOver()).toEqual(['Pier.png', 'Plan.md', 'Poster.png'])

  const deleted = await folder.recycleBin.moveProjectToRecycleBin(id)
  expect(await carryOver()).toEqual(['Pier.png'])
  await folder.recycleBin.restoreRecycleBinItems([deleted.id])
  await carryOver()

  // The second device's recycle bin still holds the folder of the project that is back.
  const { recycleBin } = studio.folder
  const leftOver = (await recycleBin.listRecycleBinItems()).map((item) => item.id)
  await recycleBin.removeRecycleBinItems(leftOver, true)
  expect(await carryOver()).toEqual(['Pier.png', 'Plan.md', 'Poster.png'])
  expect(readFileSync(studio.store.blobs.getAssetFile(second)!.filePath)).toEqual(blue)
})

test('an asset that the other device deletes once more comes back from the recycle bin as it was last', async () => {
  const devices = await openTestDevices()
  const [home, studio] = [await withFolder(devices.home), await withFolder(devices.studio)]
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const entityId = home.store.worlds.createScene(worldId, { name: 'Quay' }).id
  home.store.worlds.attachSceneAsset(entityId, { blobHash: await generate(home.store, await picture('red')), role: 'reference' })
  async function carryOver() {
    await home.settle()
    await studio.settle()
  }
  const remove = () => home.store.worldAssetDeletion.deleteWorldAssets({ worldId, assets: [{ kind: 'scene', entityId }] })
  await carryOver()
  const { undoToken } = remove()
  await carryOver()
  home.store.worldAssetDeletion.undoWorldAssetDeletion(undoToken)
  home.store.worlds.updateScene(entityId, { description: 'Flooded' })
  await carryOver()
  // It is back on both, and nothing offers to bring it back once more.
  for (const { folder, listFiles } of [home, studio])
    expect([await folder.recycleBin.listRecycleBinItems(), listFiles()]).toEqual([[], ['Quay.png']])
  remove()
  await carryOver()

  const { recycleBin } = studio.folder
  await recycleBin.restoreRecycleBinItems((await recycleBin.listRecycleBinItems()).map((item) => item.id))
  await studio.settle()
  await home.settle()
  expect(home.store.worlds.getWorld(worldId)?.scenes).toMatchObject([{ id: entityId, description: 'Flooded' }])
})

test('two devices that share a folder on a cloud drive take no file of the other for an edit', async () => {
  const devices = await openTestDevices()
  const root = newFolder()
  const [home, studio] = [await withFolder(devices.home, root), await withFolder(devices.studio, root)]
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const sceneId = home.store.worlds.createScene(worldId, { name: 'Quay' }).id
  home.store.worlds.attachSceneAsset(sceneId, { blobHash: await generate(home.store, await picture('red')), role: 'reference' })
  await home.settle()
  await studio.settle()
  await home.settle()
  const pushes = devices.count('sync-push')
  await studio.settle()
  await home.settle()
  expect(devices.count('sync-push')).toBe(pushes)

  studio.store.worlds.createProp(worldId, { name: 'Lantern' })
  await home.settle()
  await studio.settle()
  await home.settle()
  expect([home, studio].map(({ store }) => store.worlds.getWorld(worldId)?.props)).toMatchObject([
    [{ name: 'Lantern' }],
    [{ name: 'Lantern' }],
  ])
})

test('what one of two devices on one folder deletes or rewrites stays so when the other has worked meanwhile', async () => {
  const devices = await openTestDevices()
  const root = newFolder()
  const [home, studio] = [await withFolder(devices.home, root), await withFolder(devices.studio, root)]
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const [quay, pier] = ['Quay', 'Pier'].map((name) => home.store.worlds.createScene(worldId, { name }).id)
  const { id } = home.store.projects.createProjectFromWorld('Dawn', worldId)
  const save = ({ store }: TestDevice, ...nodes: [name: string, text: string][]) =>
    store.canvas.saveCanvasDocument(id, { windows: nodes.map(([name, text]) => textNode(name, text)), connections: [] })
  save(home, ['Notes', 'one'], ['Plan', 'one'], ['Scene', 'one'])
  await home.settle()
  await studio.settle()

  save(home, ['Notes', 'two'], ['Scene', 'one'])
  home.store.worldAssetDeletion.deleteWorldAssets({ worldId, assets: [{ kind: 'scene', entityId: quay! }] })
  save(studio, ['Notes', 'one'], ['Plan', 'one'], ['Scene', 'two'])
  studio.store.worlds.updateScene(pier!, { description: 'Fog' })
  for (const device of [home, studio, home]) await device.sync()
  for (const { store } of [home, studio]) {
    const nodes = store.canvas.getCanvasDocument(id) as CanvasDocument | null
    expect(nodes?.windows.map(({ title, data }) => [title, data.text])).toEqual([
      ['Notes', 'two'],
      ['Scene', 'two'],
    ])
    expect(store.worlds.getWorld(worldId)?.scenes).toMatchObject([{ name: 'Pier', description: 'Fog' }])
  }
})

test('an old copy of the folder on a new computer brings nothing back that the others have changed or deleted since', async () => {
  const devices = await openTestDevices()
  const home = await withFolder(devices.home)
  const { store, folder } = home
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  const { id } = store.projects.createProjectFromWorld('Dawn', worldId)
  const deletedId = store.projects.createProject('Dusk').id
  const episodeId = store.production.upsertEpisode({ projectId: id, title: 'One' }).id
  const write = (text: string) =>
    folder.saveCanvasDocument(id, { windows: [textNode('Notes', text), imageNode('Poster', image)], connections: [] })
  const image = await generate(store, await picture('red'))
  write('old')
  await home.settle()
  const copy = newFolder()
  copyFolder(home.root, copy)
  write('new')
  store.worlds.createProp(worldId, { name: 'Lantern' })
  await folder.recycleBin.moveProjectToRecycleBin(deletedId)
  await home.settle()

  const fresh = await withFolder(await devices.openDevice(), copy)
  await fresh.settle()
  await home.settle()
  for (const device of [home, fresh]) {
    expect(device.store.projects.listProjects()).toMatchObject([{ id }])
    expect(device.store.canvas.getCanvasDocument(id)).toMatchObject({ windows: [{ data: { text: 'new' } }, {}] })
    expect(device.store.worlds.getWorld(worldId)?.props).toMatchObject([{ name: 'Lantern' }])
    expect(device.store.production.getEpisode(episodeId)).not.toBeNull()
  }
})

test('a node that the other device has deleted comes back from the recycle bin', async () => {
  const devices = await openTestDevices()
  const [home, studio] = [await withFolder(devices.home), await withFolder(devices.studio)]
  const { id } = home.store.projects.createProject('Dawn')
  const [notes, poster] = [textNode('Notes', 'one'), imageNode('Poster', await generate(home.store, await picture('red')))]
  const connections = [{ id: 'connection', fromWindowId: 'Notes', toWindowId: 'Poster' }]
  home.folder.saveCanvasDocument(id, { windows: [notes, poster], connections })
  await home.settle()
  await studio.settle()
  home.folder.saveCanvasDocument(id, { windows: [notes], connections: [] })
  await home.settle()
  await studio.settle()

  const { recycleBin } = studio.folder
  const items = await recycleBin.listRecycleBinItems()
  expect(await recycleBin.restoreRecycleBinItems(items.map((item) => item.id))).toMatchObject({ items: [{}], failures: [] })
  await studio.settle()
  await home.settle()
  expect(home.store.canvas.getCanvasDocument(id)).toMatchObject({ windows: [notes, poster], connections })
  expect(studio.listFiles()).toEqual(['Notes.md', 'Poster.png'])
})

test('a project that the other device has deleted with its world comes back in that world', async () => {
  const devices = await openTestDevices()
  const [home, studio] = [await withFolder(devices.home), await withFolder(devices.studio)]
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const { id } = home.store.projects.createProjectFromWorld('Dawn', worldId)
  await home.settle()
  await studio.settle()
  await home.folder.recycleBin.moveProjectToRecycleBin(id)
  await home.folder.recycleBin.moveWorldToRecycleBin(worldId)
  await home.settle()
  await studio.settle()
  const { recycleBin } = studio.folder
  await recycleBin.restoreRecycleBinItems((await recycleBin.listRecycleBinItems()).map((item) => item.id))
  await studio.settle()
  await home.settle()
  expect(home.store.projects.listProjects()).toMatchObject([{ id, activeWorldId: worldId }])
})

test('a project that another computer has got from a folder takes no episodes and drafts from the cloud, nor from the one that made them', async () => {
  const devices = await openTestDevices()
  const root = newFolder()
  const [home, studio] = [await withFolder(devices.home, root), await withFolder(devices.studio, root)]
  const { id } = home.store.projects.createProject('Dawn')
  const write = (device: typeof home, text: string) =>
    device.folder.saveCanvasDocument(id, { windows: [textNode('Notes', text)], connections: [] })
  write(home, 'one')
  const episodeId = home.store.production.upsertEpisode({ projectId: id, title: 'One' }).id
  const blobHash = await generate(home.store, await picture('red'))
  home.store.drafts.createDraftAsset({ projectId: id, blobHash, targetKind: 'unclassified', label: 'Pier' })
  const expectOnAll = (text: string, ...all: Pick<TestDevice, 'store'>[]) => {
    for (const { store } of all) {
      expect(store.canvas.getCanvasDocument(id)).toMatchObject({ windows: [{ data: { text } }] })
      expect(store.production.getEpisode(episodeId)).not.toBeNull()
      expect(store.drafts.listDraftAssets({ projectId: id })).toMatchObject([{ label: 'Pier' }])
      expect(existsSync(store.blobs.getAssetFile(blobHash)?.filePath ?? '')).toBe(true)
    }
  }
  // The folder is there before the cloud has anything of it.
  await studio.settle()
  await home.settle()
  await studio.settle()
  expectOnAll('one', home, studio)

  const copy = newFolder()
  copyFolder(root, copy)
  const fresh = await withFolder(await devices.openDevice(), copy)
  write(fresh, 'two')
  await fresh.settle()
  await home.settle()
  expectOnAll('two', home, fresh)
})

test('after the clock was set back, a new installation keeps what the folder has and the cloud lacks', async () => {
  const devices = await openTestDevices()
  const home = await withFolder(devices.home)
  const { id } = home.store.projects.createProject('Dawn')
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const edit = async (text: string) => {
    home.folder.saveCanvasDocument(id, { windows: [textNode('Notes', text)], connections: [] })
    home.store.worlds.updateWorld(worldId, { lore: { text } })
    home.store.worlds.createProp(worldId, { name: text })
  }
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  await edit('one')
  vi.useRealTimers()
  await home.settle()
  await edit('two')
  await home.folder.rescan()
  await home.folder.stop()

  const fresh = await withFolder(await devices.openDevice(), home.root)
  await fresh.settle()
  expect(fresh.store.canvas.getCanvasDocument(id)).toMatchObject({ windows: [{ data: { text: 'two' } }] })
  expect(fresh.store.worlds.getWorld(worldId)).toMatchObject({ world: { lore: { text: 'two' } }, props: [{}, {}] })
})

test('a project that another computer has renamed in a shared folder keeps its new name', async () => {
  const devices = await openTestDevices()
  const home = await withFolder(devices.home)
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const { id } = home.store.projects.createProjectFromWorld('Dawn', worldId)
  await home.folder.rescan()
  await home.folder.stop()
  const studio = await withFolder(devices.studio, home.root)
  await studio.folder.rescan()
  expect(studio.store.repositories.projects.get(id)?.name).toBe('Dawn')
  await studio.folder.renameProject(id, 'Dusk')
  await studio.folder.rescan()
  await studio.folder.stop()

  const again = await withFolder(devices.home, home.root)
  await again.folder.rescan()
  expect(again.store.repositories.projects.get(id)?.name).toBe('Dusk')
  expect(readdirSync(home.root, { recursive: true, encoding: 'utf8' }).filter((path) => path.endsWith('.project'))).toEqual([
    expect.stringContaining('Dusk.project'),
  ])
})

test('the later name of a project or World holds, also when another computer has changed more of it since', async () => {
  const devices = await openTestDevices()
  const home = await withFolder(devices.home)
  const worldId = home.store.worlds.createWorld({ name: 'Harbour' }).id
  const { id } = home.store.projects.createProjectFromWorld('Dawn', worldId)
  await home.folder.rescan()
  const studio = await withFolder(devices.studio, home.root)
  await studio.folder.rescan()
  await studio.folder.renameProject(id, 'Dusk')
  studio.store.worlds.updateWorld(worldId, { name: 'Port' })
  await studio.folder.flushPendingChanges()
  await studio.folder.stop()

  home.folder.saveCanvasDocument(id, { windows: [textNode('Notes', 'later')], connections: [] })
  home.store.worlds.createProp(worldId, { name: 'Rope' })
  await home.folder.flushPendingChanges()
  await home.folder.rescan()
  const { projects, worlds } = home.store.repositories
  expect([projects.get(id)?.name, worlds.getWorldRecord(worldId)?.name]).toEqual(['Dusk', 'Port'])
  await home.folder.renameProject(id, 'Dawn')
  await home.folder.rescan()
  expect(projects.get(id)?.name).toBe('Dawn')
})

test('a picture that the cloud refuses stays in its project on every device', async () => {
  const devices = await openTestDevices()
  const [home, studio] = [await withFolder(devices.home), await withFolder(devices.studio)]
  const { id } = home.store.worlds.createWorld({ name: 'Harbour' })
  const project = home.store.projects.createProjectFromWorld('Dawn', id)
  const large = await generate(home.store, await picture('red'))
  home.folder.saveCanvasDocument(project.id, { windows: [textNode('Notes', 'one'), imageNode('Poster', large)], connections: [] })
  devices.cloud.faults.at('library-init', { kind: 'fail', status: 413 })
  await home.settle()
  await studio.settle()
  studio.folder.saveCanvasDocument(project.id, {
    ...studio.store.canvas.getCanvasDocument(project.id),
    windows: [textNode('Notes', 'two'), imageNode('Poster', large)],
  })
  await studio.settle()
  await home.settle()
  for (const { store } of [home, studio]) {
    const windows = store.canvas.getCanvasDocument(project.id)?.windows
    expect(windows).toMatchObject([{ data: { text: 'two' } }, { data: { imageBlobHash: large } }])
  }
  expect(home.listFiles()).toEqual(['Notes.md', 'Poster.png'])
})

test.each([-1, 0, 1])(
  'what was written in a copied folder before the first synchronisation comes back with undo when the others have gone on: clock off by %s h',
  async (hours) => {
    const devices = await openTestDevices()
    const home = await withFolder(devices.home)
    const { id } = home.store.projects.createProject('Dawn')
    const write = (device: TestDevice, text: string) =>
      device.store.canvas.saveCanvasDocument(id, { windows: [textNode('Notes', text)], connections: [] })
    write(home, 'one')
    await home.settle()
    const root = newFolder()
    copyFolder(home.root, root)
    const studio = await withFolder(devices.studio, root)
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + hours * 3_600_000 })
    onTestFinished(() => void vi.useRealTimers())
    write(studio, 'mine')
    vi.useRealTimers()
    write(home, 'theirs')
    await home.settle()
    await studio.settle()
    const document = studio.store.canvas.getCanvasDocument(id) as unknown as CanvasDocument
    const undone = listWorkReplacements(document).map(({ before }) => before)
    expect(JSON.stringify([document, undone])).toMatch(/mine/)
    expect(JSON.stringify([document, undone])).toMatch(/theirs/)
  },
)
