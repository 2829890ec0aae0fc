/*
 * Checks what the finished schema itself enforces, by writing rows and watching SQLite refuse,
 * keep or remove them. Each test calls studio for a database of its own, filled with the parent
 * rows that the cases point to. The constants after it are valid sample rows, which the cases copy
 * with a few fields changed, so that a refusal can be traced to the change. One loop runs the
 * table of cases; two further tests cover deletion and the assistant's journal.
 */
import type { Database } from 'better-sqlite3'
import { expect, test } from 'vitest'
import { insertRows } from './migration-fixture'
import { openTestDatabase } from '../test-database'

/**
 * Taken from the helper's own signature, so the cases follow it if it changes.
 */
type Rows = Parameters<typeof insertRows>[2]

const SHARED = 'workspace_local_shared'
const PROJECT = { document_storage_key: 'k', workspace_id: SHARED }

/** One row of everything that the cases refer to. */
function studio(): Database {
  // Inserts run from parent to child: the project before its episode, the episode before its
  // shots.
  const db = openTestDatabase()
  insertRows(db, 'projects', [{ ...PROJECT, id: 'p' }])
  insertRows(db, 'asset_blobs', [{ hash: 'b', kind: 'image' }])
  // The second world is the target in the fork cases, where a world may not be a fork of itself.
  insertRows(db, 'worlds', [
    { id: 'w', workspace_id: SHARED },
    { id: 'copy', workspace_id: SHARED },
  ])
  insertRows(db, 'characters', [{ id: 'c', world_id: 'w' }])
  insertRows(db, 'episodes', [{ id: 'e', project_id: 'p' }])
  // Two shots are needed to show that a script shot or a task already used for s1 can't be used
  // again for s2.
  insertRows(db, 'shots', [
    { id: 's1', episode_id: 'e' },
    { id: 's2', episode_id: 'e' },
  ])
  insertRows(db, 'local_generation_tasks', [{ id: 't', kind: 'video', status: 'completed' }])
  insertRows(db, 'local_assistant_conversations', [
    { id: 'talk', project_id: 'p', owner_key: 'anonymous', title: '', engine: 'e', state_json: '{}' },
  ])
  return db
}

/**
 * An owner may have one personal workspace that isn't deleted: `deleted` stands beside `mine`, but
 * `second` is refused. The kind decides about the owner: personal needs one, local_shared may have
 * none.
 */
const personal = { id: 'mine', kind: 'personal', owner_id: 'u' }
/**
 * One version per window may be current, so m3 with run:3 fails only for its is_current. Repeating
 * run:1 fails even under a new id.
 */
const media = {
  id: 'm1',
  project_id: 'p',
  window_id: 'n',
  media_kind: 'image',
  blob_hash: 'b',
  source: 'generated',
  generation_key: 'run:1',
}
/**
 * A second version of the same picture without a generation_prompt is refused, and so is a second
 * current one, even when its prompt differs.
 */
const image = { id: 'i1', world_id: 'w', entity_kind: 'character', entity_id: 'c', blob_hash: 'b', source: 'generated' }
/**
 * Another status or a world makes the draft a different one, as d2 and d3 show; d4 differs from d1
 * only in its id and is refused.
 */
const draft = { id: 'd1', project_id: 'p', target_kind: 'prop', blob_hash: 'b', source_node_id: 'n' }
/**
 * Titles are compared without regard to case within a project, and deleted shows don't count:
 * `pilot` passes as deleted, `PILOT` clashes with `Pilot`.
 */
const show = { id: 'show1', project_id: 'p', title: 'Pilot' }
/**
 * Unique in both directions: s1 can't take a second script shot, and script shot 1 can't go to s2.
 */
const link = { episode_id: 'e', shot_id: 's1', source_script_window_id: 'n', source_script_shot_id: '1' }
/**
 * 100 is still a valid score, while 100.5 and -1 are not. Bad values are tried on an empty table,
 * where r1 can't clash with itself. In the other case r2 fails because task t has been reviewed
 * already.
 */
const review = {
  id: 'r1',
  shot_id: 's1',
  task_id: 't',
  verdict: 'keep',
  evidence_source: 'user_reported',
  evidence: '',
  scores_json: '{}',
  weighted_score: 100,
  next_action: '',
}
const run = { id: 'run', skill_id: 's', skill_version: '1', workspace_id: SHARED, project_id: 'p', variant: 'skill', status: 'degraded' }
/**
 * o2 has a new id but repeats the idempotency key, so the same operation can't be queued twice.
 */
const operation = {
  id: 'o1',
  workspace_id: SHARED,
  entity_type: 'world',
  entity_id: 'w',
  operation_type: 'upsert',
  client_id: 'c',
  idempotency_key: 'k',
}
/**
 * The hash may be null, but otherwise needs 64 characters in lower case: 63 are refused, and so
 * are 64 capitals.
 */
const imported = { account_key: 'a', user_id: 'u', source_database_path: 'x', imported_at: 'x', source_snapshot_sha256: 'a'.repeat(64) }

/** Per table: rows that stand beside each other, then rows that may not join them. */
const CASES: { table: string; accepted: Rows; refused: Rows }[] = [
  {
    table: 'workspaces',
    accepted: [personal, { ...personal, id: 'deleted', deleted_at: 'x' }, { ...personal, id: 'theirs', owner_id: 'v' }],
    refused: [
      { ...personal, id: 'second' },
      { id: 'x', kind: 'personal' },
      { id: 'x', kind: 'local_shared', owner_id: 'u' },
      { id: 'x', kind: 'team' },
    ],
  },
  {
    table: 'canvas_media_versions',
    accepted: [
      { ...media, is_current: 1 },
      { ...media, id: 'm2', generation_key: 'run:2' },
    ],
    refused: [
      { ...media, id: 'm3', generation_key: 'run:3', is_current: 1 },
      { ...media, id: 'm3' },
    ],
  },
  {
    table: 'world_asset_image_versions',
    accepted: [
      { ...image, is_current: 1 },
      { ...image, id: 'i2', generation_prompt: '' },
    ],
    refused: [
      { ...image, id: 'i3' },
      { ...image, id: 'i3', generation_prompt: 'x', is_current: 1 },
    ],
  },
  {
    table: 'world_draft_assets',
    accepted: [draft, { ...draft, id: 'd2', status: 'dismissed' }, { ...draft, id: 'd3', world_id: 'w' }],
    refused: [{ ...draft, id: 'd4' }],
  },
  {
    table: 'personal_world_forks',
    accepted: [{ owner_id: 'u', source_world_id: 'w', target_world_id: 'copy' }],
    refused: [
      { owner_id: 'u', source_world_id: 'w', target_world_id: 'w' },
      { owner_id: 'v', source_world_id: 'w', target_world_id: 'copy' },
    ],
  },
  {
    table: 'shows',
    accepted: [show, { ...show, id: 'show2', title: 'pilot', deleted_at: 'x' }],
    refused: [{ ...show, id: 'show3', title: 'PILOT' }],
  },
  {
    table: 'script_shot_links',
    accepted: [link],
    refused: [
      { ...link, source_script_shot_id: '2' },
      { ...link, shot_id: 's2' },
    ],
  },
  {
    table: 'local_shot_take_reviews',
    accepted: [],
    refused: [
      { ...review, weighted_score: 100.5 },
      { ...review, weighted_score: -1 },
      { ...review, verdict: 'maybe' },
    ],
  },
  { table: 'local_shot_take_reviews', accepted: [review], refused: [{ ...review, id: 'r2', shot_id: 's2' }] },
  {
    table: 'local_generation_tasks',
    accepted: [{ id: 't2', kind: 'prompt', status: 'queued' }],
    refused: [{ id: 't3', kind: 'audio', status: 'queued' }],
  },
  { table: 'sync_operations', accepted: [operation], refused: [{ ...operation, id: 'o2' }] },
  { table: 'local_skill_runs', accepted: [run], refused: [{ ...run, id: 'run2', variant: 'other' }] },
  {
    table: 'characters',
    accepted: [{ id: 'c2', world_id: 'w', gender: 'female' }],
    refused: [{ id: 'c3', world_id: 'w', gender: 'other' }],
  },
  {
    table: 'legacy_account_store_imports',
    accepted: [imported, { ...imported, account_key: 'b', source_snapshot_sha256: null }],
    refused: [
      { ...imported, account_key: 'c', source_snapshot_sha256: 'a'.repeat(63) },
      { ...imported, account_key: 'c', source_snapshot_sha256: 'A'.repeat(64) },
    ],
  },
]
for (const { table, accepted, refused } of CASES) {
  test(`${table} refuses ${refused.length} kinds of rows`, () => {
    const db = studio()
    // All accepted rows go into one database, so they must be valid beside each other and not just
    // alone.
    insertRows(db, table, accepted)
    // Tried one at a time, and a refused row leaves nothing behind for the next. The pattern
    // leaves out FOREIGN KEY and NOT NULL failures, which would mean that the row was refused for
    // another reason than the one under test.
    for (const row of refused) expect(() => insertRows(db, table, [row]), JSON.stringify(row)).toThrow(/^(UNIQUE|CHECK) constraint failed/)
  })
}

test('media that something shows cannot be deleted, and the rest of its records go with it', () => {
  const db = studio()
  insertRows(db, 'asset_files', [{ id: 'f', blob_hash: 'b', file_path: 'x', availability: 'available' }])
  insertRows(db, 'blob_workspace_refs', [{ blob_hash: 'b', workspace_id: SHARED, reference_type: 't', reference_id: 'i' }])
  insertRows(db, 'world_asset_image_versions', [image])
  const remove = () => db.prepare("DELETE FROM asset_blobs WHERE hash = 'b'").run()
  // Only the image version holds the blob back. The file and the workspace reference exist too,
  // but they go along with it, as the second attempt shows.
  expect(remove).toThrow('FOREIGN KEY')
  db.prepare('DELETE FROM world_asset_image_versions').run()
  remove()
  expect(db.prepare('SELECT id FROM asset_files UNION ALL SELECT reference_id FROM blob_workspace_refs').all()).toEqual([])
})

test('the journal of a conversation can only grow, and goes with the conversation', () => {
  const db = studio()
  // A row trigger fires only for rows that exist, so the updates below would pass unnoticed on
  // empty tables.
  insertRows(db, 'local_assistant_events', [{ conversation_id: 'talk', event_key: 'k', type: 't', payload_json: '{}' }])
  insertRows(db, 'local_assistant_evidence', [{ conversation_id: 'talk', id: 'e', payload_json: '{}' }])
  insertRows(db, 'local_assistant_selections', [{ project_id: 'p', owner_key: 'anonymous', conversation_id: 'talk' }])
  expect(() => db.exec("UPDATE local_assistant_events SET type = 'x'")).toThrow('Assistant events are append-only')
  expect(() => db.exec("UPDATE local_assistant_evidence SET id = 'x'")).toThrow('Assistant evidence is immutable')
  db.prepare('DELETE FROM local_assistant_conversations').run()
  expect(db.prepare('SELECT type FROM local_assistant_events UNION ALL SELECT id FROM local_assistant_evidence').all()).toEqual([])
  // The selection outlives its conversation: the row stays and only its reference becomes null,
  // unlike the events and the evidence, which are deleted.
  expect(db.prepare('SELECT conversation_id FROM local_assistant_selections').all()).toEqual([{ conversation_id: null }])
})
