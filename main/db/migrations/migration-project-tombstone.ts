import type { Database } from 'better-sqlite3'
import type { Migration } from './migration-catalogue'
import { checksum } from './migration-checksum'
import { schemaObjectExists, type TableColumn } from './schema-inspection'

/** Of the text that adds `projects.deleted_at`. Another text would need its own look at an existing column. */
const PROJECT_RECYCLE_MIGRATION_CHECKSUM = '4144cd8d8e2e8fcbdf49459ac2daa57a5d1ed5cbc6bc177da3fa2b37c55aeee5'

/**
 * Some databases have `projects.deleted_at` without a record of the migration that adds it. True when the column serves
 * as it is, and the migration need not run.
 */
export function reconcileExistingProjectTombstoneColumn(db: Database, migration: Migration): boolean {
  if (migration.version !== '0032' || migration.name !== 'project_recycle_tombstone') return false
  if (checksum(migration.sql) !== PROJECT_RECYCLE_MIGRATION_CHECKSUM) return false
  const columns = db.pragma('table_xinfo(projects)') as (TableColumn & { hidden: number })[]
  const column = columns.find(({ name }) => name === 'deleted_at')
  if (!column) return false
  if (column.type.toUpperCase() !== 'TEXT' || column.notnull || column.pk || column.hidden || !isNullDefault(column.dflt_value)) {
    throw new Error('SQLite migration 0032: existing projects.deleted_at is not structurally compatible.')
  }

  if (!schemaObjectExists(db, 'projects_active_workspace')) {
    db.exec('CREATE INDEX projects_active_workspace ON projects (workspace_id, deleted_at)')
  }
  if (!isActiveWorkspaceIndex(db)) {
    throw new Error('SQLite migration 0032: existing projects_active_workspace index is not structurally compatible.')
  }
  return true
}

function isNullDefault(value: string | null): boolean {
  if (value === null) return true
  return /^(\(\s*null\s*\)|null)$/i.test(value.trim())
}

function isActiveWorkspaceIndex(db: Database): boolean {
  const indexes = db.pragma('index_list(projects)') as { name: string; unique: number; origin: string; partial: number }[]
  const index = indexes.find(({ name }) => name === 'projects_active_workspace')
  if (!index || index.unique || index.partial || index.origin !== 'c') return false
  const columns = db.pragma('index_xinfo(projects_active_workspace)') as { name: string | null; desc: number; coll: string; key: number }[]
  const key = columns.filter((column) => column.key)
  return (
    key.map(({ name }) => name).join() === 'workspace_id,deleted_at' &&
    key.every(({ desc, coll }) => !desc && coll.toUpperCase() === 'BINARY')
  )
}
