import Database from 'better-sqlite3'
import { migrations } from './migration-catalogue'
import { checksum } from './migration-checksum'
import { readMigrationRecord, type ReconciliationNote } from './migration-records'
import { pragmaForeignKeyList, pragmaIndexInfo, pragmaTableInfo } from './schema-inspection'

const INITIAL_MIGRATION_NAME = 'initial_local_store'
const DIFFERS = 'SQLite migration 0001 checksum differs and'

/** Accepts another text of the first migration when the database has the structure that the registered one creates. */
export function reconcileEquivalentInitialMigrationRecord(db: Database.Database): ReconciliationNote | undefined {
  const initial = migrations.find(({ version }) => version === '0001')
  if (initial?.name !== INITIAL_MIGRATION_NAME) throw new Error('SQLite initial migration is not registered.')
  const record = readMigrationRecord(db, '0001')
  const currentChecksum = checksum(initial.sql)
  if (!record || record.checksum === currentChecksum || record.name !== INITIAL_MIGRATION_NAME) return undefined

  assertEquivalentInitialMigrationSchema(db, initial.sql)
  db.prepare("UPDATE schema_migrations SET checksum = ? WHERE version = '0001'").run(currentChecksum)
  return {
    message: '[TovanStudio][database-migration] Reconciled structurally equivalent migration 0001.',
    details: { previousChecksum: record.checksum, currentChecksum },
  }
}

function assertEquivalentInitialMigrationSchema(db: Database.Database, initialSql: string): void {
  const renamed = readMigrationRecord(db, '0014')?.name === 'workspace_scopes'
  const present = (table: string) => (renamed && table === 'workspaces' ? 'projects' : table)

  const initial = new Database(':memory:')
  try {
    initial.exec(initialSql)
    const named = (type: 'table' | 'index') =>
      initial.prepare<[string], string>('SELECT name FROM sqlite_schema WHERE type = ? AND sql IS NOT NULL').pluck().all(type)

    for (const table of named('table')) assertTable(db, present(table), pragmaTableInfo(initial, table))
    for (const index of named('index')) assertIndex(db, index, pragmaIndexInfo(initial, index))
    for (const table of named('table')) {
      for (const { from, table: target, to, on_delete } of pragmaForeignKeyList(initial, table)) {
        assertForeignKey(db, table, from, present(target), to, on_delete)
      }
    }
  } finally {
    initial.close()
  }
  if ((db.pragma('foreign_key_check') as unknown[]).length > 0) {
    throw new Error(`${DIFFERS} the database has foreign key violations.`)
  }
}

function assertTable(db: Database.Database, table: string, expected: ReturnType<typeof pragmaTableInfo>): void {
  const columns = new Map(pragmaTableInfo(db, table).map((column) => [column.name, column]))
  if (columns.size === 0) throw new Error(`${DIFFERS} required table ${table} is missing.`)
  for (const { name, type, pk } of expected) {
    const column = columns.get(name)
    if (column?.type.toUpperCase() !== type || (pk > 0 && column.pk !== pk)) {
      throw new Error(`${DIFFERS} ${table}.${name} is not structurally compatible.`)
    }
  }
}

function assertIndex(db: Database.Database, index: string, expected: ReturnType<typeof pragmaIndexInfo>): void {
  const names = (columns: typeof expected) => columns.map(({ name }) => name).join()
  if (names(pragmaIndexInfo(db, index)) !== names(expected)) {
    throw new Error(`${DIFFERS} required index ${index} is not structurally compatible.`)
  }
}

function assertForeignKey(
  db: Database.Database,
  table: string,
  column: string,
  targetTable: string,
  targetColumn: string | null,
  onDelete: string,
): void {
  const found = pragmaForeignKeyList(db, table).some(
    (key) => key.from === column && key.table === targetTable && key.to === targetColumn && key.on_delete.toUpperCase() === onDelete,
  )
  if (!found) throw new Error(`${DIFFERS} foreign key ${table}.${column} is not structurally compatible.`)
}
