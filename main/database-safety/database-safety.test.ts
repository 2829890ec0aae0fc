import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import { insertRows } from '../db/migrations/migration-fixture'
import type { Sender } from '../platform/bridge'
import { addProjects, kill, makeStore, newApplicationData } from '../shell/test-data-start'
import { DatabaseMigrationRecoveryService, databaseRecoveryRequests, noteWorkspaceFolders, writeDatabase } from '.'

/** A table of this name makes a later migration fail. */
const OBSTACLE = 'canvas_media_versions'

function withFailingMigration() {
  const data = newApplicationData()
  makeStore(data.userDataDir, '0014', ['film']).exec(`CREATE TABLE ${OBSTACLE} (other)`).close()
  return data
}

const backupFiles = (userDataDir: string) => readdirSync(join(userDataDir, 'database-backups'))

test('an update that is killed at any step loses no row, not even those in the log', async () => {
  const { userDataDir, start, afterEveryKill } = newApplicationData()
  kill(makeStore(userDataDir, '0014', ['film']))
  await afterEveryKill(start, async () => {
    expect(await start()).toMatchObject({ projects: ['film'], failures: [] })
    expect(backupFiles(userDataDir).filter((name) => /^migration-.*\.(json|sqlite3)$/.test(name))).toEqual([])
  })
})

test('a failed migration leaves the database as it was, and only another version or the user tries again', async () => {
  const { databasePath, start } = withFailingMigration()
  const before = readFileSync(databasePath)
  const first = (await start()).recovery.getState()
  expect(first).toMatchObject({ status: 'failed', errorCode: 'DATABASE_MIGRATION_FAILED', canRetry: true, canRestore: true })
  expect(readFileSync(databasePath).equals(before)).toBe(true)

  const { recovery } = await start()
  expect(recovery.getState()).toMatchObject({
    errorCode: 'DATABASE_MIGRATION_RETRY_BLOCKED',
    incidentId: first.incidentId,
    backup: first.backup,
  })
  expect((await start({ appVersion: '1.0.1' })).recovery.getState().errorCode).toBe('DATABASE_MIGRATION_FAILED')

  // Meanwhile the older version was used again. The earlier backup lacks that work.
  writeDatabase(databasePath, (db) => addProjects(db.exec(`DROP TABLE ${OBSTACLE}`), ['sequel']))
  expect(await recovery.retryFailedMigration()).toBe(true)
  expect((await start()).projects).toEqual(['film', 'sequel'])
})

test.each([{ earlierFolder: false }, { earlierFolder: true }])(
  'a write that was killed before the database had a log is undone (%o)',
  async ({ earlierFolder }) => {
    const { userDataDir, databasePath, earlierDir, start } = newApplicationData()
    if (earlierFolder) mkdirSync(earlierDir)
    const db = makeStore(userDataDir, '0014', ['film'])
    // With so small a cache, the transaction writes into the file as a large one would.
    db.exec('PRAGMA journal_mode = DELETE; PRAGMA cache_size = 1; BEGIN')
    addProjects(
      db,
      Array.from({ length: 500 }, (_, index) => `half-merged-${index}`),
    )
    const files = [databasePath, `${databasePath}-journal`].map((path) => [path, readFileSync(path)] as const)
    db.close()
    for (const [path, bytes] of files) writeFileSync(path, bytes)
    expect(await start()).toMatchObject({ projects: ['film'], failures: [] })
  },
)

test('a repair that meets a full disk, or is killed at any step, can be asked for again', async () => {
  const { databasePath, start, afterEveryKill } = withFailingMigration()
  const { recovery } = await start()
  writeDatabase(databasePath, (db) => addProjects(db.exec(`DROP TABLE ${OBSTACLE}`), ['sequel']))
  const copying = vi.spyOn(Sqlite.prototype, 'backup').mockRejectedValue(new Error('The disk is full.'))
  expect(await recovery.retryFailedMigration().finally(() => copying.mockRestore())).toBe(false)

  const repair = async () => (await start()).recovery.retryFailedMigration()
  await afterEveryKill(repair, async () => {
    await repair()
    expect((await start()).projects).toEqual(['film', 'sequel'])
  })
})

test('a restore that is killed at any step leaves the database from before it or the backup', async () => {
  const { userDataDir, databasePath, start, afterEveryKill, query } = newApplicationData()
  makeStore(userDataDir, '0014', ['film']).close()
  const recovery = new DatabaseMigrationRecoveryService({ userDataDir, appVersion: '0.9.0' })
  await recovery.migrateDatabase()
  writeDatabase(databasePath, (db) => addProjects(db, ['sequel']))
  await recovery.recordStartupFailure(new Error('The store did not open.'), 'runtime_initialization')

  const outcomes = new Set<string | undefined>()
  const restore = async () => {
    expect(await recovery.restorePreparedBackup()).toMatchObject({ status: 'restored', canRestore: false })
    expect(query('SELECT max(version) FROM schema_migrations')).toEqual([['0014']])
  }
  await afterEveryKill(restore, async () => void outcomes.add((await start()).projects?.join()))
  expect([...outcomes]).toEqual(['film,sequel', 'film'])
})

test.each([{ goesBack: false }, { goesBack: true }])(
  'a start that fails after its migration can be tried again (%o)',
  async ({ goesBack }) => {
    const { userDataDir, start } = newApplicationData()
    makeStore(userDataDir, '0014', ['film']).close()
    const recovery = new DatabaseMigrationRecoveryService({ userDataDir, appVersion: '1.0.0' })
    await recovery.migrateDatabase()
    await recovery.recordStartupFailure(new Error('The disk is full.'), 'runtime_initialization')
    if (goesBack) {
      await recovery.restorePreparedBackup()
      const blocked = (await start()).recovery
      expect(blocked.getState()).toMatchObject({ errorCode: 'DATABASE_MIGRATION_RETRY_BLOCKED', canRetry: true, canRestore: false })
      expect(await blocked.retryFailedMigration()).toBe(true)
    }
    expect(await start()).toMatchObject({ projects: ['film'], failures: [] })
  },
)

test('a damaged or deleted backup is neither restored nor migrated, and another takes its place', async () => {
  const { userDataDir, databasePath, start } = withFailingMigration()
  const before = readFileSync(databasePath)
  const { recovery } = await start()
  truncateSync(join(recovery.getBackupRoot(), `${recovery.getState().backup?.id}.sqlite3`), 4096)

  expect(await recovery.restorePreparedBackup()).toMatchObject({
    status: 'failed',
    errorCode: 'DATABASE_RESTORE_FAILED',
    canRestore: false,
  })
  // The library is sound, and gets another one.
  expect((await start()).recovery.getState()).toMatchObject({ errorCode: 'DATABASE_MIGRATION_FAILED', canRestore: true, canRetry: true })
  expect(readFileSync(databasePath).equals(before)).toBe(true)
  expect(readFileSync(join(userDataDir, 'database-backups', 'database-startup-errors.jsonl'), 'utf8')).toContain('integrity hash check')

  // As after a migration that failed on a full disk, for which the user has then made room.
  for (const name of backupFiles(userDataDir)) if (name.endsWith('.sqlite3')) rmSync(join(recovery.getBackupRoot(), name))
  writeDatabase(databasePath, (db) => db.exec(`DROP TABLE ${OBSTACLE}`))
  expect(await start()).toMatchObject({ projects: ['film'], failures: [] })
})

const losses = [
  { name: 'emptied', errorCode: 'DATABASE_MISSING', spoil: (path: string) => truncateSync(path, 0) },
  { name: 'deleted', errorCode: 'DATABASE_MISSING', spoil: (path: string) => rmSync(path), kept: 0 },
  { name: 'overwritten', errorCode: 'DATABASE_DAMAGED', spoil: (path: string) => writeFileSync(path, 'No database. '.repeat(99)) },
  { name: 'cut short', errorCode: 'DATABASE_DAMAGED', spoil: (path: string) => truncateSync(path, statSync(path).size / 2) },
]

test.each(losses)(
  'a library that was $name gives way to its backup or to a new one, and is kept',
  async ({ errorCode, spoil, kept = 2 }) => {
    const { userDataDir, databasePath, earlierDir, start, query } = newApplicationData()
    // An older edition's library must not pass for the lost one.
    makeStore(earlierDir, '0014', ['ancient']).close()
    makeStore(userDataDir, '0014', ['film']).close()
    expect(await start()).toMatchObject({ failures: [] })
    noteWorkspaceFolders(userDataDir, [{ userId: null, folderPath: '/films' }])
    spoil(databasePath)
    for (const _ of ['first', 'again']) {
      const { recovery, projects } = await start()
      expect(projects).toBeUndefined()
      expect(recovery.getState()).toMatchObject({ errorCode, canRestore: true, isLost: true, workspaceFolder: '/films' })
    }
    expect(await (await start()).recovery.restorePreparedBackup()).toMatchObject({ status: 'restored' })
    expect(await start()).toMatchObject({ projects: ['film'], failures: [] })

    spoil(databasePath)
    ;(await start()).recovery.startNewLibrary()
    expect(query(`SELECT value_json FROM local_settings WHERE key LIKE '%folder_path%'`)).toEqual([['"/films"']])
    expect(await start()).toMatchObject({ failures: [] })
    expect(backupFiles(userDataDir).filter((name) => /^damaged-.*\.sqlite3$/.test(name))).toHaveLength(kept)
  },
)

test('a database of a newer version is left alone, with nothing to restore', async () => {
  const errorCode = 'DATABASE_SCHEMA_NEWER_THAN_CLIENT'
  const { databasePath, start } = newApplicationData()
  await start()
  writeDatabase(databasePath, (db) => insertRows(db, 'schema_migrations', [{ version: '9000', checksum: 'later', applied_at: 'later' }]))
  const before = readFileSync(databasePath)
  for (const _ of ['first', 'again']) {
    expect((await start()).recovery.getState()).toMatchObject({
      status: 'failed',
      errorCode,
      backup: null,
      canRestore: false,
      canRetry: false,
    })
  }
  expect(readFileSync(databasePath).equals(before)).toBe(true)
})

test('while a restore runs, nothing else starts and the program does not end', async () => {
  const { recovery } = await withFailingMigration().start()
  const hooks = { restartAfterRepair: vi.fn(), openPath: vi.fn(), quit: vi.fn() }
  const requests = databaseRecoveryRequests(recovery, hooks) as Record<string, (sender?: Sender) => unknown>
  const restoring = requests.restore?.()
  const repairing = requests.retryAndRestart?.()
  requests.exit?.()
  expect(requests.getState?.()).toMatchObject({ status: 'restoring' })
  await expect(repairing).rejects.toThrow('A database recovery action is already running.')
  expect(await restoring).toMatchObject({ status: 'restored' })
  expect(hooks.quit).not.toHaveBeenCalled()
  requests.exit?.()
  expect(hooks.quit).toHaveBeenCalled()
})
