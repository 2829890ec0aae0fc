/*
 * Checks what happens to a project folder while another program holds some of its files. Each test
 * fills a folder, makes rename and unlink refuse certain paths, changes something, and looks at
 * the service's state and the disk before and after the release. Reads and writes through node:fs
 * are not refused, so the tests can still inspect and alter held files.
 */
import { existsSync, linkSync, readFileSync, writeFileSync } from 'node:fs'
import { type rename as Rename, rename, unlink } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { describeHeldFile } from '#schema/held-file'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createTextWorkbook } from '#schema/scripts/spreadsheets/sample-workbook'
import { parseScriptSpreadsheet } from '#schema/scripts/spreadsheets/storyboard-spreadsheet'
import { generate, imageNode, listVisible, newFolder, openTestFolder, picture, startService, textNode } from '../test-folder'

// With spy, the functions keep working as they are, but each test can replace rename and unlink
// for a while.
vi.mock('node:fs/promises', { spy: true })

/** As on Windows while another program has the files open: neither they nor the folders around them can be replaced or moved. */
async function holdFiles(...paths: string[]) {
  // The real functions are needed here: calling the imported ones from their own replacements
  // would never end.
  const original = await vi.importActual<{ rename: typeof Rename; unlink: typeof unlink }>('node:fs/promises')
  const held = new Set(paths)
  // A path counts as a folder when a held file lies below it, and is then refused with EPERM
  // whatever code was asked for. The separator keeps a folder Film from matching files in
  // Film.project.
  const refuse = (path: string, code: string) => {
    const isFolder = [...held].some((file) => file.startsWith(path + sep))
    if (isFolder || held.has(path)) throw Object.assign(new Error(`Refused: ${path}`), { code: isFolder ? 'EPERM' : code, path })
  }
  // Makes the code under test see Windows on whatever system the tests run.
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  vi.mocked(rename).mockImplementation(async (source, target) => {
    refuse(String(source), 'EBUSY')
    refuse(String(target), 'EPERM')
    return original.rename(source, target)
  })
  vi.mocked(unlink).mockImplementation(async (path) => {
    refuse(String(path), 'EBUSY')
    return original.unlink(path)
  })
  // Only empties the set. The replacements stay until the test ends, but then let every path
  // through.
  const release = () => held.clear()
  onTestFinished(() => {
    platform.mockRestore()
    for (const mock of [rename, unlink]) vi.mocked(mock).mockReset()
  })
  return release
}

/**
 * Shot ids follow from the position, so a second call with other descriptions reads as an edit of
 * the same shots.
 */
const storyboard = (...descriptions: string[]) => ({
  id: 'script',
  type: 'script',
  title: 'Film',
  data: {
    status: 'succeeded',
    script: createSampleScript(
      descriptions.map((visualDescription, at) => createSampleShot({ id: `shot-${at}`, index: at + 1, visualDescription })),
    ),
  },
})

test('files that other programs have open keep nothing else from the folder, and follow when they are free', async () => {
  const { store, service: earlier, root, projectId, path, save: fill } = await openTestFolder()
  const [red, blue] = [await generate(store, await picture('red')), await generate(store, await picture('blue'))]
  await fill(storyboard('Rain', 'Boat'), imageNode('Poster', red), textNode('Notes', 'one'), textNode('Old', 'gone'))
  await earlier.stop()
  const service = await startService(store)
  const readRows = (folder: string) =>
    parseScriptSpreadsheet({ bytes: readFileSync(join(folder, 'Film.storyboard.xlsx')), fileName: 'Film.xlsx' }).rows.map((row) =>
      row.cells.map(String),
    )
  // Skips the heading row and takes the third cell, where the shot's description stands.
  const tellWorkbook = (folder: string) => readRows(folder).flatMap((cells, row) => (row > 0 ? (cells[2] ?? '') : []))
  expect(tellWorkbook(path())).toEqual(['Rain', 'Boat'])

  const names = ['Film.storyboard.xlsx', 'Poster.png']
  // The expected message has one line for each held file, in the order given.
  const tell = (...held: string[]) => held.map((name) => describeHeldFile(path(name))).join('\n')
  const release = await holdFiles(...['Old.md', ...names].map((name) => path(name)))
  // Asks for a change to each held file: the workbook and the poster get new content, and Old is
  // left out, which deletes it. Notes.md is free and shows that the rest goes on.
  service.saveCanvasDocument(projectId, {
    windows: [storyboard('Snow', 'Boat'), imageNode('Poster', blue), textNode('Notes', 'two')],
    connections: [],
  })
  await service.flushPendingChanges()
  await expect.poll(() => service.getState()).toMatchObject({ status: 'error', writable: true, message: tell('Old.md', ...names) })
  expect(readFileSync(path('Notes.md'), 'utf8')).toBe('two')
  expect(readFileSync(path('canvas.json'), 'utf8')).toContain('Snow')
  await service.renameProject(projectId, 'Dawn')
  await service.flushPendingChanges()
  expect(store.requireProject(projectId).name).toBe('Dawn')
  // The new name holds in the store at once, but the folder can't move while files in it are held,
  // and the workbook still has its old rows.
  expect([existsSync(path()), tellWorkbook(path())]).toEqual([true, ['Rain', 'Boat']])

  // What is corrected there meanwhile takes back none of the studio's own edits.
  const corrected = readRows(path()).map((cells) => cells.map((cell) => (cell === 'Boat' ? 'Ferry' : cell)))
  // Plays the other program saving its own open file. It still says Rain, which the studio has
  // since made Snow, and now Ferry for Boat.
  writeFileSync(path('Film.storyboard.xlsx'), createTextWorkbook(corrected))
  await service.flushPendingChanges()

  release()
  await service.flushPendingChanges()
  expect(service.getState()).toMatchObject({ status: 'ready', message: null })
  const renamed = join(root, 'local', 'Dawn.project')
  // Both sides' edits survive: Snow from the studio, Ferry from the workbook.
  expect([existsSync(path()), tellWorkbook(renamed), listVisible(renamed)]).toEqual([
    false,
    ['Snow', 'Ferry'],
    ['Film.script.json', 'Film.storyboard.xlsx', 'Notes.md', 'Poster.png'],
  ])
  expect(readFileSync(join(renamed, 'Poster.png'))).toEqual(await picture('blue'))
  expect(await service.recycleBin.listRecycleBinItems()).toMatchObject([{ displayName: 'Old' }])
})

test('a file that a broken move has left with two names keeps nothing from the folder while another program holds it', async () => {
  const { store, service, path, save } = await openTestFolder()
  const poster = imageNode('Poster', await generate(store, await picture('red')))
  await save(poster, textNode('Notes', 'one'))
  // Paths are held by name, so the file needn't exist yet.
  const release = await holdFiles(path('Half moved.png'))
  // A hard link gives the one picture two names, as a move that stopped halfway would.
  linkSync(path('Poster.png'), path('Half moved.png'))
  await save(poster, textNode('Notes', 'two'))
  await service.rescan()
  expect(service.getState()).toMatchObject({ status: 'error', message: describeHeldFile(path('Half moved.png')) })
  expect(readFileSync(path('Notes.md'), 'utf8')).toBe('two')
  release()
  await service.rescan()
  expect([service.getState().status, listVisible(path())]).toEqual(['ready', ['Notes.md', 'Poster.png']])
})

test('a workspace folder whose move an open file prevents is told to be in use, and moves when the file is free', async () => {
  const { service, path, save } = await openTestFolder()
  await save(textNode('Notes', 'one'))
  const target = newFolder()
  // Holding one file is enough to refuse a move of any folder above it.
  const release = await holdFiles(path('Notes.md'))
  // The rejection becomes a value, so that the next line can check how it is worded for the user.
  const failure: unknown = await service.selectRoot(target).catch((error) => error)
  expect(service.toPublicError(failure, 'select').message).toBe('[WORKSPACE_RESOURCE_BUSY]')
  release()
  expect(await service.selectRoot(target)).toMatchObject({ rootPath: target, status: 'ready', projectCount: 1 })
})

test('a node that was deleted while its file was open is in the recycle bin after a restart, too', async () => {
  const { store, service, path, save } = await openTestFolder()
  const [poster, notes] = [imageNode('Poster', await generate(store, await picture('red'))), textNode('Notes', 'one')]
  // The prompt is in the node's data, and shows at the end that more than the picture is restored.
  await save({ ...poster, data: { ...poster.data, prompt: 'A harbour' } }, notes)
  const release = await holdFiles(path('Poster.png'))
  await save(notes)
  await expect.poll(() => service.getState().message).toBe(describeHeldFile(path('Poster.png')))
  // The stop comes before the release, so it falls to the next service to finish the deletion.
  await service.stop()
  release()
  const next = await startService(store)
  const [item] = await next.recycleBin.listRecycleBinItems()
  expect(item).toMatchObject({ displayName: 'Poster' })
  expect(await next.recycleBin.restoreRecycleBinItems([item!.id])).toMatchObject({ failures: [] })
  expect(store.canvas.getCanvasDocument(store.projects.listProjects()[0]!.id)).toMatchObject({
    windows: [notes, { data: { prompt: 'A harbour' } }],
  })
})
