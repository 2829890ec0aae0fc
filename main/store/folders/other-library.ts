import { existsSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { DATABASE_FILE_NAME, LocalSettingsRepository } from '../../db'
import { COMPUTER_ID_KEY, DOCUMENT_HISTORY_PREFIX, type DocumentHistory, readDocumentHistory } from './document-history'

/** The library of another installation of the studio, as far as it concerns shared folders. */
export interface OtherLibrary {
  computerId: string | null
  /** By the ids of projects and Worlds. */
  histories: ReadonlyMap<string, DocumentHistory>
}

/** A new version that is unpacked beside the old one begins with a library of its own. Undefined when there is none, and while it is open. */
export function readOtherLibrary(userDataFolder: string): OtherLibrary | undefined {
  const path = join(userDataFolder, DATABASE_FILE_NAME)
  if (!existsSync(path)) return undefined
  try {
    const library = readLibrary(path)
    // Whoever closes it last takes its log away.
    return existsSync(`${path}-wal`) ? undefined : library
  } catch (error) {
    console.warn('[TovanStudio][local-workspace] The library of another installation could not be read.', error)
    return undefined
  }
}

function readLibrary(path: string): OtherLibrary {
  const db = new Sqlite(path, { fileMustExist: true })
  try {
    const settings = new LocalSettingsRepository(db)
    const stored = settings.readByPrefix(DOCUMENT_HISTORY_PREFIX)
    return {
      computerId: settings.getString(COMPUTER_ID_KEY),
      histories: new Map(stored.map(({ key, value }) => [key.slice(DOCUMENT_HISTORY_PREFIX.length), readDocumentHistory(value)])),
    }
  } finally {
    db.close()
  }
}
