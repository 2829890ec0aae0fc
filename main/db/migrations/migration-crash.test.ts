/*
 * Kills a child process in the middle of a migration and checks that the database recovers. Vite
 * bundles the migration runner once for all cases; each case builds a file at 0013, lets the child
 * migrate it until it dies, looks at the file through a plain connection and then finishes the
 * migrations with openDatabase. The order matters, because openDatabase would hide the state that
 * the crash left.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import Database from 'better-sqlite3'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { insertRows, openDatabaseAt } from './migration-fixture'
import { readMigrationRecords } from './migration-records'
import { openDatabase } from '../open-database'

// Inside the checkout, where the child finds the native SQLite package.
const bundle = resolve('dist/migration-crash')
const folder = mkdtempSync(join(tmpdir(), 'tovan-crash-'))

// The child is plain Node, which can't resolve the import.meta.glob of the catalogue; Vite
// replaces it with the SQL texts.
beforeAll(() =>
  build({
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true, external: ['better-sqlite3'] },
    build: { ssr: 'main/db/migrations/migration-runner.ts', outDir: bundle },
  }),
)

afterAll(() => {
  rmSync(bundle, { recursive: true })
  rmSync(folder, { recursive: true })
})

/** Dies by SIGKILL before the last step of the given migration. The tiny cache makes SQLite write to the file meanwhile. */
const CHILD = `
  import Database from 'better-sqlite3'
  const [path, runner, marker] = process.argv.slice(1)
  const db = new Database(path)
  db.pragma('foreign_keys = ON')
  db.pragma('cache_size = 2')
  const exec = db.exec.bind(db)
  db.exec = (sql) => {
    if (!sql.includes(marker)) return exec(sql)
    exec(sql.slice(0, sql.lastIndexOf('\\n\\n')))
    process.kill(process.pid, 'SIGKILL')
  }
  const { runMigrations } = await import(runner)
  runMigrations(db)
`

/**
 * The child dies at the first SQL text that contains the marker, so no earlier migration after
 * 0013 may contain it.
 */
const CASES = [
  { killed: '0014', marker: 'ALTER TABLE workspaces RENAME' },
  { killed: '0021', marker: 'CREATE TABLE world_asset_image_versions' },
  { killed: '0028', marker: 'CREATE TEMP TABLE kept_take_reviews' },
]
for (const { killed, marker } of CASES) {
  test(`a file whose migration ${killed} was killed half way opens as it was before it, and is finished`, () => {
    const path = join(folder, `${killed}.sqlite3`)
    const old = openDatabaseAt('0013', path)
    // Enough rows to outgrow a cache of two pages, so that unfinished changes reach the file.
    const ids = Array.from({ length: 200 }, (_, index) => `id-${index}`)
    insertRows(old, 'asset_blobs', [{ hash: 'b', kind: 'image' }])
    insertRows(old, 'worlds', [{ id: 'w' }])
    insertRows(
      old,
      'characters',
      ids.map((id) => ({ id, world_id: 'w', primary_sheet_blob_hash: 'b' })),
    )
    insertRows(
      old,
      'local_generation_tasks',
      ids.map((id) => ({ id, kind: 'image', status: 'completed' })),
    )
    old.close()

    // A file URL, because import() doesn't take a Windows path with a drive letter.
    const runner = pathToFileURL(join(bundle, 'migration-runner.js')).href
    // With -e there is no script path in argv, so the child's own arguments begin at index 1.
    const child = spawnSync(process.execPath, ['--input-type=module', '-e', CHILD, path, runner, marker], { encoding: 'utf8' })
    // Windows has no signals and reports null, so there the empty stderr is what rules out a child
    // that ended by an error.
    expect([child.signal, child.stderr]).toEqual([process.platform === 'win32' ? null : 'SIGKILL', ''])
    // A journal left behind shows that the transaction was still open; a commit would have removed
    // it.
    expect(existsSync(`${path}-journal`)).toBe(true)

    const interrupted = new Database(path)
    // Reading makes SQLite roll the journal back. For '0014' the last record must then be 14 - 1 =
    // 13, padded to '0013'.
    expect(readMigrationRecords(interrupted).at(-1)?.version).toBe(String(Number(killed) - 1).padStart(4, '0'))
    expect(interrupted.pragma('integrity_check', { simple: true })).toBe('ok')
    interrupted.close()

    const db = openDatabase(path)
    expect(db.prepare('SELECT count(*) FROM local_generation_tasks').pluck().get()).toBe(200)
    // One current version for each of the 200 characters, although all of them name the same blob.
    expect(db.prepare('SELECT count(*) FROM world_asset_image_versions WHERE is_current = 1').pluck().get()).toBe(200)
    db.close()
  })
}
