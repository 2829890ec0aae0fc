import { isEqual } from '#schema/is-equal'
import { isRecord } from '#schema/record-reading'
import { FolderBindings } from '../store/folders/folder-bindings'
import { BackupFolder } from './backup-folder'
import { readDatabase } from './database-checks'
import { readJsonFile, writeJsonFile } from './database-files'

/** The workspace folder of an account, or of those who haven't signed in. */
export interface KnownFolder {
  userId: string | null
  folderPath: string
}

/** Only the library knows where the user's files are, so that is noted beside the backups, too. */
export function noteWorkspaceFolders(userDataDir: string, folders: KnownFolder[]): void {
  const folder = new BackupFolder(userDataDir, '')
  if (isEqual(readKnownFolders(folder), folders)) return
  folder.tidy('Failed to note the workspace folders.', () => {
    folder.create()
    writeJsonFile(folder.knownFoldersPath, { schemaVersion: 1, folders })
  })
}

export function readKnownFolders({ knownFoldersPath }: BackupFolder): KnownFolder[] {
  const folders = readJsonFile(knownFoldersPath)?.folders
  return Array.isArray(folders) ? folders.filter(isKnownFolder) : []
}

/** What a library says, as far as it can still be read. */
export function readFoldersOfLibrary(path: string): KnownFolder[] {
  try {
    return readDatabase(path, (db) => new FolderBindings(db).listFolderPaths())
  } catch {
    return []
  }
}

function isKnownFolder(value: unknown): value is KnownFolder {
  return isRecord(value) && typeof value.folderPath === 'string' && (value.userId === null || typeof value.userId === 'string')
}
