/*
 * Ranks the databases that earlier editions may have left and returns the best one, or undefined
 * when there is none. Each existing candidate is checked and measured by its user rows, its latest
 * edit and its file time, and the comparison sorts these profiles. Tables are looked up before
 * they are queried, so that stores with older schemas can be measured too.
 */
import { existsSync, statSync } from 'node:fs'
import type { Database } from 'better-sqlite3'
import { assertIntegrity, readDatabase } from '../database-safety'
import { schemaObjectExists } from '../db'
import { isSamePath, potentialLegacyDatabases } from './earlier-folders'
import { columnsOf, DOMAIN_ID_TABLES, IS_BUILT_IN_VOICE } from './tables'

export interface DatabaseProfile {
  path: string
  userRows: number
  latestUserUpdate: number
  modifiedAt: number
}

const USER_TABLES = [...DOMAIN_ID_TABLES, 'canvas_documents', 'local_entities']

interface Search {
  except?: string
  /** For a start that can do without: a damaged one then counts as missing. */
  skipsDamaged?: boolean
}

export function findPreferredLegacyDatabase(userDataDir: string, { except, skipsDamaged }: Search = {}): DatabaseProfile | undefined {
  function inspect(path: string): DatabaseProfile[] {
    try {
      return [inspectDatabase(path)]
    } catch (error) {
      if (!skipsDamaged) throw error
      console.warn('[TovanStudio][earlier-stores] An earlier database cannot be read.', path, error)
      return []
    }
  }
  return potentialLegacyDatabases(userDataDir)
    .filter((path) => existsSync(path) && !(except && isSamePath(path, except)))
    .flatMap(inspect)
    .sort(compareDatabaseProfiles)[0]
}

export function countUserRows(db: Database): number {
  const count = (from: string) => db.prepare<[], number>(`SELECT count(*) FROM ${from}`).pluck().get() ?? 0
  const blobs = columnsOf(db, 'asset_blobs')
  // The filter for built-in voices is used only where the blobs have a `generation_source_json`
  // column. A missing blob table has no columns and is not counted.
  const ownBlobs = blobs.includes('generation_source_json') ? `asset_blobs WHERE NOT ${IS_BUILT_IN_VOICE}` : 'asset_blobs'
  return [...userTables(db), ...(blobs.length > 0 ? [ownBlobs] : [])].reduce((sum, from) => sum + count(from), 0)
}

function inspectDatabase(path: string): DatabaseProfile {
  return readDatabase(path, (db) => {
    assertIntegrity(db, 'quick_check')
    // An empty table gives null, and null, a number or an unreadable date counts as 0, so such a
    // table never decides the latest edit.
    const updates = userTables(db)
      .filter((table) => columnsOf(db, table).includes('updated_at'))
      .map((table) => db.prepare(`SELECT max(updated_at) FROM ${table}`).pluck().get())
      .map((latest) => (typeof latest === 'string' && Date.parse(latest)) || 0)
    return { path, userRows: countUserRows(db), latestUserUpdate: Math.max(0, ...updates), modifiedAt: statSync(path).mtimeMs }
  })
}

/** The one that the user worked in last comes first. */
function compareDatabaseProfiles(one: DatabaseProfile, other: DatabaseProfile): number {
  // A store with rows precedes an empty one, whatever their dates. Then recency beats size: 3 rows
  // edited in 2025 come before 900 last edited in 2024. Row count and file time only break ties.
  return (
    Math.sign(other.userRows) - Math.sign(one.userRows) ||
    other.latestUserUpdate - one.latestUserUpdate ||
    other.userRows - one.userRows ||
    other.modifiedAt - one.modifiedAt
  )
}

/** In the first schema, projects were called workspaces. */
function userTables(db: Database): string[] {
  const tables = schemaObjectExists(db, 'projects') ? USER_TABLES : [...USER_TABLES, 'workspaces']
  return tables.filter((table) => schemaObjectExists(db, table))
}
