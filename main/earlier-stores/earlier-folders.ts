/*
 * Works out where earlier editions and accounts may have kept their files, and copies single files
 * from there. The candidate folders are derived from the current folder's path alone, and whoever
 * uses the list checks what exists. Account folders are looked for under the same roots, by a key
 * made from the user's id.
 */
import { createHash } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { flushFile, unifiedDatabasePath } from '../database-safety'
import { renameSyncWithWindowsRetry } from '../platform/shared-files'

export const CLAIM_FILE = 'legacy-account-data-claim.json'
export const ADOPTION_FILE = 'unified-store-adoption.json'
const SESSION_FILE = 'auth-session.json'

export interface LegacyAccountPaths {
  accountKey: string
  databasePath: string
  assetRoot: string
}

export const isSamePath = (one: string, other: string) => resolve(one) === resolve(other)

/** Where a database keeps its media. */
export const assetRootIn = (folder: string) => join(folder, 'assets', 'blobs')

/** Where earlier editions may have kept their data, whether or not anything is there. */
export function getLegacyUserDataPaths(current: string): string[] {
  const parent = dirname(current)
  const grandparent = dirname(parent)
  const candidates = [
    current.replaceAll('@tovan-studio/desktop', '@tovan-tv/desktop'),
    current.replaceAll('TovanStudio', 'Tovan.TV'),
    ...['@tovan-tv', '@tovan-studio'].flatMap((scope) => [join(grandparent, scope, 'desktop'), join(parent, scope, 'desktop')]),
    join(parent, 'TovanStudio'),
    join(grandparent, 'Tovan.TV'),
    join(parent, 'Tovan.TV'),
  ]
  return [...new Set(candidates)].filter((path) => path !== current)
}

export function potentialLegacyDatabases(userDataDir: string): string[] {
  // The list was filtered by plain text. Resolved paths also catch the current folder when it is
  // merely spelled differently, as with a trailing slash.
  return getLegacyUserDataPaths(userDataDir)
    .filter((folder) => !isSamePath(folder, userDataDir))
    .map(unifiedDatabasePath)
}

export function migrateLegacyFileIfMissing(target: string, name: string, folders = getLegacyUserDataPaths(dirname(target))): void {
  if (existsSync(target)) return
  const source = folders.map((folder) => join(folder, name)).find((path) => existsSync(path))
  if (!source) return
  mkdirSync(dirname(target), { recursive: true })
  // Half a file would count as taken over.
  const temporary = `${target}.tmp`
  copyFileSync(source, temporary)
  // Flushed before the rename, so that the final name does not appear before the content is on
  // disk.
  flushFile(temporary)
  renameSyncWithWindowsRetry(temporary, target)
}

export function migrateLegacyRuntimeFiles(
  userDataDir: string,
  preferredFolder: string | undefined,
  { includeDatabaseIdentityFiles }: { includeDatabaseIdentityFiles: boolean },
): void {
  // With a preferred folder only that one is searched. Passing undefined lets the default apply,
  // which is all earlier folders.
  const takeOver = (name: string) =>
    migrateLegacyFileIfMissing(join(userDataDir, name), name, preferredFolder ? [preferredFolder] : undefined)
  // Only once: later the file is missing because the user has signed out.
  const sessionReceipt = join(userDataDir, `${SESSION_FILE}.taken-over`)
  if (!existsSync(sessionReceipt)) {
    takeOver(SESSION_FILE)
    // Written even when no session was found, and after the copy: a start killed in between tries
    // again, and leaves a file that is already there alone.
    writeFileSync(sessionReceipt, '')
  }
  takeOver('provider-reference-client-id')
  if (includeDatabaseIdentityFiles) [CLAIM_FILE, ADOPTION_FILE].forEach(takeOver)
}

/** The folders in which each account once had a database of its own. */
export function accountFolders(userDataDir: string): string[] {
  return [userDataDir, ...getLegacyUserDataPaths(userDataDir)].map((root) => join(root, 'accounts'))
}

export function accountKeyForUser(userId: string): string {
  return createHash('sha256').update(userId).digest('hex')
}

export function legacyAccountPathsForKey(userDataDir: string, accountKey: string): LegacyAccountPaths {
  // It may come from a file, and must not lead out of the accounts' folder.
  if (!/^[\w@-][\w@.-]*$/.test(accountKey)) throw new Error('The account key is not a plain folder name.')
  // The current folder is tried first. Without a database anywhere, the paths returned are those
  // in the current folder, and nothing may exist there.
  const folder =
    accountFolders(userDataDir)
      .map((accounts) => join(accounts, accountKey))
      .find((candidate) => existsSync(unifiedDatabasePath(candidate))) ?? join(userDataDir, 'accounts', accountKey)
  return { accountKey, databasePath: unifiedDatabasePath(folder), assetRoot: assetRootIn(folder) }
}

export function legacyAccountPaths(userDataDir: string, userId: string): LegacyAccountPaths {
  return legacyAccountPathsForKey(userDataDir, accountKeyForUser(userId))
}
