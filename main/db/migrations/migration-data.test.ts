import type { Database } from 'better-sqlite3'
import { expect, test } from 'vitest'
import { insertRows, migrateTo, openDatabaseAt } from './migration-fixture'

const day = (number: number) => `2024-02-0${number}T00:00:00.000Z`

function rows(db: Database, sql: string): unknown[] {
  return db.prepare(sql).raw().all()
}

/** What a project's canvas holds, in the order of its nodes. */
function canvas(db: Database, projectId: string, windows: unknown, updated_at = day(1)): void {
  const document_json = typeof windows === 'string' ? windows : JSON.stringify({ windows })
  insertRows(db, 'canvas_documents', [{ project_id: projectId, document_json, updated_at }])
}

function blobs(db: Database, sources: Record<string, unknown>): void {
  for (const [hash, source] of Object.entries(sources)) {
    const generation_source_json = typeof source === 'string' ? source : JSON.stringify(source)
    insertRows(db, 'asset_blobs', [{ hash, kind: 'image', generation_source_json }])
  }
}

function projects(db: Database, ids: string[], fields = {}): void {
  const table = db.prepare("SELECT name FROM sqlite_schema WHERE name = 'projects'").pluck().get() ?? 'workspaces'
  insertRows(
    db,
    table as string,
    ids.map((id) => ({ id, document_storage_key: id, ...fields })),
  )
}

const BROKEN_CANVASES = {
  unreadable: '{"windows": [',
  'without nodes': '{}',
  'with an object of nodes': '{"windows": {"a": {"type": "world-asset"}}}',
  'with entries that are not nodes': '{"windows": ["world-asset", 7, null, [], {"type": "image-generation", "data": "text"}]}',
}

test('keeps the newest active draft of a canvas node', () => {
  const db = openDatabaseAt('0004')
  blobs(db, { b: {} })
  projects(db, ['p1', 'p2'])
  const draft = { project_id: 'p1', target_kind: 'character', blob_hash: 'b', source_node_id: 'n' }
  insertRows(db, 'world_draft_assets', [
    { ...draft, id: 'tie-a' },
    { ...draft, id: 'tie-b' },
    { ...draft, id: 'older by creation', created_at: day(1), updated_at: day(2), project_id: 'p2' },
    { ...draft, id: 'newest', created_at: day(2), updated_at: day(2), project_id: 'p2' },
    { ...draft, id: 'changed earlier', created_at: day(3), updated_at: day(1), project_id: 'p2' },
    { ...draft, id: 'without project', project_id: null, updated_at: day(1) },
    { ...draft, id: 'without project, newer', project_id: null, updated_at: day(2) },
    { ...draft, id: 'deleted', deleted_at: day(9), updated_at: day(9) },
    { ...draft, id: 'promoted', status: 'promoted', updated_at: day(9) },
    { ...draft, id: 'no node 1', source_node_id: null },
    { ...draft, id: 'no node 2', source_node_id: null },
  ])
  migrateTo(db, '0005')
  expect(db.prepare("SELECT id FROM world_draft_assets WHERE status = 'dismissed' ORDER BY id").pluck().all()).toEqual([
    'changed earlier',
    'older by creation',
    'tie-a',
    'without project',
  ])
  expect(() => insertRows(db, 'world_draft_assets', [{ ...draft, id: 'new' }])).toThrow('UNIQUE')
})

test('takes the latest generation state of each world asset from the canvases', () => {
  const db = openDatabaseAt('0008')
  const node = (id: string, entityId: string, imageGeneration: unknown, entityType = 'character') => ({
    id,
    type: 'world-asset',
    data: { worldId: 'w', entityType, entityId, imageGeneration },
  })
  projects(db, ['p1', 'p2', ...Object.keys(BROKEN_CANVASES)])
  canvas(db, 'p1', [
    node('queued early', 'hero', { queuedAt: day(1), status: 'running' }),
    node('queued late', 'hero', { queuedAt: day(3), status: 'queued', note: '"quoted"' }),
    node('not an object', 'villain', 'running'),
    node('started late', 'thief', { startedAt: day(4) }),
    node('unknown kind', 'x', {}, 'shared'),
    { ...node('another type', 'x', {}), type: 'text' },
    node('not bound', null as unknown as string, {}),
  ])
  canvas(
    db,
    'p2',
    [node('started', 'hero', { startedAt: day(2) }), node('untimed', 'thief', {}), node('by document', 'inn', {}, 'scene')],
    day(2),
  )
  for (const [id, text] of Object.entries(BROKEN_CANVASES)) canvas(db, id, text)
  migrateTo(db, '0009')
  expect(rows(db, 'SELECT * FROM world_asset_generation_states ORDER BY entity_id')).toEqual([
    ['w', 'character', 'hero', 'p1', 'queued late', `{"queuedAt":"${day(3)}","status":"queued","note":"\\"quoted\\""}`, day(1)],
    ['w', 'scene', 'inn', 'p2', 'by document', '{}', day(2)],
    ['w', 'character', 'thief', 'p1', 'started late', `{"startedAt":"${day(4)}"}`, day(1)],
  ])
})

test('gathers the episodes of a project in one show of its world', () => {
  const db = openDatabaseAt('0009')
  insertRows(db, 'worlds', [{ id: 'w' }])
  projects(db, ['with world', 'only deleted episodes'], { active_world_id: 'w' })
  projects(db, ['without world'])
  projects(db, ['world gone'], { active_world_id: 'gone' })
  insertRows(db, 'episodes', [
    { id: 'e1', project_id: 'with world', created_at: day(2), updated_at: day(2) },
    { id: 'e2', project_id: 'with world', created_at: day(3), updated_at: day(5) },
    { id: 'e3', project_id: 'with world', created_at: day(1), updated_at: day(9), deleted_at: day(9) },
    { id: 'e4', project_id: 'only deleted episodes', deleted_at: day(9) },
    { id: 'e5', project_id: 'without world' },
    { id: 'e6', project_id: 'world gone' },
  ])
  migrateTo(db, '0010')
  expect(rows(db, 'SELECT id, world_id, title, format_json, revision, created_at, updated_at FROM shows')).toEqual([
    ['show_legacy_with world', 'w', 'Name', '{}', 1, day(2), day(5)],
  ])
  expect(rows(db, 'SELECT id FROM episodes WHERE show_id IS NOT NULL ORDER BY id')).toEqual([['e1'], ['e2'], ['e3']])
})

test('records which images and voices the assets show at their present revision', () => {
  const db = openDatabaseAt('0009')
  blobs(db, { sheet: {}, view: {}, old: {}, voice: {} })
  insertRows(db, 'worlds', [{ id: 'w' }])
  const voice = (sampleBlobHash: string) => JSON.stringify({ sampleBlobHash, sampleFileName: 'a.mp3' })
  insertRows(db, 'characters', [
    { id: 'hero', world_id: 'w', revision: 4, voice_profile_json: voice('voice'), updated_at: day(3) },
    { id: 'villain', world_id: 'w', voice_profile_json: voice('gone') },
    { id: 'extra', world_id: 'w', voice_profile_json: 'not JSON' },
  ])
  insertRows(db, 'scenes', [{ id: 'inn', world_id: 'w', revision: 2, deleted_at: day(1) }])
  insertRows(db, 'character_assets', [
    { id: 'a1', character_id: 'hero', role: 'character_sheet', blob_hash: 'sheet', label: 'Sheet' },
    { id: 'a2', character_id: 'hero', role: 'pose', blob_hash: 'old', deleted_at: day(1) },
  ])
  insertRows(db, 'scene_assets', [{ id: 'a3', scene_id: 'inn', role: null, blob_hash: 'view', created_at: day(2) }])
  migrateTo(db, '0010')
  expect(rows(db, 'SELECT * FROM world_asset_revision_snapshots ORDER BY asset_role')).toEqual([
    ['character', 'hero', 4, 'character_sheet', 'sheet', 'Sheet', '2024-01-01T00:00:00.000Z'],
    ['scene', 'inn', 2, 'reference', 'view', null, day(2)],
    ['character', 'hero', 4, 'voice_profile', 'voice', 'a.mp3', day(3)],
  ])
})

test('moves everything into the shared workspace and keeps its media reachable', () => {
  const db = openDatabaseAt('0013')
  blobs(db, { sheet: {}, shared: {}, draft: {}, loose: 'not JSON', missing: {}, elsewhere: { workspaceId: 'workspace_other' } })
  projects(db, ['p'])
  insertRows(db, 'canvas_documents', [{ project_id: 'p', document_json: '{}' }])
  insertRows(db, 'worlds', [{ id: 'w' }])
  insertRows(db, 'characters', [{ id: 'hero', world_id: 'w' }])
  insertRows(db, 'character_assets', [
    { id: 'a1', character_id: 'hero', role: 'character_sheet', blob_hash: 'sheet', created_at: day(1) },
    { id: 'a2', character_id: 'hero', role: 'pose', blob_hash: 'missing', deleted_at: day(1) },
  ])
  insertRows(db, 'world_shared_assets', [{ id: 's', world_id: 'w', kind: 'style', blob_hash: 'shared', created_at: day(2) }])
  insertRows(db, 'world_draft_assets', [
    { id: 'd1', project_id: 'p', target_kind: 'prop', blob_hash: 'draft', created_at: day(3) },
    { id: 'd2', target_kind: 'prop', blob_hash: 'draft' },
  ])
  const file = { file_path: 'x', availability: 'available' }
  insertRows(db, 'asset_files', [
    { ...file, id: 'f1', blob_hash: 'loose' },
    { ...file, id: 'f2', blob_hash: 'loose' },
    { ...file, id: 'f3', blob_hash: 'elsewhere' },
    { ...file, id: 'f4', blob_hash: 'missing', availability: 'missing' },
  ])
  insertRows(db, 'local_generation_tasks', [{ id: 't', kind: 'image', status: 'completed' }])
  migrateTo(db, '0014')

  expect(rows(db, 'SELECT id, kind, owner_id, team_id, name, sync_mode, sync_status FROM workspaces')).toEqual([
    ['workspace_local_shared', 'local_shared', null, null, 'Local', 'local_only', 'local'],
  ])
  expect(db.prepare('SELECT created_at FROM workspaces').pluck().get()).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/)
  expect(
    rows(
      db,
      'SELECT workspace_id FROM projects UNION ALL SELECT workspace_id FROM worlds UNION ALL SELECT workspace_id FROM local_generation_tasks',
    ),
  ).toEqual(Array(3).fill(['workspace_local_shared']))
  expect(rows(db, 'SELECT reference_type, reference_id, blob_hash, created_at FROM blob_workspace_refs ORDER BY 1, 2')).toEqual([
    ['character_asset', 'a1', 'sheet', day(1)],
    ['draft_asset', 'd1', 'draft', day(3)],
    ['generated_asset', 'elsewhere', 'elsewhere', '2024-01-01T00:00:00.000Z'],
    ['generated_asset', 'loose', 'loose', '2024-01-01T00:00:00.000Z'],
    ['world_shared_asset', 's', 'shared', day(2)],
  ])
  db.prepare('DELETE FROM projects').run()
  expect(rows(db, 'SELECT * FROM canvas_documents')).toEqual([])
})

test('keeps skill tests, their runs and the link between them when more test results become possible', () => {
  const db = openDatabaseAt('0016')
  projects(db, ['p'])
  const scope = { workspace_id: 'workspace_local_shared', project_id: 'p', skill_id: 's', skill_version: '1' }
  insertRows(db, 'local_skill_ab_tests', [
    { ...scope, id: 'ab', title: 'Test', baseline_run_id: 'r1', skill_run_id: 'r2', status: 'completed', completed_at: day(1) },
  ])
  insertRows(db, 'local_skill_runs', [
    { ...scope, id: 'r1', ab_test_id: 'ab', variant: 'baseline', status: 'degraded', notes_json: '["n"]' },
  ])
  const before = rows(db, 'SELECT * FROM local_skill_runs')
  migrateTo(db, '0017')
  expect(rows(db, 'SELECT * FROM local_skill_runs')).toEqual(before)
  expect(rows(db, 'SELECT id, status, status_reason, completed_at FROM local_skill_ab_tests')).toEqual([['ab', 'completed', null, day(1)]])
  db.prepare("UPDATE local_skill_ab_tests SET status = 'blocked'").run()
  db.prepare('DELETE FROM local_skill_ab_tests').run()
  expect(rows(db, 'SELECT id, ab_test_id FROM local_skill_runs')).toEqual([['r1', null]])
})

test('begins the image history of world assets with the images that are on record', () => {
  const db = openDatabaseAt('0020')
  blobs(db, {
    first: { prompt: 'A hero', providerPrompt: 'unused' },
    second: { providerPrompt: 'A later hero' },
    import: { source: 'local_import', prompt: 'unused' },
    unreadable: 'not JSON',
  })
  insertRows(db, 'worlds', [{ id: 'w' }])
  insertRows(db, 'characters', [
    { id: 'hero', world_id: 'w', primary_sheet_blob_hash: 'second' },
    { id: 'unrecorded', world_id: 'w', primary_sheet_blob_hash: 'import', updated_at: day(5) },
    { id: 'deleted', world_id: 'w', primary_sheet_blob_hash: 'first', deleted_at: day(1) },
  ])
  insertRows(db, 'scenes', [{ id: 'inn', world_id: 'w' }])
  insertRows(db, 'scene_assets', [
    { id: 'a1', scene_id: 'inn', role: null, blob_hash: 'unreadable', created_at: day(3) },
    { id: 'a2', scene_id: 'inn', role: 'scene_ref', blob_hash: 'first', created_at: day(2) },
    { id: 'a3', scene_id: 'inn', role: 'map', blob_hash: 'second', created_at: day(4) },
  ])
  const snapshot = { entity_kind: 'character', entity_id: 'hero', asset_role: 'character_sheet' }
  insertRows(db, 'world_asset_revision_snapshots', [
    { ...snapshot, entity_revision: 1, blob_hash: 'first', created_at: day(1) },
    { ...snapshot, entity_revision: 2, blob_hash: 'second', created_at: day(2) },
    { ...snapshot, entity_revision: 2, blob_hash: 'first', asset_role: 'voice_profile' },
    { ...snapshot, entity_revision: 1, blob_hash: 'first', entity_id: 'gone' },
    { entity_kind: 'scene', entity_id: 'inn', asset_role: 'scene_ref', entity_revision: 1, blob_hash: 'first', created_at: day(9) },
  ])
  migrateTo(db, '0021')
  expect(
    rows(
      db,
      'SELECT entity_id, blob_hash, source, base_prompt, generation_prompt, is_current, created_at FROM world_asset_image_versions ORDER BY 1, 2',
    ),
  ).toEqual([
    ['hero', 'first', 'generated', null, 'A hero', 0, day(1)],
    ['hero', 'second', 'generated', null, 'A later hero', 1, day(2)],
    ['inn', 'first', 'generated', null, 'A hero', 0, day(9)],
    ['inn', 'unreadable', 'generated', null, null, 1, day(3)],
    ['unrecorded', 'import', 'uploaded', '', null, 1, day(5)],
  ])
  expect(db.prepare('SELECT id FROM world_asset_image_versions').pluck().get()).toMatch(/^asset_version_[0-9a-f]{32}$/)
})

test('describes current images by their assets and reads the gender of characters', () => {
  const db = openDatabaseAt('0021')
  blobs(db, { b: {} })
  insertRows(db, 'worlds', [{ id: 'w' }])
  const dna = {
    profile: '{"profile":"Brave","visualDescription":"Tall","gender":"female"}',
    visual: '{"visualDescription":"Tall","gender":"unknown"}',
    unreadable: 'not JSON',
    uploaded: '{"profile":"Brave","gender":"male"}',
    old: '{"profile":"Brave"}',
  }
  const version = { world_id: 'w', blob_hash: 'b', source: 'generated', is_current: 1 }
  for (const [id, dna_json] of Object.entries(dna)) {
    insertRows(db, 'characters', [{ id, world_id: 'w', dna_json }])
    insertRows(db, 'world_asset_image_versions', [{ ...version, id, entity_kind: 'character', entity_id: id }])
  }
  insertRows(db, 'props', [{ id: 'sword', world_id: 'w', description: 'Sharp' }])
  insertRows(db, 'world_asset_image_versions', [{ ...version, id: 'sword', entity_kind: 'prop', entity_id: 'sword' }])
  db.exec("UPDATE world_asset_image_versions SET source = 'uploaded' WHERE id = 'uploaded'")
  db.exec("UPDATE world_asset_image_versions SET is_current = 0 WHERE id = 'old'")
  migrateTo(db, '0023')
  expect(Object.fromEntries(rows(db, 'SELECT id, description FROM world_asset_image_versions') as [])).toEqual({
    profile: 'Brave',
    visual: 'Tall',
    unreadable: '',
    uploaded: '',
    old: null,
    sword: 'Sharp',
  })
  expect(rows(db, 'SELECT id, gender FROM characters WHERE gender IS NOT NULL ORDER BY id')).toEqual([
    ['profile', 'female'],
    ['uploaded', 'male'],
  ])
})

test('merges image versions that are the same image with the same origin', () => {
  const db = openDatabaseAt('0023')
  blobs(db, { b: {} })
  insertRows(db, 'worlds', [{ id: 'w' }])
  const version = { world_id: 'w', entity_kind: 'character', entity_id: 'hero', blob_hash: 'b', source: 'generated' }
  insertRows(db, 'world_asset_image_versions', [
    { ...version, id: 'oldest', created_at: day(1), description: 'First known', base_prompt: null },
    { ...version, id: 'middle', created_at: day(2), description: 'Second known', base_prompt: 'Base' },
    { ...version, id: 'current', created_at: day(3), is_current: 1 },
    { ...version, id: 'another prompt', generation_prompt: '', created_at: day(4) },
    { ...version, id: 'later copy', generation_prompt: '', created_at: day(5), description: 'Copied' },
  ])
  migrateTo(db, '0024')
  expect(
    rows(db, 'SELECT id, description, base_prompt, created_at, is_current FROM world_asset_image_versions ORDER BY created_at'),
  ).toEqual([
    ['current', 'First known', 'Base', day(1), 1],
    ['another prompt', 'Copied', null, day(4), 0],
  ])
  expect(() => insertRows(db, 'world_asset_image_versions', [{ ...version, id: 'again' }])).toThrow('UNIQUE')
})

test('begins the media history of canvas nodes with the media they show, under ids that can be computed again', () => {
  const db = openDatabaseAt('0024')
  blobs(db, { image: {}, video: {} })
  projects(db, ['p', ...Object.keys(BROKEN_CANVASES)], { workspace_id: 'workspace_local_shared' })
  const node = (id: string, type: string, data: object) => ({ id, type, updatedAt: day(2), data })
  canvas(db, 'p', [
    node('v', 'video-generation', {
      imageBlobHash: 'image',
      videoBlobHash: 'video',
      videoMimeType: 'video/mp4',
      generationDurationSeconds: 5,
      generationRunId: 'r',
      completedAt: day(3),
      generationSource: { model: 'm', seeds: [1] },
    }),
    node('i', 'image-generation', { imageBlobHash: 'image', imageWidth: 640, imageSizeBytes: 9 }),
    node('i', 'image-generation', { imageBlobHash: 'video' }),
    node('reference', 'image-generation', { imageBlobHash: 'image', canvasRole: 'external_reference' }),
    node('gone', 'image-generation', { imageBlobHash: 'gone' }),
    { ...node('nameless', 'image-generation', { imageBlobHash: 'image' }), id: undefined },
  ])
  for (const [id, text] of Object.entries(BROKEN_CANVASES)) canvas(db, id, text)
  migrateTo(db, '0025')

  const seeded = 'SELECT window_id, media_kind, blob_hash, mime_type, size_bytes, width, duration_seconds, generation_run_id'
  expect(rows(db, `${seeded}, generation_key, is_current, created_at FROM canvas_media_versions ORDER BY window_id`)).toEqual([
    ['i', 'image', 'image', null, 9, 640, null, null, 'legacy:image', 1, day(2)],
    ['v', 'video', 'video', 'video/mp4', null, null, 5, 'r', 'run:r', 1, day(3)],
  ])
  expect(
    JSON.parse(
      db.prepare<[], string>("SELECT generation_snapshot_json FROM canvas_media_versions WHERE window_id = 'v'").pluck().get() ?? '',
    ),
  ).toEqual({
    renderedAspectRatioId: null,
    generatedInputSignature: null,
    completedAt: day(3),
    generationSource: { model: 'm', seeds: [1] },
  })

  insertRows(db, 'blob_workspace_refs', [
    { blob_hash: 'image', workspace_id: 'workspace_local_shared', reference_type: 'canvas_media_history', reference_id: 'p:gone' },
  ])
  migrateTo(db, '0026')
  const hex = (text: string) => Buffer.from(text).toString('hex')
  const id = `canvas_media_version_key_${hex('p')}_${hex('v')}_${hex('video')}_${hex('run:r')}`
  expect(rows(db, "SELECT id FROM canvas_media_versions WHERE window_id = 'v'")).toEqual([[id]])
  expect(rows(db, 'SELECT blob_hash, workspace_id, reference_type, reference_id FROM blob_workspace_refs ORDER BY 1')).toEqual([
    ['image', 'workspace_local_shared', 'canvas_media_history', `p:canvas_media_version_key_70_69_${hex('image')}_${hex('legacy:image')}`],
    ['video', 'workspace_local_shared', 'canvas_media_history', `p:${id}`],
  ])
})

test('removes recovered copies of generated images and records the prompts that were submitted', () => {
  const db = openDatabaseAt('0026')
  blobs(db, { b: {}, c: {} })
  insertRows(db, 'worlds', [{ id: 'w' }])
  const version = (id: string, entity_id: string, source: unknown, fields = {}) => ({
    id,
    world_id: 'w',
    entity_kind: 'character',
    entity_id,
    blob_hash: 'b',
    source: 'generated',
    generation_source_json: typeof source === 'string' ? source : JSON.stringify(source),
    ...fields,
  })
  const recovery = (run: string) => ({ source: 'script_asset_recovery', recoveredGenerationRunId: run })
  const generation = (run: string, more = {}) => ({ source: 'script_asset_generation', generationRunId: run, ...more })
  insertRows(db, 'world_asset_image_versions', [
    version('recovered', 'hero', recovery('r'), { is_current: 1 }),
    version('generated', 'hero', generation('r'), { created_at: day(1) }),
    version('generated later', 'hero', generation('r', { try: 2 }), { created_at: day(2) }),
    version('another run', 'villain', recovery('r'), { is_current: 1 }),
    version('its neighbour', 'villain', generation('s')),
    version('prompt', 'inn', { prompt: '  A quiet inn \n' }, { generation_prompt: 'An inn' }),
    version('same origin 1', 'sword', { prompt: 'Steel' }, { generation_prompt: 'Iron' }),
    version('same origin 2', 'sword', { prompt: 'Steel' }, { generation_prompt: 'Bronze' }),
    version('upload', 'cup', { prompt: 'Gold' }, { source: 'uploaded' }),
    version('blank', 'cup', { prompt: '  ' }, { generation_prompt: 'Silver' }),
    version('unreadable', 'cup', 'not JSON', { generation_prompt: 'Silver' }),
  ])
  migrateTo(db, '0027')
  expect(rows(db, "SELECT id FROM world_asset_image_versions WHERE entity_id = 'hero' ORDER BY is_current DESC, id")).toEqual([
    ['generated later'],
    ['generated'],
  ])
  expect(rows(db, "SELECT id, is_current FROM world_asset_image_versions WHERE entity_id = 'villain' ORDER BY id")).toEqual([
    ['another run', 1],
    ['its neighbour', 0],
  ])
  expect(
    rows(db, "SELECT id, generation_prompt FROM world_asset_image_versions WHERE entity_id NOT IN ('hero', 'villain') ORDER BY id"),
  ).toEqual([
    ['blank', 'Silver'],
    ['prompt', 'A quiet inn \n'],
    ['same origin 1', 'Steel'],
    ['same origin 2', 'Bronze'],
    ['unreadable', 'Silver'],
    ['upload', null],
  ])
})

test('keeps every take review when prompt tasks become possible', () => {
  const db = openDatabaseAt('0027')
  projects(db, ['p'])
  insertRows(db, 'episodes', [{ id: 'e', project_id: 'p' }])
  insertRows(db, 'shots', [{ id: 's', episode_id: 'e' }])
  insertRows(db, 'local_generation_tasks', [{ id: 't', kind: 'video', status: 'completed', actor_type: 'user', billing_owner_id: 'u' }])
  insertRows(db, 'local_shot_take_reviews', [
    {
      id: 'review',
      shot_id: 's',
      task_id: 't',
      verdict: 'keep',
      evidence_source: 'user_reported',
      evidence: 'Seen',
      scores_json: '{"motion":0.5}',
      weighted_score: 87.5,
      next_action: 'None',
    },
  ])
  const kept = () => [rows(db, 'SELECT * FROM local_generation_tasks'), rows(db, 'SELECT * FROM local_shot_take_reviews')]
  const before = kept()
  migrateTo(db, '0028')
  expect(kept()).toEqual(before)
  insertRows(db, 'local_generation_tasks', [{ id: 'prompt', kind: 'prompt', status: 'queued' }])
  db.prepare("DELETE FROM local_generation_tasks WHERE id = 't'").run()
  expect(rows(db, 'SELECT * FROM local_shot_take_reviews')).toEqual([])
})
