/*
 * Fills in-memory test databases with the rows that project tests start from. No workspace is
 * inserted, because the migrated database already has the shared one. The opener uses the exported
 * insert for its own project, so a test can add more in the same way.
 */
import type { Database } from 'better-sqlite3'
import { openTestDatabase } from './test-database'

export const TEST_WORKSPACE_ID = 'workspace_local_shared'

/** A migrated database with the world "world_1" and the project "project_1" in the machine's shared workspace. */
export function openTestProject(): Database {
  const db = openTestDatabase()
  insertTestProject(db, 'project_1')
  db.prepare('INSERT INTO worlds (id, workspace_id, name, created_at, updated_at) VALUES (?, ?, ?, ?, ?)').run(
    'world_1',
    TEST_WORKSPACE_ID,
    '月港',
    '2024-05-01T08:00:00.000Z',
    '2024-05-01T08:00:00.000Z',
  )
  return db
}

/**
 * The id is also the name and the end of the document storage key, so different ids never share
 * either.
 */
export function insertTestProject(db: Database, id: string, workspaceId = TEST_WORKSPACE_ID): void {
  db.prepare(
    `INSERT INTO projects (id, workspace_id, name, document_storage_key, created_at, updated_at)
    VALUES (@id, @workspaceId, @id, 'tovan-studio-project-document:' || @id, @time, @time)`,
  ).run({ id, workspaceId, time: '2024-05-01T08:00:00.000Z' })
}
