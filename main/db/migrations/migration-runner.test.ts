/*
 * Runs the migration runner, its validation and openDatabase against real SQLite databases. Most
 * tests have the fixture build a database at an earlier version, change its tables or its
 * schema_migrations rows with plain SQL, and then migrate, validate or open it. Databases that are
 * accepted must end with current records, and several are also compared with a freshly built
 * schema; for refused ones the error text counts, and often that nothing changed. Expected
 * checksums are computed from the catalogue while the tests run. The console.info spy is shared by
 * all tests, since the runner's notes are part of what is asserted.
 */
import { createHash } from 'node:crypto'
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { migrations } from './migration-catalogue'
import { checksum, hashSql } from './migration-checksum'
import { LEGACY_CLOUD_ASSET_BINDINGS_CHECKSUM } from './migration-cloud-bindings'
import { FIXTURE_TIME, insertRows, migrateTo, openDatabaseAt } from './migration-fixture'
import { assertCurrentMigrations, runMigrations, validateCurrentMigrations } from './migration-runner'
import { openDatabase } from '../open-database'
import { quoteIdentifier } from './schema-inspection'

/**
 * Keeps the runner's notes off the console and records them, so a test can tell from the calls
 * which records were reconciled.
 */
const info = vi.spyOn(console, 'info').mockImplementation(() => undefined)
let folder: string

beforeEach(() => {
  // Forgets earlier calls but keeps the silent implementation; without this, notes of a previous
  // test would break the assertions on the call list.
  info.mockClear()
  folder = mkdtempSync(join(tmpdir(), 'tovan-db-'))
})

afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Takes the SQL from the catalogue, so the hashes below follow its text. A version that isn't
 * there gives an empty text and no error.
 */
const textOf = (version: string) => migrations.find((migration) => migration.version === version)?.sql ?? ''

/**
 * Claims that a migration has run without running it, under whatever number and name the test
 * needs. The fixed time also lets a test recognise the row later.
 */
function record(db: Database.Database, version: string, name: string, checksumText: string): void {
  insertRows(db, 'schema_migrations', [{ version, name, checksum: checksumText, applied_at: FIXTURE_TIME }])
}

/**
 * SQLite puts quotes around a table name when it renames the table, so quotes are dropped before
 * comparing. Sorting by type and name makes the order of creation irrelevant.
 */
function schemaOf(db: Database.Database): unknown[] {
  return db.prepare("SELECT type, name, tbl_name, replace(sql, '\"', '') AS sql FROM sqlite_schema ORDER BY type, name").all()
}

/** Migrates, and compares the result with what a new file gets. */
function expectCurrentSchema(db: Database.Database): void {
  runMigrations(db)
  // The schema text says nothing about the rows in schema_migrations, so these need a check of
  // their own.
  assertCurrentMigrations(db)
  expect(schemaOf(db)).toEqual(schemaOf(openDatabaseAt('9999')))
}

test('a new file gets the whole schema once', () => {
  const path = join(folder, 'new.sqlite3')
  const db = openDatabase(path)
  expect(validateCurrentMigrations(db)).toEqual({ current: true, reason: null })
  expect(db.prepare('SELECT count(*) FROM schema_migrations').pluck().get()).toBe(migrations.length)
  // Foreign key enforcement belongs to the connection and is off by default in SQLite itself,
  // while the WAL mode is stored in the file.
  expect([db.pragma('foreign_keys', { simple: true }), db.pragma('journal_mode', { simple: true })]).toEqual([1, 'wal'])
  db.close()
  // Read only after closing, because the last connection to close merges the log into the main
  // file.
  const before = readFileSync(path)
  openDatabase(path, 'require-current').close()
  openDatabase(path).close()
  // With every migration recorded and WAL already set, neither mode has anything left to write, so
  // the bytes must be identical.
  expect(readFileSync(path).equals(before)).toBe(true)
})

/**
 * Each damage is done to a database built at `from`, and `error` is what opening it in the default
 * migrate mode must report.
 */
const REFUSED = [
  {
    name: 'of a newer build',
    from: '0033',
    damage: "INSERT INTO schema_migrations VALUES ('9999', 'later', 'x', 'x')",
    error: 'SQLite migration 9999 is newer than this client supports.',
  },
  {
    // The record of 0003 could be repaired, and the missing migrations could run, but nothing may change.
    name: 'with a migration of another text',
    from: '0020',
    damage: `
      UPDATE schema_migrations SET checksum = '${hashSql(`\uFEFF${textOf('0003')}`)}' WHERE version = '0003';
      UPDATE schema_migrations SET checksum = 'x' WHERE version = '0018';
      DELETE FROM schema_migrations WHERE version = '0015';
    `,
    error: 'SQLite migration record mismatch for 0018.',
  },
  {
    name: 'with a migration of another name',
    from: '0005',
    damage: "UPDATE schema_migrations SET name = 'local_generation_tasks', checksum = 'x' WHERE version = '0005'",
    error: 'SQLite migration record mismatch for 0005.',
  },
]
for (const { name, from, damage, error } of REFUSED) {
  test(`a file ${name} is refused and stays as it was, with the log that a crash left`, () => {
    const written = join(folder, 'written.sqlite3')
    const path = join(folder, 'refused.sqlite3')
    const db = openDatabaseAt(from, written)
    // Has to come before the damage, so that the damage is written to the log and not to the main
    // file.
    db.pragma('journal_mode = WAL')
    db.exec(damage)
    // Copies both files while the connection is still open, as a crash would leave them. Closing
    // first would merge the log and delete it.
    for (const suffix of ['', '-wal']) copyFileSync(written + suffix, path + suffix)
    db.close()
    // Reading the log throws if it is gone, so this also notices a log that was merged and
    // removed. Hashes keep a failed comparison short.
    const bytes = () => [readFileSync(path), readFileSync(`${path}-wal`)].map((part) => createHash('sha256').update(part).digest('hex'))
    const before = bytes()
    expect(() => openDatabase(path)).toThrow(error)
    // Only the prefix is fixed, because validation walks the catalogue while migrating walks the
    // records. In the second case 0015 has no record, so validation stops there at the latest and
    // never reaches 0018, which the other mode reports.
    expect(() => openDatabase(path, 'require-current')).toThrow(/^SQLite migration /)
    // Holds because openDatabase keeps a second, read-only connection open while it closes the
    // first, so the close merges nothing.
    expect(bytes()).toEqual(before)
    // Notes are printed only after the reconciling transaction has committed. The mismatch throws
    // inside it, so a repair of 0003 is rolled back and never announced.
    expect(info).not.toHaveBeenCalled()
  })
}

test('a read-only look tells what is wrong with a file', () => {
  const path = join(folder, 'old.sqlite3')
  new Database(path).exec('CREATE TABLE other (id)').close()
  // Opens a new read-only connection for each look, so validation would fail here if it tried to
  // write.
  const look = () => {
    const db = new Database(path, { readonly: true })
    const result = validateCurrentMigrations(db)
    db.close()
    return result
  }
  expect(look()).toEqual({ current: false, reason: 'SQLite schema_migrations table is missing.' })
  // Builds on the same file. The table `other` stays in it, which validation doesn't mind, since
  // it judges by the migration records alone.
  const db = openDatabaseAt('0032', path)
  db.close()
  expect(look()).toEqual({ current: false, reason: 'SQLite migration 0033 is not applied.' })
  expect(() => openDatabase(path, 'require-current')).toThrow('SQLite migration 0033 is not applied.')
  const newer = new Database(path)
  record(newer, '9999', 'later', 'x')
  newer.close()
  // 0033 is still missing, but unknown versions are looked for before the catalogue is walked, so
  // 9999 is what gets reported.
  expect(look()).toMatchObject({ current: false, unsupportedMigrationVersion: '9999' })
})

test('a file that is no database stays as it was', () => {
  const path = join(folder, 'text.sqlite3')
  // The file must have content, because SQLite takes an empty file for a new database.
  writeFileSync(path, 'Not a database. '.repeat(100))
  expect(() => openDatabase(path)).toThrow('file is not a database')
  expect(readFileSync(path, 'utf8')).toBe('Not a database. '.repeat(100))
})

test('only plain names become identifiers', () => {
  expect(quoteIdentifier('asset_blobs')).toBe('"asset_blobs"')
  // The pattern wants at least one character and allows no dot, space or quote. Such names are
  // rejected, not escaped.
  for (const name of ['', 'a b', 'main.a', 'a"b']) expect(() => quoteIdentifier(name)).toThrow('Invalid SQLite identifier.')
})

test('a text recorded with other line ends is the same migration', () => {
  const db = openDatabaseAt('0033')
  // The same SQL with CRLF line ends has another raw hash, which is what the record is made to
  // hold.
  const previousChecksum = hashSql(textOf('0003').replaceAll('\n', '\r\n'))
  db.prepare("UPDATE schema_migrations SET checksum = ? WHERE version = '0003'").run(previousChecksum)
  expectCurrentSchema(db)
  // Compares the whole call list, so a second note, such as the one about the initial migration,
  // would fail the test.
  expect(info.mock.calls).toEqual([
    [
      '[TovanStudio][database-migration] Reconciled equivalent migration text encodings.',
      { migrations: [{ version: '0003', previousChecksum, currentChecksum: checksum(textOf('0003')) }] },
    ],
  ])
})

/**
 * Each damage comes on top of a foreign checksum for 0001, which the runner accepts only if the
 * tables still fit. An added column does no harm; a lost table, column, index or foreign key does.
 */
const INITIAL_DAMAGE = [
  { from: '0001', damage: '', error: undefined },
  { from: '0033', damage: 'ALTER TABLE asset_blobs ADD COLUMN extra TEXT', error: undefined },
  { from: '0013', damage: 'DROP TABLE local_outbox', error: 'required table local_outbox is missing.' },
  { from: '0033', damage: 'ALTER TABLE projects DROP COLUMN name', error: 'projects.name is not structurally compatible.' },
  {
    from: '0013',
    damage: 'DROP INDEX idx_asset_files_blob_hash',
    error: 'required index idx_asset_files_blob_hash is not structurally compatible.',
  },
  {
    from: '0001',
    damage: 'DROP TABLE canvas_documents; CREATE TABLE canvas_documents (project_id TEXT PRIMARY KEY, document_json TEXT, updated_at TEXT)',
    error: 'foreign key canvas_documents.project_id is not structurally compatible.',
  },
  {
    from: '0001',
    damage: "PRAGMA foreign_keys = OFF; INSERT INTO canvas_documents VALUES ('gone', '', ''); PRAGMA foreign_keys = ON",
    error: 'the database has foreign key violations.',
  },
]
for (const { from, damage, error } of INITIAL_DAMAGE) {
  test(`another text of the first migration at ${from}, then "${damage}": ${error ?? 'accepted'}`, () => {
    const db = openDatabaseAt(from)
    db.exec(`UPDATE schema_migrations SET checksum = 'other' WHERE version = '0001'; ${damage}`)
    if (error) return expect(() => runMigrations(db)).toThrow(`SQLite migration 0001 checksum differs and ${error}`)
    runMigrations(db)
    assertCurrentMigrations(db)
    expect(info.mock.calls[0]?.[1]).toEqual({ previousChecksum: 'other', currentChecksum: checksum(textOf('0001')) })
  })
}

test('migrations that older builds numbered differently are not run again', () => {
  // Stops before 0005, so that the numbers 0005 and 0008 are free for the records that older
  // builds wrote.
  const db = openDatabaseAt('0004')
  db.exec(textOf('0006'))
  // Hashes the text with CRLF line ends, so the renumbering must recognise the migration in that
  // form as well.
  record(db, '0005', 'local_generation_tasks', hashSql(textOf('0006').replaceAll('\n', '\r\n')))
  db.exec(textOf('0009'))
  record(db, '0008', 'world_asset_generation_states', checksum(textOf('0009')))
  insertRows(db, 'local_generation_tasks', [{ id: 't', kind: 'image', status: 'queued' }])
  // The old records have to move to 0006 and 0009 before the runner looks for gaps; then 0005 and
  // 0008 count as missing and run under their own numbers.
  expectCurrentSchema(db)
  expect(db.prepare('SELECT id FROM local_generation_tasks').pluck().all()).toEqual(['t'])
})

// The second round already has a record for 0011. As version is the primary key, the record of
// 0007 can't simply be renumbered there.
for (const alsoRecorded of [false, true]) {
  test(`cloud bindings without an owner are kept${alsoRecorded ? ', beside a record under the present number' : ''}`, () => {
    const db = openDatabaseAt('0006')
    db.exec(`
      CREATE TABLE cloud_asset_bindings (
        blob_hash TEXT PRIMARY KEY REFERENCES asset_blobs (hash) ON DELETE CASCADE, cloud_asset_id TEXT NOT NULL,
        cloud_task_id TEXT NOT NULL, cloud_storage_key TEXT, provider TEXT, provider_group_id TEXT, provider_asset_id TEXT,
        provider_asset_status TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
      );
      CREATE UNIQUE INDEX idx_cloud_asset_bindings_provider_asset ON cloud_asset_bindings (provider, provider_asset_id);
      CREATE INDEX idx_cloud_asset_bindings_cloud_asset ON cloud_asset_bindings (cloud_asset_id);
    `)
    record(db, '0007', 'cloud_asset_bindings', LEGACY_CLOUD_ASSET_BINDINGS_CHECKSUM)
    if (alsoRecorded) record(db, '0011', 'cloud_asset_bindings', checksum(textOf('0011')))
    // The binding refers to this blob by a foreign key, so the blob goes in first.
    insertRows(db, 'asset_blobs', [{ hash: 'b', kind: 'image' }])
    insertRows(db, 'cloud_asset_bindings', [{ blob_hash: 'b', cloud_asset_id: 'a', cloud_task_id: 't', provider: 'p' }])
    expectCurrentSchema(db)
    // The old table has no cloud_owner_id, so the kept row must receive the placeholder owner.
    expect(db.prepare('SELECT * FROM cloud_asset_bindings').all()).toMatchObject([
      { blob_hash: 'b', cloud_owner_id: '__legacy_unscoped__', cloud_asset_id: 'a', cloud_task_id: 't', provider: 'p' },
    ])
    // The runner stamps what it applies with the present time. The fixture's time shows that 0011
    // was carried over and not run as new.
    expect(db.prepare("SELECT applied_at FROM schema_migrations WHERE version = '0011'").pluck().get()).toBe(FIXTURE_TIME)
  })
}

/**
 * Each text is spliced into ALTER TABLE and may bring a second statement. Accepted is a nullable
 * TEXT column with no default or a null one; an existing index must cover workspace_id, then
 * deleted_at, both ascending.
 */
const TOMBSTONES = [
  { column: 'deleted_at TEXT', accepted: true },
  { column: 'deleted_at text DEFAULT ( null )', accepted: true },
  { column: 'deleted_at TEXT; CREATE INDEX projects_active_workspace ON projects (workspace_id, deleted_at)', accepted: true },
  { column: "deleted_at TEXT NOT NULL DEFAULT ''", accepted: false },
  { column: 'deleted_at INTEGER', accepted: false },
  { column: 'deleted_at TEXT; CREATE INDEX projects_active_workspace ON projects (workspace_id, deleted_at DESC)', accepted: false },
  { column: 'deleted_at TEXT; CREATE INDEX projects_active_workspace ON projects (deleted_at, workspace_id)', accepted: false },
  { column: 'deleted_at TEXT; CREATE TABLE projects_active_workspace (id)', accepted: false },
]
for (const { column, accepted } of TOMBSTONES) {
  test(`a column "${column}" that no migration recorded is ${accepted ? 'taken over' : 'refused'}`, () => {
    const db = openDatabaseAt('0031')
    db.exec(`ALTER TABLE projects ADD COLUMN ${column}`)
    const before = schemaOf(db)
    if (accepted) {
      runMigrations(db)
      assertCurrentMigrations(db)
      // Two of the accepted cases bring no index, so the runner must have made it. The whole
      // schema isn't compared, since the column keeps its own spelling.
      expect(db.pragma('index_info(projects_active_workspace)')).toHaveLength(2)
    } else {
      expect(() => runMigrations(db)).toThrow(/^SQLite migration 0032: existing projects/)
      // 0032 is the first migration due after 0031, so no earlier one has been committed by the
      // time it fails.
      expect(schemaOf(db)).toEqual(before)
    }
  })
}

test('files with rows at several earlier versions are carried forward whole', () => {
  for (const version of ['0004', '0009', '0013', '0020', '0027', '0032']) {
    const path = join(folder, `${version}.sqlite3`)
    // Rows are written at 0004, whose table names fill uses, and then migrated to the version
    // under test.
    const old = openDatabaseAt('0004', path)
    fill(old)
    migrateTo(old, version)
    const before = contents(old)
    old.close()

    const db = openDatabase(path)
    expect(schemaOf(db)).toEqual(schemaOf(openDatabaseAt('9999')))
    expect([db.pragma('integrity_check', { simple: true }), db.pragma('foreign_key_check')]).toEqual(['ok', []])
    const after = contents(db)
    for (const [table, rows] of Object.entries(before)) {
      // Versions have four digits, so comparing them as text is sound. Up to 0013 the projects are
      // in `workspaces`; from 0020 on, that name is compared with itself.
      const name = version < '0014' && table === 'workspaces' ? 'projects' : table
      // New rows and new columns are allowed, but each old row must still be there with its old
      // values. Even schema_migrations is compared this way.
      expect(after[name], `${name} from ${version}`).toEqual(expect.arrayContaining(rows.map((row) => expect.objectContaining(row))))
    }
    db.close()
  }
})

/** A small studio: a project with a canvas, a world with one asset of each kind, a draft and an episode. */
function fill(db: Database.Database): void {
  const imageGeneration = { queuedAt: FIXTURE_TIME }
  const windows = [
    { id: 'n1', type: 'world-asset', data: { worldId: 'w', entityType: 'character', entityId: 'hero', imageGeneration } },
    { id: 'n2', type: 'image-generation', data: { imageBlobHash: 'view', generationRunId: 'r' } },
  ]
  // Parents go in before their children, because foreign keys are enforced.
  insertRows(db, 'workspaces', [{ id: 'p', document_storage_key: 'k', active_world_id: 'w' }])
  insertRows(db, 'canvas_documents', [{ project_id: 'p', document_json: JSON.stringify({ windows }) }])
  insertRows(
    db,
    'asset_blobs',
    ['sheet', 'view', 'sword'].map((hash) => ({ hash, kind: 'image' })),
  )
  insertRows(db, 'asset_files', [{ id: 'f', blob_hash: 'view', file_path: 'view.png', availability: 'available' }])
  insertRows(db, 'worlds', [{ id: 'w' }])
  insertRows(db, 'characters', [{ id: 'hero', world_id: 'w', primary_sheet_blob_hash: 'sheet', dna_json: '{"gender":"male"}' }])
  insertRows(db, 'scenes', [{ id: 'inn', world_id: 'w', description: 'Quiet' }])
  insertRows(db, 'props', [{ id: 'sword', world_id: 'w', description: 'Sharp' }])
  insertRows(db, 'character_assets', [{ id: 'a1', character_id: 'hero', role: 'character_sheet', blob_hash: 'sheet' }])
  insertRows(db, 'scene_assets', [{ id: 'a2', scene_id: 'inn', blob_hash: 'view' }])
  insertRows(db, 'prop_assets', [{ id: 'a3', prop_id: 'sword', role: 'prop_ref', blob_hash: 'sword' }])
  // n2 is the id of the second window in the canvas JSON above, a link that lies outside any
  // foreign key.
  insertRows(db, 'world_draft_assets', [{ id: 'd', project_id: 'p', target_kind: 'prop', blob_hash: 'sword', source_node_id: 'n2' }])
  insertRows(db, 'episodes', [{ id: 'e', project_id: 'p' }])
  insertRows(db, 'shots', [{ id: 's', episode_id: 'e', prompt: 'He enters.' }])
}

/** Every row of every table, without what later migrations set in older columns. */
function contents(db: Database.Database): Record<string, object[]> {
  const tables = db.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'").pluck().all()
  const rowsOf = (table: string) => db.prepare<[], Record<string, unknown>>(`SELECT * FROM ${table} ORDER BY 1`).all()
  // Dropped before and after alike; otherwise an old row would be compared with a value filled in
  // later.
  const set = new Set(['show_id', 'workspace_id'])
  return Object.fromEntries(
    tables.map((table) => [table, rowsOf(table).map((row) => Object.fromEntries(Object.entries(row).filter(([name]) => !set.has(name))))]),
  )
}
