/*
 * Puts things into the recycle bin and takes them out again, and compares the store with what lies
 * on disk after each step. Tests of the bin alone start from openTestBin and build their projects
 * or world folders themselves. Tests that depend on the folder being written and read go through
 * openTestFolder, where flushPendingChanges has to be awaited before files or names are compared.
 * Nodes enter the bin by moveCanvasNodesToRecycleBin, which leaves the canvas alone, so a test
 * saves the canvas without them where that matters.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { addTestBlob } from '../../store/test-store'
import { atomicWriteJson, readWorldManifest, workspaceMediaRoot } from '../formats'
import { moveCanvasNodesToRecycleBin, reconcileExternalTrashMoves, returnCanvasNodeFiles } from '.'
import { collectWorkspaceCasGarbage, releaseReplacedFilms } from '../recovery'
import { generate, imageNode, listVisible, openTestFolder } from '../test-folder'
import { openTestBin } from './test-bin'

test('a project comes back with its own name and its picture, and waiting work is called off', async () => {
  const { store, bin, addProject } = await openTestBin()
  // The name has a colon, which Windows allows in no file name, so a name read off the folder
  // could differ from the one expected back. The node starts out queued, to show what a restore
  // makes of work that was still waiting.
  const { id, directory, blobHashes } = await addProject('Dr. Lin: young', ['Hero'], { status: 'queued' })
  const item = await bin.moveProjectToRecycleBin(id)
  expect(existsSync(directory)).toBe(false)
  // The picture moves along with its project, and the store's path to the blob has to follow it
  // into the item's folder. After the restore it has to point to the old place again.
  expect(store.blobs.getAssetFile(blobHashes[0]!)?.filePath).toContain(item.id)

  expect(await bin.restoreRecycleBinItems([item.id])).toMatchObject({ items: [{ restoredName: 'Dr. Lin: young' }], failures: [] })
  expect(store.blobs.getAssetFile(blobHashes[0]!)?.filePath).toBe(join(directory, 'Hero.png'))
  // The node was queued when its project was deleted. Coming back as queued, it would wait for
  // work that was called off.
  expect(store.canvas.getCanvasDocument(id)).toMatchObject({ windows: [{ data: { status: 'complete' } }] })
  expect(await bin.listRecycleBinItems()).toEqual([])
})

test('a project whose name was given away comes back beside the other', async () => {
  const { store, bin, addProject } = await openTestBin()
  const item = await bin.moveProjectToRecycleBin((await addProject('Pilot', [])).id)
  // The name is free while the first project lies in the bin, so the new one gets it unchanged.
  // The one that returns has to give way, and becomes “Pilot-1”.
  store.projects.createProject('Pilot')
  expect((await bin.restoreRecycleBinItems([item.id])).items).toMatchObject([{ restoredName: 'Pilot-1' }])
})

test('a clip that its node has ceased to show waits in the history, and not in the recycle bin, from which it could not come back', async () => {
  const { store, service, projectId, save, path } = await openTestFolder()
  const clip = { id: 'clip', type: 'video-generation', title: 'Clip' }
  const videoBlobHash = await generate(store, 'take one', 'video')
  // Both saves use the same node id. The second has a prompt but no videoBlobHash, so the node
  // lives on and merely stops showing the clip, which must not count as a deletion.
  await save({ ...clip, data: { videoBlobHash } })
  expect(listVisible(path())).toEqual(['Clip.mp4'])
  const made = store.mediaVersions.listCanvasMediaVersions(projectId, 'clip')
  await save({ ...clip, data: { prompt: 'A boat' } })
  expect([listVisible(path()), await service.recycleBin.listRecycleBinItems()]).toEqual([[], []])
  // Compares the hashes alone: the history has to list the same versions as before, whatever else
  // their records say.
  expect(store.mediaVersions.listCanvasMediaVersions(projectId, 'clip')).toMatchObject(made.map(({ blobHash }) => ({ blobHash })))
  // The visible file is gone by now, so the bytes have to be readable from wherever the store
  // keeps them.
  expect(readFileSync(store.blobs.getAssetFile(videoBlobHash)!.filePath, 'utf8')).toBe('take one')
})

test('the folder goes back when the store refuses the deletion', async () => {
  const { store, bin, addProject } = await openTestBin()
  const { id, directory } = await addProject('Pilot', ['Hero'])
  // The guard is set after the project was added, so that the refusal hits the deletion and not
  // the preparation. An error in the store must undo the move on disk and leave no item behind.
  store.setWorkspaceWriteGuard(() => {
    throw new Error('refused')
  })
  await expect(bin.moveProjectToRecycleBin(id)).rejects.toThrow('refused')
  expect(existsSync(join(directory, 'Hero.png'))).toBe(true)
  expect(await bin.listRecycleBinItems()).toEqual([])
})

test('nodes wait for their project, and bring their connection back', async () => {
  const { store, host, bin, addProject } = await openTestBin()
  const { id, document, directory } = await addProject('Pilot', ['Hero', 'Villain'])
  // The nodes are moved while the document still connects them, which is what lets their items
  // remember the connection. The canvas is saved without them afterwards, as the interface does
  // after a deletion.
  const nodeItems = (await moveCanvasNodesToRecycleBin(host, id, document, ['Hero', 'Villain'])).map(({ manifest }) => manifest.id)
  store.canvas.saveCanvasDocument(id, { windows: [], connections: [] })
  // Another file now occupies the place that Hero's picture came from, so the restore can't count
  // on finding its old path free.
  writeFileSync(join(directory, 'Hero.png'), 'another')
  const project = await bin.moveProjectToRecycleBin(id)

  // A node has no canvas to return to while its project is in the bin. The project in turn can't
  // be removed for good while its nodes still lie there, as the next expectation shows.
  expect((await bin.restoreRecycleBinItems([nodeItems[0]!])).failures).toMatchObject([{ message: 'Restore project “Pilot” first.' }])
  expect((await bin.removeRecycleBinItems([project.id], true)).failures[0]?.message).toContain('deleted children first')
  // The project's id comes last on purpose. The restore has to bring it back before the nodes,
  // whatever the order of the ids.
  const { items } = await bin.restoreRecycleBinItems([...nodeItems, project.id])
  expect(new Set(items.map(({ restoredName }) => restoredName))).toEqual(new Set(['Hero', 'Pilot', 'Villain']))
  // Whichever node returns first finds the other end of the connection missing. That must not be
  // reported as skipped, since the second node completes it within the same call.
  expect(items.filter(({ skippedConnectionCount }) => skippedConnectionCount)).toEqual([])
  expect(store.canvas.getCanvasDocument(id)?.connections).toEqual(document.connections)
})

test('a clip comes back into a film that was deleted before it and restored without it', async () => {
  const { store, host, bin, addProject } = await openTestBin()
  const { id, document } = await addProject('Pilot', ['Clip'])
  const [item] = await moveCanvasNodesToRecycleBin(host, id, document, ['Clip'])
  // The film was saved without any connection and knows the clip merely as an absent piece whose
  // sourceWindowId is “Clip”. The connection expected below has to come from that entry, as
  // neither the canvas nor the clip's document holds one to the film.
  const film = { id: 'film', type: 'composition', data: { absentClips: [{ id: 'piece', sourceWindowId: 'Clip' }] } }
  store.canvas.saveCanvasDocument(id, { windows: [film], connections: [] })
  expect((await bin.restoreRecycleBinItems([item!.manifest.id])).failures).toEqual([])
  expect(store.canvas.getCanvasDocument(id)?.connections).toMatchObject([{ fromWindowId: 'Clip', toWindowId: 'film' }])
})

test('an undone deletion brings the files back, whatever else lies in the bin', async () => {
  const { host, bin, scope, addProject } = await openTestBin()
  const { id, document, directory } = await addProject('Pilot', ['Hero'])
  await moveCanvasNodesToRecycleBin(host, id, document, ['Hero'])
  mkdirSync(join(scope.rootPath, '.trash/nodes/damaged'))
  // A lone brace is no valid JSON, so reading this item fails. The undo has to pass over it and
  // still find Hero, and the list below has to leave it out instead of failing.
  writeFileSync(join(scope.rootPath, '.trash/nodes/damaged/item.json'), '{')
  await returnCanvasNodeFiles(host, id, ['Hero'])
  expect(existsSync(join(directory, 'Hero.png'))).toBe(true)
  expect(await bin.listRecycleBinItems()).toEqual([])
})

test('a node whose deletion is undone after the bin was emptied has its picture', async () => {
  const { store, host, bin, rootPath, addProject } = await openTestBin()
  const { id, document, blobHashes } = await addProject('Pilot', ['Hero'])
  const [item] = await moveCanvasNodesToRecycleBin(host, id, document, ['Hero'])
  store.canvas.saveCanvasDocument(id, { windows: [], connections: [] })
  expect((await bin.removeRecycleBinItems([item!.manifest.id], true)).failures).toEqual([])
  // At this moment no canvas shows the picture and its item has been removed for good, so the
  // collection meets a blob that seems unused. It has to spare it, because undo can still save the
  // earlier document, as the next line does.
  await collectWorkspaceCasGarbage(store, rootPath)
  store.canvas.saveCanvasDocument(id, document)
  expect(readFileSync(store.blobs.getAssetFile(blobHashes[0]!)!.filePath, 'utf8')).toBe('Hero')
})

test('after a restart, films are gone that were exported anew, unless a deleted node or project has them', async () => {
  const { store, host, rootPath, addProject } = await openTestBin()
  mkdirSync(workspaceMediaRoot(rootPath), { recursive: true })
  store.workspaces.setAssetStorageRoot(workspaceMediaRoot(rootPath))
  const film = (id: string, resultBlobHash?: string) => ({ id, type: 'composition', data: { resultBlobHash } })
  const [old, binned, ofDeletedProject, current] = await Promise.all(
    ['old', 'binned', 'deleted', 'current'].map((content) => generate(store, content, 'video')),
  )
  const { id, document } = await addProject('Pilot', [])
  const save = (...windows: object[]) => store.canvas.saveCanvasDocument(id, { ...document, windows })
  // Sets up one film for each case: “old” will be replaced in node a, “binned” is kept by a
  // deleted node, “deleted” by an archived project, and “current” takes the place of “old” in the
  // last save. Nodes b and c end without a result, so the live canvas no longer holds their films.
  save(film('a', old), film('b', binned), film('c', ofDeletedProject))
  await moveCanvasNodesToRecycleBin(host, id, { windows: [film('copy', binned)] }, ['copy'])
  const other = store.projects.createProject('Sequel')
  store.canvas.saveCanvasDocument(other.id, { windows: [film('c', ofDeletedProject)] })
  store.projects.archiveProjectForRecycleBin(other.id)
  save(film('a', current), film('b'), film('c'))

  // Films are released first, since the collection can delete only what nothing holds any more.
  // The answer tells for each film whether the store still has its file, in the order old, binned,
  // deleted, current.
  const collect = async () => {
    await releaseReplacedFilms(host)
    await collectWorkspaceCasGarbage(store, rootPath)
    return [old, binned, ofDeletedProject, current].map((blobHash) => store.blobs.getAssetFile(blobHash!) !== null)
  }
  // Undo may still bring it back.
  expect(await collect()).toEqual([true, true, true, true])
  // Read before the second collection, after which the store no longer knows the film and could
  // not tell its path.
  const path = store.blobs.getAssetFile(old!)!.filePath
  // performance.timeOrigin is the moment at which the process started. Put one second ahead of
  // now, it lies after everything the test has done, so the replaced film seems to date from an
  // earlier run, whose undo history is lost.
  const restarted = vi.spyOn(performance, 'timeOrigin', 'get').mockReturnValue(Date.now() + 1000)
  // Without this, later tests in the same process would go on with a start time in the future.
  onTestFinished(() => restarted.mockRestore())
  expect(await collect()).toEqual([false, true, true, true])
  expect(existsSync(path)).toBe(false)
})

test('removal saves a picture that live content shows, and removes nothing when its only copy is damaged', async () => {
  const { store, bin, addProject } = await openTestBin()
  const { id, document, blobHashes } = await addProject('Pilot', ['Hero'])
  // Sequel gets the same document, so a live canvas shows the picture whose file lies inside the
  // deleted project's folder.
  store.canvas.saveCanvasDocument(store.projects.createProject('Sequel').id, document)
  const item = await bin.moveProjectToRecycleBin(id)
  const onlyCopy = store.blobs.getAssetFile(blobHashes[0]!)!.filePath

  // The bytes no longer match the blob's hash, so no good copy can be saved for Sequel. The whole
  // call is rejected before anything is removed, and the item can be tried again once the file is
  // whole.
  writeFileSync(onlyCopy, 'damaged')
  await expect(bin.removeRecycleBinItems([item.id], true)).rejects.toThrow('nothing was deleted')
  writeFileSync(onlyCopy, 'Hero')
  // With false the item should go to the system's trash, which fails here. That is reported as a
  // failure of this one item, and the picture must still be there afterwards.
  expect((await bin.removeRecycleBinItems([item.id], false)).failures).toMatchObject([{ message: 'No trash on this drive.' }])
  expect(existsSync(onlyCopy)).toBe(true)
  expect((await bin.removeRecycleBinItems([item.id], true)).items).toHaveLength(1)
  // The item is gone, but its picture has moved to the workspace's media, where Sequel still finds
  // it.
  expect(store.blobs.getAssetFile(blobHashes[0]!)?.filePath).toContain(join('.tovan', 'media'))
})

test('a full scan finishes an item that a kill left half made, and takes in a folder that was dragged back', async () => {
  const { store, host, bin, scope, addProject } = await openTestBin()
  const { id, directory } = await addProject('Pilot', ['Hero'])
  const item = await bin.moveProjectToRecycleBin(id)
  const category = join(scope.rootPath, '.trash/projects')
  // Gives the finished item the temporary name it would still have if the program had been killed
  // before the last rename. The scan has to recognize it and give it back its place in the list.
  renameSync(join(category, item.id), join(category, `.tovan-tmp-${item.id}`))
  await reconcileExternalTrashMoves(host)
  expect(await bin.listRecycleBinItems()).toHaveLength(1)

  // Moves just the project's folder out of the item, as a user would in the file manager, and
  // leaves the rest of the item behind. The scan has to revive the project in the store and clear
  // away that remainder, so that the category is empty.
  renameSync(join(category, item.id, 'Pilot.project'), directory)
  await reconcileExternalTrashMoves(host)
  expect(store.projects.listProjects()).toMatchObject([{ id }])
  expect(readdirSync(category)).toEqual([])
})

test('a character without an image leaves nothing in the world folder, and its deletion is undone once', async () => {
  const { store, bin, scope } = await openTestBin()
  const { id: worldId, workspaceId } = store.worlds.createWorld({ name: 'Coast' })
  const { id: entityId } = store.worlds.createCharacter(worldId, { name: 'Dr. Lin: young' })
  const directory = join(scope.rootPath, 'Coast.world')
  mkdirSync(directory)
  // The manifest ties the folder to the world by its id. It lists no assets, as the character has
  // no image.
  await atomicWriteJson(join(directory, '.tovan-world.json'), {
    format: 'tovan-world-directory',
    version: 1,
    worldId,
    workspaceId,
    name: 'Coast',
  })

  const { undoToken } = await bin.deleteWorldAssets({ worldId, assets: [{ kind: 'character', entityId }] })
  expect(await bin.listRecycleBinItems()).toMatchObject([{ kind: 'asset', parentName: 'Coast' }])
  // The world is renamed while the item is in the bin. The item has to show the name of the living
  // world and not the one it had at the deletion.
  store.worlds.updateWorld(worldId, { name: 'The coast' })
  expect(await bin.listRecycleBinItems()).toMatchObject([{ kind: 'asset', parentName: 'The coast' }])
  expect((await bin.undoWorldAssetDeletion(undoToken)).characters).toMatchObject([{ name: 'Dr. Lin: young' }])
  // Neither the deletion nor the undo may leave a file for a character that never had one.
  expect(readdirSync(directory)).toEqual(['.tovan-world.json'])
  // The first undo succeeded and used up its token.
  await expect(bin.undoWorldAssetDeletion(undoToken)).rejects.toThrow('can no longer be undone')
})

test('a node that comes back beside another of its title has a number, and its file follows', async () => {
  const { store, service, save, nodes, path } = await openTestFolder()
  const [own, other] = [await generate(store, 'own'), await generate(store, 'other')]
  // The first Hero is saved, then deleted by saving an empty canvas, and the second takes over
  // both the title and the file name “Hero.png”.
  await save(imageNode('own', own, 'Hero'))
  await save()
  await save(imageNode('other', other, 'Hero'))
  const { recycleBin: bin } = service
  const [item] = await bin.listRecycleBinItems()
  expect(await bin.restoreRecycleBinItems([item!.id])).toMatchObject({ items: [{ restoredName: 'Hero 2' }], failures: [] })
  // The file gets its name when the folder is next written, so the names on disk are read after
  // this.
  await service.flushPendingChanges()
  expect(nodes().map(({ title }) => title)).toEqual(['Hero', 'Hero 2'])
  expect(listVisible(path())).toEqual(['Hero 2.png', 'Hero.png'])
})

test('what comes back beside others of its name has a number, and keeps that when its folder is read', async () => {
  const { store, service, root, projectId } = await openTestFolder()
  const { worlds, projects } = store
  const createAnn = (worldId: string) => {
    const { id } = worlds.createCharacter(worldId, { name: 'Ann' })
    worlds.attachCharacterAsset(id, { role: 'character_sheet', blobHash: addTestBlob(store, id), mimeType: 'image/png' })
    return id
  }
  const { id: worldId } = worlds.createWorld({ name: 'Harbour' })
  const entityId = createAnn(worldId)
  // Has the first Ann written to the folder before she is deleted. The second gets the same
  // treatment below, so the returning one finds her name taken on disk as well as in the store.
  await service.flushPendingChanges()
  const { recycleBin: bin } = service
  await bin.deleteWorldAssets({ worldId, assets: [{ kind: 'character', entityId }] })
  createAnn(worldId)
  await service.flushPendingChanges()
  // Lists the bin anew at each call, so the later one covers the project and the world that were
  // deleted in between.
  const restoreAll = async () => bin.restoreRecycleBinItems((await bin.listRecycleBinItems()).map(({ id }) => id))
  expect(await restoreAll()).toMatchObject({ items: [{ restoredName: 'Ann-1' }], failures: [] })
  await service.flushPendingChanges()
  await bin.moveProjectToRecycleBin(projectId)
  await bin.moveWorldToRecycleBin(worldId)
  // The newcomers take the names while their former owners lie in the bin, so both owners have to
  // come back with a number.
  projects.createProject('Pilot')
  worlds.createWorld({ name: 'Harbour' })
  await service.flushPendingChanges()
  expect((await restoreAll()).failures).toEqual([])
  // Another round of writing and reading. If the number were missing from the folder or its
  // manifest, the old name could return here.
  await service.flushPendingChanges()
  expect([store.requireProject(projectId), worlds.getWorld(worldId)!.world].map(({ name }) => name)).toEqual(['Pilot-1', 'Harbour-1'])
  // Sorted, because the order of the characters doesn't matter. Ann-1 got her number before the
  // world was deleted, and must come out of the bin with it, without a second one.
  expect(
    worlds
      .getWorld(worldId)
      ?.characters.map(({ name }) => name)
      .sort(),
  ).toEqual(['Ann', 'Ann-1'])
  expect(readdirSync(join(root, 'local')).filter((name) => name.includes('-1'))).toEqual(['Harbour-1.world', 'Pilot-1.project'])
})

test('the image of a dismissed draft goes to the bin, and comes back with the draft', async () => {
  const { store, bin, scope } = await openTestBin()
  const { id: worldId, workspaceId } = store.worlds.createWorld({ name: 'Coast' })
  const blobHash = addTestBlob(store, 'sketch')
  const draft = store.drafts.createDraftAsset({ worldId, blobHash, targetKind: 'unclassified', label: 'Pier: night' })
  const directory = join(scope.rootPath, 'Coast.world')
  mkdirSync(directory)
  writeFileSync(join(directory, 'Pier- night.png'), 'sketch')
  // The file name has a dash where the label has a colon, so the two can't be matched by name. The
  // entityId is what links the file to the draft, and the size is that of the six letters in
  // “sketch”.
  const assets = [{ relativePath: 'Pier- night.png', entityId: draft.id, kind: 'draft', blobHash, sizeBytes: 6, modifiedAtMs: 0 }]
  await atomicWriteJson(join(directory, '.tovan-world.json'), {
    format: 'tovan-world-directory',
    version: 1,
    worldId,
    workspaceId,
    name: 'Coast',
    assets,
  })

  await bin.updateDraftAsset(draft.id, { status: 'dismissed' })
  expect(readdirSync(directory)).toEqual(['.tovan-world.json'])
  expect(await bin.listRecycleBinItems()).toMatchObject([{ previewBlobHash: blobHash }])
  // Setting the status back is enough to fetch the image from the bin. The label still has its
  // colon, so it was not taken from the file name.
  expect(await bin.updateDraftAsset(draft.id, { status: 'draft' })).toMatchObject({ status: 'draft', label: 'Pier: night' })
  // The manifest has to list the file again, or its tie to the draft would be lost.
  expect((await readWorldManifest(directory))?.assets).toMatchObject([{ relativePath: 'Pier- night.png' }])
  expect(await bin.listRecycleBinItems()).toEqual([])
})

test.each([
  ['project', 'world'],
  ['world', 'project'],
] as const)('a %s and its %s come back connected, whichever was deleted and is restored first', async (...deleted) => {
  const { store, service, projectId } = await openTestFolder()
  const worldId = store.worlds.createWorld({ name: 'Harbour' }).id
  // With the two rows above, this covers all four orders of deleting and restoring. The second
  // round starts from what the first has restored, and sets the link anew.
  for (const isReversed of [false, true]) {
    store.projects.setProjectActiveWorldId(projectId, worldId)
    await service.flushPendingChanges()
    const ids: string[] = []
    for (const kind of deleted) {
      const { recycleBin: bin } = service
      const item = await (kind === 'world' ? bin.moveWorldToRecycleBin(worldId) : bin.moveProjectToRecycleBin(projectId))
      ids.push(item.id)
    }
    // Each item is restored by a call of its own. Whichever comes first returns while its partner
    // is still in the bin, so the link can't be made until the second call. toReversed copies the
    // list and leaves ids as it was.
    for (const id of isReversed ? ids.toReversed() : ids)
      expect((await service.recycleBin.restoreRecycleBinItems([id])).failures).toEqual([])
    expect(store.requireProject(projectId).activeWorldId).toBe(worldId)
  }
})

test('a World that an agent has archived comes back to its projects', async () => {
  const { store, service, projectId } = await openTestFolder()
  const { id: worldId } = store.worlds.createWorld({ name: 'Harbour' })
  store.projects.setProjectActiveWorldId(projectId, worldId)
  await service.flushPendingChanges()
  // The World is archived directly in the store, without moveWorldToRecycleBin. The restored link
  // therefore can't rest on anything that this method alone would have recorded.
  store.worldArchive.archiveWorld(worldId)
  await service.flushPendingChanges()
  const items = await service.recycleBin.listRecycleBinItems()
  await service.recycleBin.restoreRecycleBinItems(items.map(({ id }) => id))
  expect(store.requireProject(projectId).activeWorldId).toBe(worldId)
})
