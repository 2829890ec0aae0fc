/*
 * Checks when a pulled blob row may change the stored account of how its file was made, by
 * inserting the same hash twice.
 */
import { expect, test } from 'vitest'
import { openTestDatabase } from '../test-database'
import { PulledRowRepository } from './pulled-row-repository'

const pulled = '{"source":"video_generation"}'

// Only "personal_sync" gives way to the pulled value. The cut-off text in the last case isn't
// valid JSON, so it stays and must not make the insert fail.
test.each([
  { before: '{"source":"personal_sync"}', after: pulled },
  { before: '{"source":"upload"}', after: '{"source":"upload"}' },
  { before: '{"source":"perso', after: '{"source":"perso' },
])('of how a file was made, $before becomes $after', ({ before, after }) => {
  const db = openTestDatabase()
  const rows = new PulledRowRepository(db)
  const row = { hash: 'sha256:a', kind: 'video', mime_type: null, size_bytes: 1, width: null, height: null, duration_seconds: 5 }
  const insert = (generation_source_json: string) =>
    rows.insertSyncRow('asset_blobs', { ...row, generation_source_json, created_at: 'now', updated_at: 'now' })
  insert(before)
  insert(pulled)
  expect(db.prepare('SELECT generation_source_json FROM asset_blobs').pluck().all()).toEqual([after])
})
