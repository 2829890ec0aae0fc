/*
 * Runs whole starts on application folders filled with stores of various ages and owners, then
 * checks which projects are visible, what failed and which records remain. The first group covers
 * stores of earlier editions, the second an account's own store, the third a claimed store that
 * becomes the one database. Several tests start more than once, because a finished import must not
 * be repeated and an interrupted one must be resumed.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Sqlite, { type Database } from 'better-sqlite3'
import { describe, expect, test, vi } from 'vitest'
import { createSampleDocument, createSampleWindow } from '#schema/canvas/sample-canvas'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import {
  DatabaseMigrationRecoveryService,
  readDatabase,
  readJsonFile,
  unifiedDatabasePath,
  writeDatabase,
  writeJsonFile,
} from '../database-safety'
import { CanvasDocumentRepository, WorkspaceRepository } from '../db'
import { FIXTURE_TIME, insertRows } from '../db/migrations/migration-fixture'
import { addProjects, kill, makeStore, newApplicationData } from '../shell/test-data-start'
import { legacyWorkspaceOf } from './adopted-rows'
import { accountKeyForUser, ADOPTION_FILE, assetRootIn, CLAIM_FILE } from './earlier-folders'
import { importMarkerPath, readImportMarker } from './import-marker'

const CURRENT = '9999'
/**
 * The same hash that a start with user `mei` works out, so her store is found in the folder named
 * after it.
 */
const KEY = accountKeyForUser('mei')
const accountFolder = (root: string) => join(root, 'accounts', KEY)

/** A world with a picture, whose file lies in the folder's media. */
function addWorld(db: Database, id: string, folder: string, workspaceId = LOCAL_SHARED_WORKSPACE_ID): string {
  // Each folder gets a file of the same name, and each store the same blob hash and file id.
  // Stores filled this way therefore collide when they are merged.
  const path = join(assetRootIn(folder), 'portrait.png')
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, 'picture')
  const blob = { blob_hash: 'portrait' }
  insertRows(db, 'asset_blobs', [{ hash: 'portrait', kind: 'image' }])
  insertRows(db, 'asset_files', [{ ...blob, id: 'file', file_path: path, availability: 'available' }])
  insertRows(db, 'blob_workspace_refs', [{ ...blob, workspace_id: workspaceId, reference_type: 'world', reference_id: id }])
  insertRows(db, 'worlds', [{ id, workspace_id: workspaceId }])
  insertRows(db, 'world_shared_assets', [{ ...blob, id: `${id}-cover`, world_id: id, kind: 'image' }])
  insertRows(db, 'world_asset_image_versions', [
    { ...blob, id: `${id}-version`, world_id: id, entity_kind: 'character', entity_id: 'hero', source: 'generated' },
  ])
  return path
}

describe("an earlier edition's store", () => {
  test('takes the place of an unused one, whenever the start is killed, and is itself unchanged', async () => {
    const { userDataDir, earlierDir, start, afterEveryKill, query } = newApplicationData()
    makeStore(earlierDir, '0014', ['old']).close()
    // Read once the store is closed, so that the comparison of bytes at the end covers what the
    // starts do and not the setup.
    const before = readFileSync(unifiedDatabasePath(earlierDir))
    const unused = makeStore(userDataDir, CURRENT, [])
    // The store has no user rows, yet is not blank: this setting has to survive when the earlier
    // database takes its place.
    insertRows(unused, 'local_settings', [{ key: 'language', value_json: '"ja"' }])
    kill(unused)

    // The checks include a start of their own, so each interruption has to be recovered from by
    // the next start alone.
    await afterEveryKill(start, async () => {
      expect(await start()).toMatchObject({ projects: ['old'], failures: [] })
      expect(query(`SELECT value_json FROM local_settings WHERE key = 'language'`)).toEqual([['"ja"']])
      expect(readImportMarker(userDataDir)?.retained).toBe(true)
    })
    expect(readFileSync(unifiedDatabasePath(earlierDir)).equals(before)).toBe(true)
  })

  test('is added to a used one with its files, and never looked at again', async () => {
    const { userDataDir, earlierDir, start, query } = newApplicationData()
    // Both stores have a blob `portrait` and a file row `file`, but with different paths. The
    // merge may drop neither, so two paths are expected afterwards.
    const paths = Object.entries({ new: userDataDir, old: earlierDir }).map(([id, folder]) => {
      const db = makeStore(folder, CURRENT, [id])
      const path = addWorld(db, `${id}-world`, folder)
      if (id === 'new') db.exec(`UPDATE asset_files SET updated_at = '2025-01-01'`)
      db.close()
      return path
    })
    expect(await start()).toMatchObject({ projects: ['new', 'old'], failures: [] })
    expect(query('SELECT file_path FROM asset_files ORDER BY id').flat()).toEqual(paths)

    // From here on the earlier file is no database, so `old` can only come from what was imported
    // the first time.
    writeFileSync(unifiedDatabasePath(earlierDir), 'Damaged since.')
    expect(await start()).toMatchObject({ projects: ['new', 'old'], failures: [] })
  })

  test('is added with the last edits of its large canvases', async () => {
    const { userDataDir, earlierDir, start, databasePath } = newApplicationData()
    makeStore(userDataDir, CURRENT, ['new']).close()
    const earlier = makeStore(earlierDir, CURRENT, ['old'])
    const documents = new CanvasDocumentRepository(earlier)
    // The text has 1,200,000 characters. The edit below changes only the title, so the last state
    // is a small change upon a large document.
    const before = createSampleDocument([createSampleWindow({ id: 'novel', data: { text: 'Rain. '.repeat(200_000) } })])
    const edited = { ...before, title: 'Dusk' }
    documents.save('old', before)
    expect(documents.saveChanges('old', before, edited, 1)).toEqual(edited)
    earlier.close()
    await start()
    // The title `Dusk` and revision 2 prove that the saved change came along, and not just the
    // first save, which was revision 1.
    expect(readDatabase(databasePath, (db) => new CanvasDocumentRepository(db).getSnapshot('old'))).toEqual({
      document: edited,
      revision: 2,
    })
  })

  test('is never looked at again either when the start forgets its settled changes', async () => {
    const { userDataDir, earlierDir, start, query } = newApplicationData()
    makeStore(userDataDir, CURRENT, ['new']).close()
    const earlier = makeStore(earlierDir, CURRENT, ['old'])
    const change = { workspace_id: LOCAL_SHARED_WORKSPACE_ID, entity_type: 'project', entity_id: 'old', operation_type: 'upsert' }
    // Both operations concern the same project and are already synced. They differ only in id and
    // idempotency key.
    const operation = (id: string) => ({ ...change, id, payload_json: '{}', client_id: 'client', idempotency_key: id, status: 'synced' })
    insertRows(earlier, 'sync_operations', [operation('first'), operation('second')])
    earlier.close()
    expect(await start()).toMatchObject({ projects: ['new', 'old'], failures: [] })
    // The start has dropped `first`, so the database lacks a row that the earlier store still has.
    // The import must count as settled all the same, or the store would be examined at each start.
    expect(query('SELECT id FROM sync_operations')).toEqual([['second']])
    expect(readImportMarker(userDataDir)?.retained).toBe(true)
  })

  test('that has gone its own way from the same projects is neither merged nor recorded', async () => {
    const { userDataDir, earlierDir, start } = newApplicationData()
    makeStore(userDataDir, CURRENT, ['film']).close()
    // The same id with another name and date: neither side can be taken as a copy of the other.
    makeStore(earlierDir, CURRENT, ['film']).exec(`UPDATE projects SET name = 'Later', updated_at = '2025-01-01'`).close()
    expect(await start()).toMatchObject({ projects: ['film'], failures: [] })
    // No marker may claim an import that did not take place, even though the start reports no
    // failure.
    expect(readImportMarker(userDataDir)).toBeUndefined()
  })

  test('that is damaged or can not be added keeps nobody from what is here', async () => {
    const { userDataDir, earlierDir, start, query } = newApplicationData()
    makeStore(userDataDir, CURRENT, ['film']).close()
    // Foreign keys are off so that the project can point to a workspace that does not exist. The
    // store can be read, but adding it would break a reference.
    makeStore(earlierDir, CURRENT, ['old']).exec(`PRAGMA foreign_keys = OFF; UPDATE projects SET workspace_id = 'gone'`).close()
    expect(await start()).toMatchObject({ projects: ['film'], failures: [] })
    expect(query('SELECT id FROM projects')).toEqual([['film']])
    // The second case is a file that cannot even be opened as a database. Neither may stop the
    // start or touch `film`.
    writeFileSync(unifiedDatabasePath(earlierDir), 'Damaged. '.repeat(99))
    expect(await start()).toMatchObject({ projects: ['film'], failures: [] })
  })

  test('that its own program still writes is imported by the next start, or left as it was imported', async () => {
    const { databasePath, earlierDir, start } = newApplicationData()
    const earlier = makeStore(earlierDir, '0014', ['old'])
    // Adds a project right after the real backup has finished, as an older program still running
    // might. The spy is removed first, since the inner `backup` call would otherwise reach the spy
    // and not the real method.
    const backUp = vi.spyOn(Sqlite.prototype, 'backup').mockImplementationOnce(async function (this: Database, path) {
      backUp.mockRestore()
      const progress = await this.backup(path)
      addProjects(earlier, ['late'])
      return progress
    })
    expect((await start()).failures).toEqual([
      'Legacy database changed while it was being imported; close the older client before retrying.',
    ])
    // The failed import leaves no database behind, so the next start begins afresh and also finds
    // `late`.
    expect(existsSync(databasePath)).toBe(false)
    expect(await start()).toMatchObject({ projects: ['late', 'old'], failures: [] })

    const markerPath = importMarkerPath(dirname(databasePath))
    // JSON leaves out undefined values, so the marker looks as it does when a start ended before
    // the import was settled.
    writeJsonFile(markerPath, { ...readJsonFile(markerPath), retained: undefined })
    addProjects(earlier, ['later'])
    earlier.close()
    // `later` was written after the import, and is not fetched: what has been imported stays as it
    // was.
    expect((await start()).projects).toEqual(['late', 'old'])
  })

  test('gives its sign-in only once', async () => {
    const { userDataDir, earlierDir, start } = newApplicationData()
    mkdirSync(earlierDir)
    writeFileSync(join(earlierDir, 'auth-session.json'), '{}')
    await start()
    // To the next start this looks like a sign-out. The earlier folder still has its session file,
    // and only the receipt keeps it from being copied again.
    rmSync(join(userDataDir, 'auth-session.json'))
    await start()
    expect(existsSync(join(userDataDir, 'auth-session.json'))).toBe(false)
  })
})

describe("an account's store", () => {
  test('is imported for that account only, with its image history and its conversations', async () => {
    const { userDataDir, earlierDir, start, query } = newApplicationData()
    const db = makeStore(accountFolder(earlierDir), CURRENT, ['hers'])
    const path = addWorld(db, 'world', accountFolder(earlierDir))
    insertRows(db, 'local_settings', [{ key: 'active_project_id', value_json: '"hers"' }])
    const times = { created_at: 1, updated_at: 1 }
    const conversation = { id: 'talk', project_id: 'hers', owner_key: 'mei', title: 'Talk', engine: 'own', state_json: '{}' }
    insertRows(db, 'local_assistant_conversations', [{ ...conversation, ...times }])
    insertRows(db, 'local_assistant_events', [
      { conversation_id: 'talk', event_key: 'one', type: 'user', payload_json: '{}', created_at: 1 },
    ])
    db.close()

    expect(await start({ userId: 'mei' })).toMatchObject({ projects: ['hers'], failures: [] })
    // The three tables are joined without a condition, so a single result row means that each has
    // exactly one row. It also shows that the world has got its owner and that the picture's path
    // is unchanged.
    expect(query('SELECT owner_id, file_path, event_key FROM worlds, asset_files, local_assistant_events')).toEqual([['mei', path, 'one']])
    expect(query('SELECT id FROM world_asset_image_versions')).toEqual([['world-version']])
    expect(Object.keys(readJsonFile(join(userDataDir, 'retained-account-databases.json')) ?? {})).toHaveLength(1)
    // Without a signed-in user her project must not be visible, though it is now in the same
    // database.
    expect((await start()).projects).toEqual([])
  })

  test('with an id that is taken is not imported at all, and its account opens', async () => {
    const { userDataDir, start, query } = newApplicationData()
    makeStore(userDataDir, CURRENT, ['film']).close()
    // Only `film` clashes, while `hers` would fit. Taking over half a store is ruled out, so
    // `hers` has to stay out too.
    makeStore(accountFolder(userDataDir), '0014', ['film', 'hers']).close()
    expect(await start({ userId: 'mei' })).toMatchObject({ projects: ['film'], failures: [] })
    expect(query('SELECT id FROM projects')).toEqual([['film']])
  })
})

describe('a claimed store', () => {
  // The account's store lies in the current folder and the claim names it, so the next start
  // adopts it. A test that wants something to be saved and merged back makes the current database
  // itself.
  function withClaim(accountKey = KEY) {
    const data = newApplicationData()
    makeStore(accountFolder(data.userDataDir), CURRENT, ['hers', 'both']).close()
    writeJsonFile(join(data.userDataDir, CLAIM_FILE), { accountKey })
    return data
  }

  test('is adopted whenever the start is killed: what was shared is shared again, and each account sees its own', async () => {
    const { userDataDir, start, afterEveryKill } = withClaim()
    // `both` exists in the claimed store and here. After the adoption it is first hidden with the
    // account's rows, and has to be brought back for everybody.
    const db = makeStore(userDataDir, CURRENT, ['both', 'shared'])
    // This project belongs to Ken's own workspace and must not become shared when the saved
    // database is merged back.
    addProjects(db, ['his'], new WorkspaceRepository(db).ensurePersonal('ken').id)
    kill(db)
    await afterEveryKill(start, async () => {
      // With nobody signed in, `hers` and `his` are both absent: one waits in the hidden
      // workspace, the other is Ken's.
      expect(await start()).toMatchObject({ projects: ['both', 'shared'], failures: [] })
    })
    expect(await start({ userId: 'mei' })).toMatchObject({ projects: ['both', 'hers', 'shared'], failures: [] })
    // Ken sees the shared projects and his own, but not `hers`, even after that account has
    // received its rows.
    expect((await start({ userId: 'ken' })).projects).toEqual(['both', 'his', 'shared'])
  })

  test('is not adopted again over a record that can not be read, nor from outside the accounts', async () => {
    const { userDataDir, databasePath, start, query } = withClaim()
    await start()
    writeDatabase(databasePath, (db) => addProjects(db, ['since']))
    // `hers` and `both` came with the adopted store and are hidden until `mei` signs in, so only
    // the new project shows.
    expect((await start()).projects).toEqual(['since'])
    // An empty record is present but has no account key. It has to raise an error, because
    // treating it as absent would adopt the old store over `since`.
    writeFileSync(join(userDataDir, ADOPTION_FILE), '')
    expect((await start()).recovery.getState().failureStage).toBe('data_adoption')
    // All three are still there: `hers` and `both` from the adoption, and `since`, made after it.
    expect(query('SELECT count(*) FROM projects')).toEqual([[3]])

    // The key is refused by its form, before it is joined to a path, although the path would lead
    // back to an existing store.
    expect((await withClaim(`../accounts/${KEY}`).start()).failures).toEqual(['The account key is not a plain folder name.'])
  })

  test('is not adopted again when the record is gone, before its account has signed in or after', async () => {
    const { userDataDir, databasePath, start } = withClaim()
    makeStore(userDataDir, CURRENT, ['shared']).close()
    await start()
    writeDatabase(databasePath, (db) => addProjects(db, ['since']))
    // In the first round the hidden workspace shows that the store is already here. That start
    // signs `mei` in and gives her the rows, so in the second round only the recorded import can
    // show it.
    for (const _ of ['before', 'after']) {
      rmSync(join(userDataDir, ADOPTION_FILE))
      expect(await start({ userId: 'mei' })).toMatchObject({ projects: ['both', 'hers', 'shared', 'since'], failures: [] })
    }
  })

  test('gives back what a repeated quarantine has hidden', async () => {
    const { userDataDir, databasePath, start } = withClaim()
    await start()
    writeDatabase(databasePath, (db) => addProjects(db, ['since']))
    // Taken while `since` is still in the shared workspace, so the backup keeps what the next
    // statement overwrites.
    await new DatabaseMigrationRecoveryService({ userDataDir, appVersion: '0.9.0' }).ensureSafetyBackup()
    // Moves every project to the hidden workspace, `since` included, as a second quarantine would.
    writeDatabase(databasePath, (db) => db.prepare('UPDATE projects SET workspace_id = @id').run(legacyWorkspaceOf(KEY)))
    // Only `since` comes back. The account's own projects remain hidden, as nobody has signed in.
    expect(await start()).toMatchObject({ projects: ['since'], failures: [] })
  })

  test("finds files in the account's folder that an early adoption looked for in this one", async () => {
    const { userDataDir, start, query } = newApplicationData()
    const db = makeStore(userDataDir, CURRENT, [])
    const path = addWorld(db, 'world', accountFolder(userDataDir))
    // The row now points into the current folder, where no such file exists. The picture itself
    // lies in the account's folder.
    db.prepare('UPDATE asset_files SET file_path = ?').run(join(assetRootIn(userDataDir), 'portrait.png'))
    db.close()
    // The record has no `assetPathPolicy`, which is how the start can tell that the other folder
    // has not been considered yet.
    writeJsonFile(join(userDataDir, ADOPTION_FILE), { version: 1, accountKey: KEY, adoptedAt: FIXTURE_TIME })
    await start()
    expect(query(`SELECT file_path FROM asset_files WHERE id GLOB 'legacy_fallback_*'`)).toEqual([[path]])
    // The record is completed and not replaced: the policy is added and the time of adoption
    // stays.
    expect(readJsonFile(join(userDataDir, ADOPTION_FILE))).toMatchObject({ adoptedAt: FIXTURE_TIME, assetPathPolicy: 'multi_root_v1' })
  })
})
