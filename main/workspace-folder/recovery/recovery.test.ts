/*
 * Exercises conflict resolution, silent repair, isolation, media migration and garbage collection
 * against a test store and real folders. `openFolder` supplies a host whose scan is replaced by a
 * callback, so that a test can make a resolution fail at that point. Most tests build projects or
 * media, remove them from the store or the disk, run one operation and compare what both sides
 * hold afterwards.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import { copyFolder } from '../../../scripts/copy-folder.mjs'
import { addTestBlob, openTestStore } from '../../store/test-store'
import { readWorkspaceMarker, type WorkspaceSnapshot } from '../formats'
import { openTestBin } from '../recycle-bin/test-bin'
import { isolateLocalScope, runSilentUpgradeRepair } from '../repair'
import {
  collectWorkspaceCasGarbage,
  migrateLegacyMediaToWorkspace,
  readWorkspaceMigrationReceipt,
  type RecoveryHost,
  resolveConflict,
} from '.'
import { backUpFilesystemVersion } from './filesystem-version'
import { backUpRecoveryRecord } from './recovery-backup'

/**
 * `scan` runs where the host would scan the folder. A callback that throws makes the resolution
 * fail after its earlier steps are done.
 */
async function openFolder(store = openTestStore(), scan = () => {}) {
  const folder = await openTestBin(store)
  const { rootPath } = folder
  // Has no entries, so nothing in the folder is known from before the conflict.
  const baseline: WorkspaceSnapshot = { version: 1, rootPath, workspaceId: 'folder', capturedAt: '', entries: [] }
  const state = { rootPath, workspaceId: 'folder', status: 'conflict', conflict: {} } as LocalWorkspaceState
  const host: RecoveryHost = {
    store,
    // A copy, so that a state the caller holds doesn't change with a later `updateState`.
    getState: () => ({ ...state }),
    updateState: (patch) => void Object.assign(state, patch),
    assertMountedRoot: async () => {},
    scanAfresh: async () => {
      // Runs before the status is set, so a failing scan never reports the folder as ready.
      scan()
      state.status = 'ready'
    },
    reopenConflict: () => {},
  }
  const repair = () => runSilentUpgradeRepair({ ...host, isStopping: () => false, markDirty: () => {} }, rootPath)
  return { ...folder, host, baseline, state, repair }
}

test('what the winning folder lacks can be restored from the recycle bin', async () => {
  const { store, host, baseline, bin, addProject } = await openFolder()
  await addProject('Kept', ['Hero'])
  const lost = await addProject('Lost', [])
  // The project stays in the store while the folder no longer has it, which is what the resolution
  // has to settle in the folder's favour.
  rmSync(lost.directory, { recursive: true })
  await resolveConflict(host, baseline, 'use_filesystem')
  expect(store.projects.listProjects()).toMatchObject([{ name: 'Kept' }])
  const [item] = await bin.listRecycleBinItems()
  expect((await bin.restoreRecycleBinItems([item!.id])).items).toMatchObject([{ restoredName: 'Lost' }])
})

test('a canvas whose file is damaged in the winning folder stays beside it', async () => {
  const { store, host, baseline, addProject } = await openFolder()
  const { id, directory, document } = await addProject('Pilot', ['Hero'])
  // A lone brace is no valid JSON, so the canvas can't be read from the winning folder.
  writeFileSync(join(directory, 'canvas.json'), '{')
  await resolveConflict(host, baseline, 'use_filesystem')
  // The store shows an empty canvas, while its former content is expected in the file beside the
  // damaged one.
  expect(store.canvas.getCanvasDocument(id)).toMatchObject({ windows: [] })
  expect(JSON.parse(readFileSync(join(directory, 'canvas (studio version).json'), 'utf8'))).toMatchObject(document)
})

test('a failed resolution puts the folders and the store back', async () => {
  const store = openTestStore()
  const { host, baseline, state, addProject } = await openFolder(store, () => {
    // Succeeds only if the resolution has moved the directory away by now; otherwise `mkdirSync`
    // would throw an error of its own and the expected message would not appear. It also leaves
    // something in the way of the rollback. `directory` and `id` are assigned further down, before
    // the scan is first run.
    mkdirSync(directory)
    // A change in the store that the rollback has to undo as well.
    store.projects.renameProject(id, 'Changed')
    throw new Error('The disk is full.')
  })
  const { id, directory, blobHashes } = await addProject('Pilot', ['Hero'])
  await expect(resolveConflict(host, baseline, 'restore_client')).rejects.toThrow('The disk is full.')
  expect(state.status).toBe('conflict')
  expect(store.projects.listProjects()).toMatchObject([{ name: 'Pilot' }])
  // The picture must again be registered at its first place, not in a recovery folder.
  expect(store.blobs.getAssetFile(blobHashes[0]!)?.filePath).toBe(join(directory, 'Hero.png'))
})

test('the repair restores, once, what only a backup holds, and nothing that the folder has', async () => {
  const { store, rootPath, addProject, repair } = await openFolder()
  const lost = await addProject('Lost', ['Hero'], { status: 'queued' })
  const worldId = store.worlds.createWorld({ name: 'Coast' }).id
  store.projects.setProjectActiveWorldId(lost.id, worldId)
  // Only Lost exists when this version is taken. Kept is added afterwards, so its directory is
  // still in the folder at the repair, which must therefore not restore it.
  await backUpFilesystemVersion(store, rootPath, '')
  const kept = await addProject('Kept', [])
  await backUpRecoveryRecord(store, rootPath, 'restore_client')
  // Gone from the store, though the record written just before still holds both projects and the
  // world.
  for (const { id } of [lost, kept]) store.projects.deleteProject(id)
  store.worldArchive.archiveWorld(worldId)

  // The returned step is held back and run only after a second repair, further down.
  const finish = await repair()
  const [project, ...others] = store.projects.listProjects()
  expect(others).toEqual([])
  // The archived world is not revived under its old id; the project points to a new one made by
  // the repair.
  expect(project).toMatchObject({ name: 'Lost', activeWorldId: expect.stringMatching(/^world_repair_[0-9a-f]{32}$/) })
  // The window was added with the status "queued" and must come back as "complete".
  expect(store.canvas.getCanvasDocument(project!.id)).toMatchObject({ windows: [{ data: { status: 'complete' } }] })
  expect(store.blobs.getAssetFile(lost.blobHashes[0]!)?.filePath).toContain(join('.tovan', 'media'))

  store.projects.deleteProject(project!.id)
  // Without these references the collector may delete the media, which the next repair must then
  // cope with.
  store.db.exec('DELETE FROM blob_workspace_refs')
  await collectWorkspaceCasGarbage(store, rootPath)
  // With both recovery places removed, no backup is left to restore from. The deleted project must
  // not reappear, and once the first run is finished, a further repair has nothing to do.
  rmSync(store.workspaces.getWorkspaceRecoveryDirectory(), { recursive: true })
  rmSync(join(rootPath, '.tovan/recovery'), { recursive: true })
  await repair()
  await finish?.()
  expect(await repair()).toBeUndefined()
  expect(store.projects.listProjects()).toEqual([])
})

test('an isolated folder gets projects of its own that still show their pictures', async () => {
  const { store, rootPath, scope, addProject } = await openFolder()
  const { id, blobHashes } = await addProject('Pilot', ['Hero'])
  store.repositories.workspaces.ensureLocal('workspace_local_copy')
  store.activateLocalWorkspace('workspace_local_copy')
  await isolateLocalScope(store, rootPath, scope.workspace.id, 'workspace_local_copy')
  // The copy must not carry the old project id, not even as a part of its own.
  expect(store.projects.listProjects()).toMatchObject([{ name: 'Pilot', id: expect.not.stringContaining(id) }])
  expect(store.blobs.getAssetFile(blobHashes[0]!)).not.toBeNull()
})

test('a production is copied and restored without the world that lies in the recycle bin', async () => {
  const { store, rootPath, scope, bin, addProject, repair } = await openFolder()
  const { id: projectId, directory } = await addProject('Pilot', [])
  const { id: worldId, workspaceId } = store.worlds.createWorld({ name: 'Coast' })
  const { id: sceneId } = store.worlds.createScene(worldId, { name: 'Quay' })
  // The world was created in the store, so its directory and manifest are written by hand before
  // it is moved to the bin.
  const manifest = { format: 'tovan-world-directory', version: 1, worldId, workspaceId, name: 'Coast', assets: [] }
  mkdirSync(join(scope.rootPath, 'Coast.world'))
  writeFileSync(join(scope.rootPath, 'Coast.world/.tovan-world.json'), JSON.stringify(manifest))
  const show = store.production.createShow({ projectId, worldId, title: 'Tides' })
  const episode = store.production.upsertEpisode({ projectId, showId: show.id, title: 'One' })
  store.production.createShot(episode.id, { index: 0, prompt: 'Rain', sceneId })
  // Taken while the world is still live, so the record holds a world that later lies in the
  // recycle bin.
  await backUpRecoveryRecord(store, rootPath, 'restore_client')
  await bin.moveWorldToRecycleBin(worldId)
  // Reads the first project of whichever workspace is active, so the same helper serves both the
  // copy and the restored original.
  const listShots = () => {
    const [project] = store.projects.listProjects()
    const [found] = store.production.listEpisodes({ projectId: project!.id })
    return store.production.getEpisode(found!.id)?.shots
  }

  store.repositories.workspaces.ensureLocal('workspace_local_copy')
  store.activateLocalWorkspace('workspace_local_copy')
  const copy = `${rootPath}-copy`
  onTestFinished(() => rmSync(copy, { recursive: true }))
  copyFolder(rootPath, copy)
  // Works on the copied folder; the original is needed untouched for the second half.
  await isolateLocalScope(store, copy, scope.workspace.id, 'workspace_local_copy')
  // The shot survives, but its scene belonged to the world in the bin, so the link is expected to
  // be null.
  expect(listShots()).toMatchObject([{ prompt: 'Rain', sceneId: null }])

  store.activateLocalWorkspace(scope.workspace.id)
  // Removed from both store and disk, so that only the backup still has the production.
  store.projects.deleteProject(projectId)
  rmSync(directory, { recursive: true })
  await repair()
  expect(listShots()).toMatchObject([{ prompt: 'Rain', sceneId: null }])
})

test('a repair that an isolation interrupts goes on under the new ids, without what was deleted meanwhile', async () => {
  const { store, rootPath, scope, state, addProject, repair } = await openFolder()
  const projects = [await addProject('Lost', ['Hero']), await addProject('Unwanted', [])]
  await backUpRecoveryRecord(store, rootPath, 'restore_client')
  for (const { id, directory } of projects) {
    store.projects.deleteProject(id)
    rmSync(directory, { recursive: true })
  }
  // The step that it returns is not called, which leaves this repair unfinished.
  await repair()
  // Deleted after it was restored, so the continued repair must not bring it back.
  store.projects.deleteProject(store.projects.listProjects().find(({ name }) => name === 'Unwanted')!.id)

  store.repositories.workspaces.ensureLocal('workspace_local_copy')
  store.activateLocalWorkspace('workspace_local_copy')
  await isolateLocalScope(store, rootPath, scope.workspace.id, 'workspace_local_copy')
  // The isolation gave the folder another identity, and the host's state has to follow the marker
  // before the repair goes on.
  state.workspaceId = (await readWorkspaceMarker(rootPath))!.workspaceId
  await (await repair())?.()
  const [project, ...others] = store.projects.listProjects()
  expect(others).toEqual([])
  expect(project).toMatchObject({ name: 'Lost', workspaceId: 'workspace_local_copy' })
  expect(store.canvas.getCanvasDocument(project!.id)).toMatchObject({ windows: [{ title: 'Hero' }] })
  // Once the finishing step has run, nothing is left to repair.
  expect(await repair()).toBeUndefined()
})

test('a draft that a later picture of its node has replaced is not restored', async () => {
  const { store, rootPath, repair } = await openFolder()
  const { id: worldId } = store.worlds.createWorld({ name: 'Coast' })
  // The label is also the content of the blob, so the two drafts differ in their picture but share
  // one source node.
  const addDraft = (label: string) =>
    store.drafts.createDraftAsset({ worldId, blobHash: addTestBlob(store, label), targetKind: 'scene_ref', label, sourceNodeId: 'node' })
  addDraft('Pier')
  // This record holds the first draft only, which the second then replaces.
  await backUpRecoveryRecord(store, rootPath, 'restore_client')
  addDraft('Pier at night')
  await repair()
  expect(store.drafts.listDraftAssets({ worldId })).toMatchObject([{ label: 'Pier at night' }])
})

test('older media are copied into the folder, and a damaged one withholds the receipt', async () => {
  const { store, rootPath } = await openFolder()
  const [sound, damaged] = ['sound', 'damaged'].map((content) => store.blobs.getAssetFile(addTestBlob(store, content))!)
  const readReceipt = (owner: string) => readWorkspaceMigrationReceipt(rootPath, store.legacyAssetRoot, owner)
  // The file no longer matches the hash under which it is registered.
  writeFileSync(damaged!.filePath, 'other')
  await expect(migrateLegacyMediaToWorkspace(store, rootPath)).rejects.toThrow('hash_mismatch=1')
  // One damaged file makes the migration fail as a whole, yet the sound one has already been
  // copied, and its original is still in place.
  expect(store.blobs.getAssetFile(sound!.blobHash)?.filePath).toContain(rootPath)
  expect(existsSync(sound!.filePath)).toBe(true)
  expect(await readReceipt('anonymous')).toBeNull()

  // Writes the first content back, so the hash matches again and a second run can complete.
  writeFileSync(damaged!.filePath, 'damaged')
  await migrateLegacyMediaToWorkspace(store, rootPath)
  expect(await readReceipt('anonymous')).not.toBeNull()
  // A receipt holds for one owner only.
  expect(await readReceipt('somebody')).toBeNull()
})

test('a failed resolution leaves no deletion queued for the cloud', async () => {
  // Opened with a user id, as this test is about the operations queued for the cloud.
  const store = openTestStore({ userId: 'user' })
  const { host, baseline, bin, scope, addProject } = await openFolder(store, () => {
    throw new Error('The disk is full.')
  })
  // With its directory gone, the project would be removed in favour of the folder if the
  // resolution succeeded.
  rmSync((await addProject('Lost', [])).directory, { recursive: true })
  const listQueued = () => store.repositories.syncOperations.listPending(scope.workspace.id)
  const queued = listQueued()
  // Guards the comparison below, which would prove little if the queue had been empty from the
  // start.
  expect(queued).not.toEqual([])
  await expect(resolveConflict(host, baseline, 'use_filesystem')).rejects.toThrow('The disk is full.')
  expect(store.projects.listProjects()).toMatchObject([{ name: 'Lost' }])
  expect(listQueued()).toEqual(queued)
  // The recycle bin must not keep an item for a project that is back in the store.
  expect(await bin.listRecycleBinItems()).toEqual([])
})

test('pruning an old backup keeps the picture that only it held', async () => {
  const { store, host, baseline, state, addProject } = await openFolder()
  const { directory, blobHashes } = await addProject('Pilot', ['Hero'])
  // Three completed backups of a kind are kept, so the fourth round is the first that prunes one.
  for (let round = 0; round < 4; round++) {
    // The preceding round left the state ready, so the conflict has to be set up again.
    Object.assign(state, { status: 'conflict', conflict: {} })
    await resolveConflict(host, baseline, 'use_filesystem')
    // Removed after each round, so backups from the second round on find no picture in the
    // project's directory. `force` lets the later rounds pass when the file is already gone.
    rmSync(join(directory, 'Hero.png'), { force: true })
  }
  // Before deleting the oldest backup, the pruning must have copied the picture into the
  // workspace's media store.
  expect(store.blobs.getAssetFile(blobHashes[0]!)?.filePath).toContain(join('.tovan', 'media'))
})

test('only media that nothing refers to are collected', async () => {
  const { store, rootPath } = await openFolder()
  await migrateLegacyMediaToWorkspace(store, rootPath)
  // Added after the migration, since the collector spares any blob with a copy outside the
  // workspace's media store.
  const [kept, unwanted] = ['kept', 'unwanted'].map((content) => store.blobs.getAssetFile(addTestBlob(store, content))!)
  // Takes away the references of one blob only; the other shows that a referenced one is spared.
  store.db.prepare('DELETE FROM blob_workspace_refs WHERE blob_hash = ?').run(unwanted!.blobHash)
  await collectWorkspaceCasGarbage(store, rootPath)
  expect([kept, unwanted].map((file) => existsSync(file!.filePath))).toEqual([true, false])
})

test('of the worlds that a repair made, only the untouched are archived', async () => {
  const store = openTestStore({ userId: 'user' })
  const { rootPath, repair } = await openFolder(store)
  const worlds = ['Empty', 'Peopled'].map((name) => store.worlds.createWorld({ name }))
  // The character is what sets the second world apart from the untouched one.
  store.worlds.createCharacter(worlds[1]!.id, { name: 'Lin' })
  await backUpRecoveryRecord(store, rootPath, 'restore_client')
  for (const { id } of worlds) store.worldArchive.archiveWorld(id)
  await (await repair())?.()
  // While their changes still wait to be synced, even the empty world must stay.
  expect(store.silentRepair.archiveProvablyEmptyRepairWorlds()).toEqual([])

  // Marks everything as synced, after which the empty world is archived and the one with a
  // character remains.
  store.db.exec(`UPDATE sync_operations SET status = 'synced'; UPDATE workspace_entity_sync_state SET dirty = 0`)
  store.silentRepair.archiveProvablyEmptyRepairWorlds()
  expect(store.worlds.listWorlds()).toMatchObject([{ name: 'Peopled' }])
})
