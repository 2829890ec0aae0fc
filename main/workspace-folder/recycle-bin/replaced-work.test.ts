import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { followStoryboardEdits } from '#schema/canvas/removed-shots'
import { takeOwnWork } from '#schema/canvas/replaced-work/index'
import { createSampleConnection, createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import type { GeneratedScript, ShotTexts } from '#schema/production/generated-script'
import { parseWorldStyle, serializeWorldStyle } from '#schema/production/styles/world-style'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { deleteShot } from '#schema/scripts/shots/shot-arrangement'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import { worldManifestName } from '../formats'
import { openTestFolder } from '../test-folder'
import { moveCanvasNodesToRecycleBin } from './node-deletion'
import { openTestBin } from './test-bin'

/** A canvas whose user replaces what one of its nodes holds. */
async function openCanvas(...windows: CanvasWindow[]) {
  const { store, host, bin, addProject } = await openTestBin()
  const { id: projectId } = await addProject('Pilot', [])
  const read = () => store.canvas.getCanvasDocument(projectId) as CanvasDocument
  const save = (document: CanvasDocument) => store.canvas.saveCanvasDocument(projectId, document)
  const lines = windows.flatMap(({ id, type }) => (type === 'video-generation' ? [createSampleConnection(id, 'film')] : []))
  save(createSampleDocument(windows, { connections: lines }))
  const dataOf = (nodeId: string) => read().windows.find(({ id }) => id === nodeId)?.data
  return {
    store,
    projectId,
    read,
    save,
    dataOf,
    async replace(this: void, nodeId: string, data: CanvasWindow['data'], deletedShotId?: string) {
      const before = read()
      const work = takeOwnWork(before.windows.find(({ id }) => id === nodeId)!, deletedShotId)
      if (work) await bin.keepReplacedWork({ projectId, name: 'Kept', work })
      const windows = before.windows.map((node) => (node.id === nodeId ? { ...node, data: { ...node.data, ...data } } : node))
      save(followStoryboardEdits(before.windows, { ...before, windows }))
    },
    deleteNodes: (...ids: string[]) => moveCanvasNodesToRecycleBin(host, projectId, { ...read() }, ids),
    list: () => bin.listRecycleBinItems(),
    restoreItem: (...ids: string[]) => bin.restoreRecycleBinItems(ids),
    async restore(this: void) {
      const [item] = await bin.listRecycleBinItems()
      return bin.restoreRecycleBinItems([item!.id])
    },
  }
}

const storyboard = (...words: string[]) =>
  createSampleScript(
    words.map((word, at) => createSampleShot({ id: word, index: at + 1, visualDescription: `The ${word}`, finalPrompt: word })),
  )

const clip = (shotId: string, index: number) =>
  createSampleWindow({
    id: `clip ${shotId}`,
    type: 'video-generation',
    data: { sourceScriptWindowId: 'script', sourceScriptShotId: shotId, sourceScriptShotIndex: index },
  })

const film = createSampleWindow({ id: 'film', type: 'composition', data: {} })
const listPrompts = (script: unknown) => (script as GeneratedScript).shots.map(({ finalPrompt }) => finalPrompt)
const listWords = (script: unknown) => (script as GeneratedScript).shots.map(({ visualDescription }) => visualDescription)

test.each<[type: string, mine: CanvasWindow['data'], next: CanvasWindow['data']]>([
  ['text-editor', { text: 'Mine' }, { text: 'Imported', sourceDocument: { fileName: 'chapter.txt' } }],
  ['video-generation', { prompt: 'Mine', promptSource: 'user' }, { prompt: 'Also mine', promptSource: 'user' }],
  ['script', { script: storyboard('mine'), assetSourceSignature: 'old' }, { script: storyboard('new'), assetSourceSignature: 'new' }],
])('what replaced the work of a %s changes places with it, as often as the user likes', async (type, mine, next) => {
  const { replace, list, restore, dataOf } = await openCanvas(createSampleWindow({ id: 'node', type, data: mine }))
  await replace('node', next)
  expect(await list()).toMatchObject([{ displayName: 'Kept', nodeType: type }])
  expect(await restore()).toMatchObject({ items: [{ restoredName: 'Kept' }], failures: [] })
  expect(dataOf('node')).toEqual(mine)
  expect(await list()).toHaveLength(1)
  await restore()
  expect(dataOf('node')).toEqual(next)
  expect(await list()).toHaveLength(1)
})

test('what changes places with a story of another title is called after its own', async () => {
  const { read, save, list, restore, replace } = await openCanvas(
    createSampleWindow({ id: 'script', type: 'script', title: 'Kept', data: { script: storyboard('pier') } }),
  )
  await replace('script', { script: storyboard('train') })
  save({ ...read(), windows: read().windows.map((node) => ({ ...node, title: 'The train' })) })
  await restore()
  expect(await list()).toMatchObject([{ displayName: 'The train' }])
})

test('a prompt of the storyboard, which comes back with that, leaves nothing in the recycle bin', async () => {
  const mine = { prompt: 'Mine', promptSource: 'user' }
  const { replace, list, restore, dataOf } = await openCanvas(createSampleWindow({ id: 'node', type: 'video-generation', data: mine }))
  await replace('node', { prompt: 'Of the shot', promptSource: 'script' })
  await restore()
  expect(dataOf('node')).toEqual(mine)
  expect(await list()).toEqual([])
})

test('a storyboard that comes back has its clips again, and the film has them too', async () => {
  const script = { id: 'script', type: 'script', data: { script: storyboard('pier', 'storm') } }
  const { replace, restore, dataOf } = await openCanvas(createSampleWindow(script), clip('pier', 1), clip('storm', 2), film)
  await replace('script', { script: storyboard('harbour') })
  expect(dataOf('clip storm')).toMatchObject({ sourceScriptShotMissing: true })
  expect(dataOf('film')).toMatchObject({ excludedSourceWindowIds: ['clip pier', 'clip storm'] })
  await restore()
  expect(dataOf('clip storm')?.sourceScriptShotMissing).toBeUndefined()
  expect(dataOf('film')?.excludedSourceWindowIds).toEqual([])
})

test('a storyboard comes back with the nodes of its people, and those of the other story leave with that', async () => {
  const write = (name: string) => {
    const characters = [createSampleAsset({ id: name, name, worldAssetWindowId: name })]
    const card = createSampleWindow({ id: name, type: 'world-asset', data: { autoCreatedByScriptWindowId: 'script' } })
    return { script: { ...storyboard(`${name} waits`), characters }, card, line: createSampleConnection(name, 'script') }
  }
  const [own, other] = [write('Mara'), write('Finn')]
  const node = createSampleWindow({ id: 'script', type: 'script', data: { script: own.script } })
  const { replace, deleteNodes, list, restoreItem, save, read } = await openCanvas(node, own.card)
  save({ ...read(), connections: [own.line] })
  await replace('script', { script: other.script })
  await deleteNodes('Mara')
  save({ ...read(), windows: [read().windows[0]!, other.card], connections: [other.line] })
  for (const name of ['Mara', 'Finn', 'Mara']) {
    const { id } = (await list()).find(({ nodeType }) => nodeType === 'script')!
    expect((await restoreItem(id)).failures).toEqual([])
    expect(read().windows.map((window) => window.id)).toEqual(['script', name])
    expect(read().connections.map(({ fromWindowId }) => fromWindowId)).toEqual([name])
    expect(await list()).toHaveLength(2)
  }
})

test('a deleted clip comes back to its place in a storyboard that has been edited since', async () => {
  const before = storyboard('pier', 'storm', 'wreck')
  const { replace, list, restore, dataOf } = await openCanvas(
    createSampleWindow({ id: 'script', type: 'script', data: { script: before } }),
    clip('storm', 2),
    film,
  )
  const edited = editScript(before, (script) => deleteShot(script, 'storm'))
  await replace('script', { script: edited }, 'storm')
  const rewritten = { ...edited, shots: edited.shots.map((shot) => ({ ...shot, visualDescription: `${shot.visualDescription} at night` })) }
  await replace('script', { script: rewritten }, 'none')
  expect(await list()).toMatchObject([{ previewText: 'The storm' }])
  await restore()
  expect(listWords(dataOf('script')?.script)).toEqual(['The pier at night', 'The storm', 'The wreck at night'])
  expect(dataOf('clip storm')?.sourceScriptShotMissing).toBeUndefined()
  expect(await list()).toEqual([])
})

test.each(['first', 'last'])(
  'clips that were deleted one after the other come back in their order, also the %s one before the other',
  async (first) => {
    const { replace, list, dataOf, restoreItem } = await openCanvas(
      createSampleWindow({ id: 'script', type: 'script', data: { script: storyboard('pier', 'storm', 'wreck', 'gulls') } }),
    )
    for (const shotId of ['storm', 'wreck']) {
      const script = editScript(dataOf('script')?.script as GeneratedScript, (now) => deleteShot(now, shotId))
      await replace('script', { script }, shotId)
    }
    const items = await list()
    const inOrder = ['The storm', 'The wreck'].map((words) => items.find(({ previewText }) => previewText === words)!.id)
    for (const id of first === 'first' ? inOrder : inOrder.toReversed()) await restoreItem(id)
    expect(listWords(dataOf('script')?.script)).toEqual(['The pier', 'The storm', 'The wreck', 'The gulls'])
  },
)

test('a deleted clip with nothing but a prompt is kept, and changes places with what an older storyboard says in its place', async () => {
  const write = (finalPrompt: string, texts: Partial<ShotTexts>): GeneratedScript => ({
    ...storyboard('pier', 'storm', 'wreck'),
    shots: storyboard('pier', 'storm', 'wreck').shots.map((shot) => ({ ...shot, ...texts, finalPrompt, finalPromptSource: 'user' })),
  })
  const own = write('By hand', { visualDescription: '', lightingMood: '', cameraMotion: '' })
  const { replace, list, restore, dataOf } = await openCanvas(createSampleWindow({ id: 'script', type: 'script', data: { script: own } }))
  await replace('script', { script: editScript(own, (script) => deleteShot(script, 'storm')) }, 'storm')
  expect(await list()).toMatchObject([{ previewText: 'By hand' }])
  await replace('script', { script: write('Old', { visualDescription: 'A pier' }) }, 'none')
  for (const prompt of ['By hand', 'Old', 'By hand']) {
    expect(await list()).toHaveLength(1)
    await restore()
    expect(listPrompts(dataOf('script')?.script)).toEqual(['Old', prompt, 'Old'])
  }
})

test.each<[since: string, homes: string[], steps: string[]]>([
  ['another story was written', ['earlier'], ['write']],
  ['its node was deleted', ['script'], ['delete']],
  ['another story was written and the node deleted', ['script', 'earlier'], ['write', 'delete']],
])('a deleted clip comes back into its own storyboard, and with it, after %s', async (_since, homes, steps) => {
  const own = { script: storyboard('pier', 'storm', 'wreck'), assetSourceSignature: 'pier' }
  const node = createSampleWindow({ id: 'script', type: 'script', data: own })
  const { replace, deleteNodes, list, restoreItem, read, save, dataOf } = await openCanvas(node)
  const rest = { ...own, script: editScript(own.script, (script) => deleteShot(script, 'storm')) }
  await replace('script', rest, 'storm')
  // As long, so that its shots have the same ids.
  if (steps.includes('write')) await replace('script', { script: storyboard('pier', 'wreck'), assetSourceSignature: 'harbour' })
  if (steps.includes('delete')) {
    await deleteNodes('script')
    save({ ...read(), windows: [] })
  }
  const items = await list()
  const { id, homeItemIds = [] } = items.find(({ previewText }) => previewText === 'The storm')!
  const isNode = (homeId: string) => items.find((item) => item.id === homeId)?.entityId === 'script'
  expect(homeItemIds.map((homeId) => (isNode(homeId) ? 'script' : 'earlier'))).toEqual(homes)
  expect((await restoreItem(id)).failures).toEqual([{ id, message: expect.stringContaining('first') }])
  expect((await restoreItem(id, ...homeItemIds)).failures).toEqual([])
  expect(listWords(dataOf('script')?.script)).toEqual(['The pier', 'The storm', 'The wreck'])
  expect(read().windows.map(({ title }) => title)).toEqual(['script'])
})

test('a deleted clip whose storyboard is gone for good is a storyboard of its own, and leaves the present one alone', async () => {
  const { replace, restore, read, save } = await openCanvas(
    createSampleWindow({ id: 'script', type: 'script', data: { script: storyboard('pier', 'storm'), assetSourceSignature: 'pier' } }),
  )
  await replace('script', {}, 'storm')
  const other = { ...read(), windows: [createSampleWindow({ id: 'script', type: 'script', data: { script: storyboard('harbour') } })] }
  save(other)
  await restore()
  expect(read().windows.map(({ title, data }) => [title, ...listWords(data.script)])).toEqual([
    ['script', 'The harbour'],
    ['Kept', 'The storm'],
  ])
  expect(read().windows[1]?.data.script).toMatchObject({ shots: [{ index: 1 }] })
})

test('work whose node was deleted since comes back as a node of its own', async () => {
  const { replace, restore, save, read } = await openCanvas(
    createSampleWindow({ id: 'script', type: 'script', data: { script: storyboard('pier') } }),
  )
  await replace('script', { script: storyboard('harbour') })
  const deleted = read()
  save({ ...deleted, windows: [] })
  await restore()
  save({ ...read(), windows: [...read().windows, ...deleted.windows] })
  const [own, other] = read().windows
  expect(listWords(own?.data.script)).toEqual(['The pier'])
  expect(JSON.stringify(own)).not.toContain('"id":"pier"')
  expect(own?.id).not.toBe(other?.id)
})

test('a style that the user has written comes back into its World, beside one that has its name by now', async () => {
  const { store, bin, scope } = await openTestBin()
  const { id: worldId } = store.worlds.createWorld({ name: 'Harbour' })
  const directory = join(scope.rootPath, 'Harbour.world')
  mkdirSync(directory)
  const manifest = { format: 'tovan-world-directory', version: 1, worldId, workspaceId: scope.workspace.id, name: 'Harbour', assets: [] }
  writeFileSync(join(directory, worldManifestName), JSON.stringify(manifest))
  const [own, other] = ['own', 'other'].map((id) => ({ id, name: 'Ink', stylePrompt: `${id} lines`, styleRefBlobs: [] }))
  await bin.keepRemovedStyle(worldId, own!)
  store.worlds.updateWorld(worldId, { style: serializeWorldStyle({ defaultProfileId: 'other', profiles: [other!] }) })
  const [item] = await bin.listRecycleBinItems()
  expect(item).toMatchObject({ displayName: 'Ink', parentId: worldId, previewText: 'own lines' })
  expect((await bin.restoreRecycleBinItems([item!.id])).failures).toEqual([])
  const { defaultProfileId, profiles } = parseWorldStyle(store.worlds.getWorld(worldId)?.world.style)
  expect([defaultProfileId, profiles.map(({ name, stylePrompt }) => [name, stylePrompt])]).toEqual([
    'other',
    [
      ['Ink', 'other lines'],
      ['Ink-1', 'own lines'],
    ],
  ])
  expect(await bin.listRecycleBinItems()).toEqual([])
})

test('what is replaced in a project and a World that were made a moment ago, and have no folder yet, is kept', async () => {
  const { store, service } = await openTestFolder()
  const { id: projectId } = store.projects.createProject('Dawn')
  const { id: worldId } = store.worlds.createWorld({ name: 'Harbour' })
  const node = createSampleWindow({ id: 'Notes', type: 'text-editor', data: { text: 'Mine' } })
  service.saveCanvasDocument(projectId, createSampleDocument([node]))
  await service.recycleBin.keepReplacedWork({ projectId, name: 'Notes', work: takeOwnWork(node)! })
  await service.recycleBin.keepRemovedStyle(worldId, { id: 'ink', name: 'Ink', stylePrompt: 'Fine lines', styleRefBlobs: [] })
  service.saveCanvasDocument(projectId, createSampleDocument([{ ...node, data: { text: 'Imported' } }]))
  expect((await service.recycleBin.listRecycleBinItems()).map(({ displayName }) => displayName).sort()).toEqual(['Ink', 'Notes'])
})
