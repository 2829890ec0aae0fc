import type { Database } from 'better-sqlite3'
import { timestamp } from '../db'

/** What an account's store holds under keys that stay as they are, each table after those that it refers to. */
export const ACCOUNT_CONTENT_TABLES = [
  'asset_blobs',
  'projects',
  'canvas_documents',
  'worlds',
  'characters',
  'character_assets',
  'scenes',
  'scene_assets',
  'props',
  'prop_assets',
  'world_shared_assets',
  'world_asset_image_versions',
  'shows',
  'episodes',
  'shots',
  'script_shot_links',
  'world_draft_assets',
  'world_asset_generation_states',
  'world_asset_revision_snapshots',
  'local_generation_tasks',
  'cloud_asset_bindings',
  'provider_character_bindings',
  'provider_asset_bindings',
  'personal_world_forks',
  'local_entities',
  'local_outbox',
  'sync_cursors',
  'conflict_records',
  'local_skill_packages',
  'local_skill_ab_tests',
  'local_skill_runs',
  'local_shot_module_plans',
  'local_shot_take_reviews',
]

/** Their rows have an id and belong to a workspace. */
export const scopedTables = [
  'projects',
  'worlds',
  'local_generation_tasks',
  'sync_operations',
  'sync_conflicts',
  'local_skill_ab_tests',
  'local_skill_runs',
]

export const SYNC_STATE = 'workspace_entity_sync_state'

/** Columns and the expressions that they are set to, beside the workspace, by table. */
export type Ownership = Record<string, Record<string, string>>

const ACTOR = { actor_type: `'user'`, actor_id: '@userId', billing_owner_id: 'coalesce(billing_owner_id, @userId)' }

/** Makes rows those of `@userId`. */
export const OWNED_BY_USER: Ownership = { worlds: { owner_id: '@userId' }, local_generation_tasks: ACTOR, sync_operations: ACTOR }

export const activeProjectKey = (userId: string) => `active_project_id:${userId}`

/** The oldest stores knew one user only. */
export function readActiveProject(db: Database, schema: string, userId: string): string | undefined {
  const read = db.prepare<[string], string>(`SELECT value_json FROM ${schema}.local_settings WHERE key = ?`).pluck()
  return read.get(activeProjectKey(userId)) ?? read.get('active_project_id')
}

export function writeSetting(db: Database, key: string, valueJson: string): void {
  db.prepare('INSERT OR REPLACE INTO main.local_settings (key, value_json, updated_at) VALUES (?, ?, ?)').run(key, valueJson, timestamp())
}

/** Once this is true, all that the account had is in the one store. */
export function hasImportedAccount(db: Database, accountKey: string): boolean {
  return db.prepare('SELECT 1 FROM main.legacy_account_store_imports WHERE account_key = ?').get(accountKey) !== undefined
}

export function recordImportedAccount(
  db: Database,
  record: { accountKey: string; userId: string; sourceDatabasePath: string; sourceSnapshotSha256?: string },
): void {
  db.prepare(
    `INSERT INTO main.legacy_account_store_imports (account_key, user_id, source_database_path, imported_at, source_snapshot_sha256)
      VALUES (?, ?, ?, ?, ?) ON CONFLICT (account_key) DO NOTHING`,
  ).run(record.accountKey, record.userId, record.sourceDatabasePath, timestamp(), record.sourceSnapshotSha256 ?? null)
}
