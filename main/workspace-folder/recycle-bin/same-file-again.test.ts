/*
 * Checks that restoring deleted nodes leaves alone whatever has taken their place in the folder
 * and on the canvas since. Files are written straight into the project's folder and a rescan turns
 * them into nodes; saving a canvas without those nodes then sends them to the recycle bin. The
 * order matters: each write needs its rescan before the nodes are read or saved. One test covers
 * equal content under an equal name, the other an item whose id is in use again.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { imageNode, listVisible, openTestFolder, picture } from '../test-folder'

const files = [
  { kind: 'picture', name: 'Red', extension: '.png', content: await picture('red') },
  { kind: 'text', name: 'Note', extension: '.txt', content: 'Rain over the harbour' },
  {
    kind: 'storyboard',
    name: 'Film',
    extension: '.script.json',
    content: JSON.stringify(createSampleScript([createSampleShot({ index: 1 })])),
  },
]

for (const { kind, name, extension, content } of files) {
  test(`a ${kind} that was deleted twice comes back twice beside the same file, which was put into the folder again`, async () => {
    const { service, save, path, nodes } = await openTestFolder()
    const putFile = async () => {
      writeFileSync(path(name + extension), content)
      await service.rescan()
    }
    // Each round ends with the node deleted, so two items with the same name and content are in
    // the recycle bin before the file is put back a third time.
    for (const _ of ['first', 'second']) {
      await putFile()
      await save()
    }
    await putFile()
    const before = nodes()
    const items = await service.recycleBin.listRecycleBinItems()
    expect((await service.recycleBin.restoreRecycleBinItems(items.map(({ id }) => id))).failures).toEqual([])
    await service.rescan()
    expect(nodes().map(({ title }) => title)).toEqual([name, `${name} 2`, `${name} 3`])
    expect(nodes()[0]).toEqual(before[0])
    // Each position becomes a string such as "40,80", since a Set would count equal arrays as
    // different. A size of 3 means that no two nodes lie on the same spot.
    expect(new Set(nodes().map(({ x, y }) => [x, y].join())).size).toBe(3)
    expect(listVisible(path())).toEqual(expect.arrayContaining([name, `${name} 2`, `${name} 3`].map((title) => title + extension)))
  })
}

test('a node whose identity a file has got since then comes back as another, with its own file and connection', async () => {
  const { service, projectId, root, path, nodes, store } = await openTestFolder()
  const save = async (...windows: ReturnType<typeof imageNode>[]) => {
    // Every window after the first is connected to the first. Saving the poster and the picture
    // draws the line; saving the poster alone has neither picture nor line, so the line can only
    // come back with the item.
    const connections = windows.slice(1).map(({ id }) => ({ id: 'line', fromWindowId: id, toWindowId: windows[0]!.id }))
    service.saveCanvasDocument(projectId, { windows, connections })
    await service.flushPendingChanges()
  }
  writeFileSync(path('Red.png'), await picture('red'))
  await service.rescan()
  const [red] = nodes() as unknown as ReturnType<typeof imageNode>[]
  const poster = { id: 'poster', type: 'image-generation', title: 'Poster', data: { imageBlobHash: '' } }
  await save(poster, red!)
  await save(poster)
  writeFileSync(path('Red.png'), await picture('red'))
  await service.rescan()
  const other = nodes().find(({ title }) => title === 'Red')!
  const [item] = await service.recycleBin.listRecycleBinItems()
  const record = join(root, 'local/.trash/nodes', item!.id, 'item.json')
  // As earlier versions have left it.
  writeFileSync(record, readFileSync(record, 'utf8').replaceAll(red!.id, other.id))

  expect(await service.recycleBin.restoreRecycleBinItems([item!.id])).toMatchObject({ items: [{ restoredName: 'Red 2' }], failures: [] })
  await service.rescan()
  const returned = nodes().find(({ title }) => title === 'Red 2')!
  expect(nodes()).toHaveLength(3)
  expect(nodes()).toContainEqual(other)
  // The line must start at the returned node's new id. Had the id in the record been kept, it
  // would start at the other picture.
  expect(store.canvas.getCanvasDocument(projectId)?.connections).toEqual([{ id: 'line', fromWindowId: returned.id, toWindowId: 'poster' }])
  expect(listVisible(path())).toEqual(['Red 2.png', 'Red.png'])
})
