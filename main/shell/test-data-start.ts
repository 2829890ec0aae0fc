import fs, { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { onTestFinished, vi } from 'vitest'
import { LOCAL_SHARED_WORKSPACE_ID } from '#schema/records/workspace'
import { copyFolder } from '../../scripts/copy-folder.mjs'
import { DatabaseMigrationRecoveryService, readDatabase, unifiedDatabasePath } from '../database-safety'
import { insertRows, openDatabaseAt } from '../db/migrations/migration-fixture'
import { earlierStores } from '../earlier-stores'
import { openData } from './open-data'
import type { Startup } from './start-desktop'

/** A user's application data: this edition's folder, and beside it an earlier one's. */
export function newApplicationData() {
  const root = newFolder()
  const userDataDir = join(root, 'data', 'TovanStudio')
  mkdirSync(userDataDir, { recursive: true })
  const databasePath = unifiedDatabasePath(userDataDir)
  for (const level of ['error', 'warn', 'info'] as const) vi.spyOn(console, level).mockImplementation(() => {})

  /** The data steps of a start, and the end of the program after them. */
  async function start({ appVersion = '1.0.0', userId = '' } = {}) {
    const recovery = new DatabaseMigrationRecoveryService({ userDataDir, appVersion })
    const failures: string[] = []
    const note = (_event: string, reason: unknown) => void failures.push(reason instanceof Error ? reason.message : JSON.stringify(reason))
    const signIn = userId ? { status: 'authenticated', user: { id: userId } } : { status: 'anonymous' }
    // The sample project and the voices are not what these starts are about.
    const phase = async (name: string, run: () => unknown) =>
      ['starter-project', 'default-voice-assets'].includes(name) ? undefined : run()
    const data = await openData({
      info: { userDataFolder: userDataDir, resourcesFolder: root },
      life: { beforeQuit: () => {} },
      logs: { startup: { phase, error: note, warn: note } },
      connectReports: () => {},
      services: {
        databaseRecovery: () => recovery,
        earlierStores,
        providerKeys: () => ({ adoptEnvProvidersForUnusableSecrets: async () => {} }),
        cloudAccount: () => ({ bootstrap: async () => signIn }),
      },
    } as unknown as Startup)
    const projects = data?.storeManager.store.projects.listProjects().map(({ id }) => id)
    data?.storeManager.close()
    return { recovery, failures, projects: projects?.sort() }
  }

  /** Leaves the folders as a kill before each move or removal of the work would have, and has them checked. */
  async function afterEveryKill(work: () => Promise<unknown>, check: () => Promise<void>): Promise<void> {
    const states = await captureStates(root, work)
    if (states.length < 3) throw new Error('The work was not seen moving files.')
    for (const state of states) {
      rmSync(root, { recursive: true })
      copyFolder(state, root)
      await check()
    }
  }

  const query = (sql: string) => readDatabase(databasePath, (db) => db.prepare(sql).raw().all())
  return { userDataDir, databasePath, earlierDir: join(root, 'data', 'Tovan.TV'), start, afterEveryKill, query }
}

/** A database of that schema in the folder. It is left open. */
export function makeStore(folder: string, version: string, projects: string[]): Database {
  mkdirSync(folder, { recursive: true })
  const db = openDatabaseAt(version, unifiedDatabasePath(folder))
  db.pragma('journal_mode = WAL')
  addProjects(db, projects)
  return db
}

export function addProjects(db: Database, ids: string[], workspaceId = LOCAL_SHARED_WORKSPACE_ID): void {
  const rows = ids.map((id) => ({ id, document_storage_key: id, workspace_id: workspaceId }))
  insertRows(db, 'projects', rows)
}

/** As a killed program leaves it: the newest rows lie in the log only. */
export function kill(db: Database): void {
  const files = [db.name, `${db.name}-wal`].map((path) => [path, fs.readFileSync(path)] as const)
  db.close()
  for (const [path, bytes] of files) fs.writeFileSync(path, bytes)
}

async function captureStates(root: string, work: () => Promise<unknown>): Promise<string[]> {
  const [store, states] = [newFolder(), [] as string[]]
  const original = { renameSync: fs.renameSync, rmSync: fs.rmSync }
  const capture = (path: fs.PathLike) => {
    if (!fs.existsSync(path) || String(path).endsWith('-shm')) return
    const state = join(store, String(states.length))
    copyFolder(root, state)
    states.push(state)
  }
  Object.assign(fs, {
    renameSync: (from: string, to: string) => (capture(from), original.renameSync(from, to)),
    rmSync: (path: string, options?: fs.RmOptions) => (capture(path), original.rmSync(path, options)),
  })
  syncBuiltinESMExports()
  await work().finally(() => {
    Object.assign(fs, original)
    syncBuiltinESMExports()
  })
  return states
}

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-data-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}
