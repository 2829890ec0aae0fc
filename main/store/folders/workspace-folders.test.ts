/*
 * Checks how the store remembers workspace folders: the path of each account, the local shared
 * workspace bound to each folder, snapshots, account directory names and the database copy. The
 * tests work on real directories below the store's user data folder, because folders are compared
 * by the places that their paths resolve to. Switching the access context plays several accounts
 * on one machine. Paths are stored by account and scope bindings for the whole machine, so what
 * one account mounts shapes what the next one sees.
 */
import { existsSync, mkdirSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import { LocalStore } from '../local-store'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'
import { silentWorkspaceRepairSettingKey } from './workspace-relocation'

const SHARED = 'workspace_local_shared'

function makeFolder(store: LocalStore, name: string): string {
  const path = join(store.userDataFolder, name)
  mkdirSync(path)
  return path
}

/** As the folder service mounts a chosen folder. */
function mount(store: LocalStore, folderPath: string, requestedScope = SHARED): string {
  // Binding comes before the path is stored: with no scope registered, a stored signed-out path
  // counts as the shared workspace's folder, and the requested scope would be ignored.
  const scope = store.workspaces.bindLocalWorkspaceScope(folderPath, requestedScope)
  store.workspaces.setLocalWorkspaceFolderPath(folderPath)
  return scope
}

test('independent folders of one machine keep their shared content apart', () => {
  const store = openTestStore({ userId: 'mei' })
  const [first, second] = [makeFolder(store, 'first'), makeFolder(store, 'second')]
  expect(mount(store, first)).toBe(SHARED)
  const inFirst = store.projects.createProject('Dawn', SHARED)

  store.setAccessContext('lan')
  // The only folder of the machine serves every account until the account chooses its own.
  expect(store.workspaces.getLocalWorkspaceFolderPath()).toBe(first)
  expect(store.projects.listProjects()).toEqual([inFirst])
  // The shared id already belongs to the first folder and nothing is transferred, so the second
  // folder gets a new random id.
  const scope = mount(store, second)
  expect(scope).toMatch(/^workspace_local_[0-9a-f-]{36}$/)
  expect(store.projects.listProjects()).toEqual([])
  const inSecond = store.projects.createProject('Dawn', scope)

  store.setAccessContext('mei')
  expect(store.projects.listProjects()).toEqual([inFirst])
  store.setAccessContext('lan')
  expect(store.projects.listProjects()).toEqual([inSecond])
  // Two folders to choose from, and none of them is the signed-out user's.
  store.setAccessContext(null)
  // The stored paths are different directories, so no sole folder can be inherited. As scopes are
  // registered, there is no active one to fall back on either.
  expect(store.folderBindings.getSoleFolderPath()).toBeNull()
  expect(store.listWorkspaces()).toEqual([])
  expect(() => store.projects.createProject('Nowhere')).toThrow(`Workspace ${SHARED} is not accessible.`)
})

test('a signed-out user creates in the shared workspace of the chosen folder, also after a restart', () => {
  const store = openTestStore()
  mount(store, makeFolder(store, 'first'))
  const scope = mount(store, makeFolder(store, 'second'))
  const project = store.projects.createProject('Dawn')
  expect(project.workspaceId).toBe(scope)
  store.close()
  // The scope must come from the stored settings here, since nothing in memory survives the close.
  const reopened = new LocalStore(store)
  try {
    expect(reopened.projects.listProjects()).toEqual([project])
  } finally {
    reopened.close()
  }
})

test('knows a folder again through a link, and takes a scope from another folder only on transfer', () => {
  const store = openTestStore({ userId: 'mei' })
  const folder = makeFolder(store, 'folder')
  const link = join(store.userDataFolder, 'link')
  // On Windows a junction needs no special privilege, unlike a symbolic link to a directory; other
  // systems ignore the type.
  symlinkSync(folder, link, 'junction')
  mount(store, folder)
  store.setAccessContext('lan')
  store.workspaces.setLocalWorkspaceFolderPath(link)
  // Both accounts' paths resolve to one directory, so it still counts as the sole folder, in the
  // spelling that is listed first.
  expect(store.folderBindings.getSoleFolderPath()).toBe(link)
  expect(store.workspaces.getRegisteredLocalWorkspaceScope(link)).toBe(SHARED)
  // A folder that is already bound keeps its scope, whatever id is requested.
  expect(store.workspaces.bindLocalWorkspaceScope(link, 'workspace_local_other')).toBe(SHARED)

  const other = makeFolder(store, 'other')
  expect(store.workspaces.bindLocalWorkspaceScope(other, SHARED, true)).toBe(SHARED)
  // Roots are kept by scope id, so the transfer overwrote this folder's entry and left it without
  // a scope.
  expect(store.workspaces.getRegisteredLocalWorkspaceScope(folder)).toBeNull()
})

test('keeps an inherited folder for the account once it could be used', () => {
  const store = openTestStore({ userId: 'mei' })
  const folder = makeFolder(store, 'folder')
  mount(store, folder)
  store.setAccessContext('lan')
  const changes = recordChanges(store)
  // This path doesn't exist, so the parents are resolved instead: they are equal, but the names
  // "folder" and "another" differ, and nothing is claimed.
  store.workspaces.claimInheritedLocalWorkspaceFolderPath(join(store.userDataFolder, 'another'))
  expect(changes).toEqual([])
  store.workspaces.claimInheritedLocalWorkspaceFolderPath(folder)
  // By now the account has its own path, so the repeated claim returns before it emits a second
  // change.
  store.workspaces.claimInheritedLocalWorkspaceFolderPath(folder)
  expect(changes).toEqual([{ scope: 'settings' }])
})

test('moving the folder moves all that is bound to it, and nothing else', () => {
  const store = openTestStore({ userId: 'mei' })
  const [source, other] = [makeFolder(store, 'source'), makeFolder(store, 'other')]
  const target = join(store.userDataFolder, 'target')
  mount(store, source)
  store.workspaces.setAssetStorageRoot(join(source, 'media'))
  addTestBlob(store, 'inside')
  // The name begins with the same text as the source, so a plain prefix comparison would wrongly
  // move it too.
  store.workspaces.setAssetStorageRoot(join(store.userDataFolder, 'source-of-another-name'))
  addTestBlob(store, 'outside')
  const context = { ownerId: 'lan', rootPath: source, localWorkspaceId: SHARED }
  store.repositories.settings.setJson(silentWorkspaceRepairSettingKey('receipt', context), { completed: true })
  const revision = store.workspaces.setLocalWorkspaceFolderSnapshot({ rootPath: source, entries: [1] })
  store.workspaces.updateLocalWorkspaceFolderSnapshot(revision, { capturedAt: 'later', replacedPaths: [], entries: [{}] })
  // This snapshot names the other folder although the account itself uses the source: snapshots
  // are rewritten by their own root, not by their account's path.
  store.workspaces.setLocalWorkspaceFolderSnapshotForUser('lan', { rootPath: other, entries: [2] })
  store.setAccessContext('lan')
  store.workspaces.setLocalWorkspaceFolderPath(source)
  store.setAccessContext('kai')
  store.workspaces.setLocalWorkspaceFolderPath(other)
  store.setAccessContext('mei')

  // The source is already gone from the disk when the bindings are moved.
  renameSync(source, target)
  store.workspaces.commitWorkspaceRelocation(source, target)
  const folderOf = (userId: string) => store.folderBindings.getFolderPath(userId)
  expect([folderOf('mei'), folderOf('lan'), folderOf('kai')]).toEqual([target, target, other])
  expect(store.getActiveLocalWorkspaceId()).toBe(SHARED)
  // The update replaced no paths, so its entry follows the stored one: [1] and [{}] become [1,
  // {}], with the update's capture time.
  expect(store.workspaces.getLocalWorkspaceFolderSnapshot()).toEqual({ rootPath: target, capturedAt: 'later', entries: [1, {}] })
  expect(store.workspaces.getLocalWorkspaceFolderSnapshotForUser('lan')).toEqual({ rootPath: other, entries: [2] })
  expect(store.workspaces.getSilentWorkspaceRepairReceipt('receipt', { ...context, rootPath: target })).toEqual({ completed: true })
  const files = store.db.prepare('SELECT file_path FROM asset_files ORDER BY rowid').pluck().all() as string[]
  // Each pair tells whether the path lies in the moved media folder and whether the file exists
  // there; the outside file must keep its working path.
  expect(files.map((path) => [path.startsWith(join(target, 'media')), existsSync(path)])).toEqual([
    [true, true],
    [false, true],
  ])
})

/**
 * Names are trimmed and lowercased first. Reserved ones get an "@"; "me" is below the minimum of
 * three characters, and "../escape" doesn't begin with a letter or digit.
 */
const userNames = [
  { userName: '  Mei_Lan ', directory: 'mei_lan' },
  { userName: 'local', directory: '@local' },
  { userName: 'CON', directory: '@con' },
  { userName: 'me', directory: null },
  { userName: '../escape', directory: null },
]
test.each(userNames)('an account called "$userName" gets the directory $directory', ({ userName, directory }) => {
  const store = openTestStore()
  const name = () => store.workspaces.setLocalWorkspaceAccountDirectoryName('mei', userName)
  if (directory === null) expect(name).toThrow('The account username cannot be used as a Workspace directory name.')
  else name()
  expect(store.workspaces.getLocalWorkspaceAccountDirectoryName('mei')).toBe(directory)
})

test('a directory that has its name keeps it, and no other account gets the same', () => {
  const { workspaces } = openTestStore()
  workspaces.setLocalWorkspaceAccountDirectoryName('mei', 'first')
  workspaces.setLocalWorkspaceAccountDirectoryName('mei', 'second')
  // Lowercased, this equals the name already taken, so it is dropped without an error and the
  // account stays without a directory name.
  workspaces.setLocalWorkspaceAccountDirectoryName('jun', 'First')
  expect(['mei', 'jun'].map((userId) => workspaces.getLocalWorkspaceAccountDirectoryName(userId))).toEqual(['first', null])
})

test('copies the database while the program goes on writing', async () => {
  const store = openTestStore()
  store.projects.createProject('Dawn')
  const path = join(store.userDataFolder, 'copy.sqlite3')
  // Not awaited yet, so that the next project is written while the copy is under way.
  const copying = store.workspaces.backupWorkspaceDatabase(path)
  store.projects.createProject('Dusk')
  await copying
  const copy = new Database(path, { readonly: true })
  expect(copy.pragma('integrity_check', { simple: true })).toBe('ok')
  // Only the project from before the copy began is checked; the later one is left open.
  expect(copy.prepare(`SELECT count(*) FROM projects WHERE name = 'Dawn'`).pluck().get()).toBe(1)
  copy.close()
})
