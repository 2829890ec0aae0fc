/*
 * Checks how data folders are chosen per checkout and how a development restart finds its command
 * and root. The first and recovery tests only compute paths, while the others build temporary
 * folders, links and files and remove them when the test finishes. Real paths matter here, since
 * the chosen folder depends on what exists on disk at the moment of the call.
 */
import { mkdtempSync, mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  createRecoveryDevelopmentUserDataDirectory,
  listOtherDataFolders,
  resolveDevelopmentUserDataDirectory,
} from './development-folders'
import { resolveDevelopmentRestartCommand, resolveDevelopmentWorkspaceRoot } from './development-restart'

const appDataDir = join(tmpdir(), 'app-data')

test('each checkout has a folder of its own, also checkouts of the same name', () => {
  const folderOf = (workspaceDirectory: string, explicitDirectory?: string) =>
    resolveDevelopmentUserDataDirectory({ appDataDir, workspaceDirectory, explicitDirectory })
  // Neither Chinese character survives in a path segment, so both names become "unnamed" and only
  // the hash of the whole path tells the two folders apart.
  const [first, second] = [folderOf('/home/mei/a b/分镜'), folderOf('/home/jun/a b/分镜')]
  expect(first).toBe(folderOf('/home/mei/a b/分镜/'))
  expect(first).not.toBe(second)
  expect(dirname(first)).toBe(join(appDataDir, '@tovan-studio/dev/worktrees'))
  // An explicit folder is trimmed and taken relative to the checkout, not to the app data.
  expect(folderOf('/home/mei', ' data ')).toBe(resolve('/home/mei/data'))
})

test('a checkout that is reached by another name has the same folder, unless work lies under that name', () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'checkout-')))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const [checkout, link] = [join(root, 'Studio'), join(root, 'link')]
  mkdirSync(checkout)
  const folderOf = (workspaceDirectory: string) =>
    resolveDevelopmentUserDataDirectory({ appDataDir: root, workspaceDirectory, explicitDirectory: undefined })
  // The link doesn't exist yet, so its real path can't be read and the key comes from the path as
  // typed.
  const before = folderOf(link)
  symlinkSync(checkout, link, 'junction')
  expect(folderOf(link)).toBe(folderOf(checkout))
  // The typed folder wins only while the one of the real path is missing, as it is here.
  mkdirSync(before, { recursive: true })
  expect(folderOf(link)).toBe(before)
})

test('the data of a checkout, of another one and of the installed program are found from each other', () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'app-data-')))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const checkouts = ['old', 'new'].map((name) =>
    resolveDevelopmentUserDataDirectory({ appDataDir: root, workspaceDirectory: join(root, name), explicitDirectory: undefined }),
  )
  const folders = [...checkouts, join(root, 'TovanStudio')]
  for (const folder of folders) mkdirSync(folder, { recursive: true })
  // The list also holds the own folder and parents such as the development root, so the test asks
  // only that these three are among them.
  for (const own of folders) expect(listOtherDataFolders(root, own)).toEqual(expect.arrayContaining(folders))
})

test('beside data in a place that can’t be listed there are no others', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'app-data-')), 'file')
  onTestFinished(() => rmSync(dirname(file), { recursive: true }))
  writeFileSync(file, '')
  // A file stands where the parent folder should be, so each listing throws and counts as empty.
  expect(listOtherDataFolders(file, join(file, 'own'))).toEqual([])
})

test('no incident leads out of the recovery folder', () => {
  const folderOf = (migrationVersion: string | null, incidentId: string | null) =>
    createRecoveryDevelopmentUserDataDirectory({ appDataDir, workspaceDirectory: '/work', migrationVersion, incidentId })
  expect(basename(folderOf(null, null))).toBe('unknown-schema-new-session')
  // Runs of other characters turn into one hyphen and the outer hyphens go, which leaves "0007-x".
  const hostile = folderOf('../../0007', '..\\x/../..')
  expect(dirname(hostile)).toBe(dirname(folderOf(null, null)))
  expect(basename(hostile)).toMatch(/^[\w-]+$/)
})

test('a development restart runs the launch command in the root of the checkout', () => {
  expect(resolveDevelopmentRestartCommand('linux')).toEqual({ command: 'npm', args: ['run', 'dev'] })
  expect(resolveDevelopmentRestartCommand('win32', ' ')).toEqual({ command: 'cmd.exe', args: ['/d', '/s', '/c', 'npm run dev'] })
  expect(resolveDevelopmentRestartCommand('win32', 'C:\\cmd.exe').command).toBe('C:\\cmd.exe')

  const root = realpathSync(mkdtempSync(join(tmpdir(), 'checkout-')))
  onTestFinished(() => rmSync(root, { recursive: true }))
  mkdirSync(join(root, 'main/shell'), { recursive: true })
  // Without a lock file the search climbs to the root of the disk and then falls back to where it
  // began.
  expect(resolveDevelopmentWorkspaceRoot(join(root, 'main'))).toBe(join(root, 'main'))
  writeFileSync(join(root, 'package-lock.json'), '')
  expect(resolveDevelopmentWorkspaceRoot(join(root, 'main/shell'))).toBe(root)
})
