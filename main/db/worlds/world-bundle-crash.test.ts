/*
 * Kills a process in the middle of replacing a world and checks that the file then holds one whole
 * world, not a mixture. Each case stores the old bundle, closes the database and lets a child
 * process store the new bundle over it until SIGKILL ends the child. The parent then reopens the
 * same file and compares the world it finds with the bundle that should have survived.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import type { WorldBundle } from '#schema/records/world'
import { openDatabase } from '../open-database'
import { testBlobHash } from '../test-world'
import { WorldRepository } from './world-repository'

/** Stores the bundle and dies by SIGKILL, at the latest when that is done. The tiny cache makes SQLite write to the file meanwhile. */
const CHILD = `
  import { readFileSync } from 'node:fs'
  import Database from 'better-sqlite3'
  const [path, repository, lastProp] = process.argv.slice(1)
  const { WorldRepository } = await import(repository)
  const db = new Database(path)
  db.pragma('foreign_keys = ON')
  db.pragma('cache_size = 2')
  const die = () => process.kill(process.pid, 'SIGKILL')
  db.function('die', die)
  db.exec("CREATE TEMP TRIGGER killer AFTER INSERT ON props WHEN new.name = '" + lastProp + "' BEGIN SELECT die(); END")
  new WorldRepository(db, () => ['workspace_local_shared']).replaceWorldBundle(JSON.parse(readFileSync(0, 'utf8')))
  die()
`

// Props are numbered 100 to 599, so "new 250" is the 151st of 500 inserts, well inside the
// transaction. No prop is called "none", so there the trigger stays quiet and the child dies in
// its last line, after the commit.
test.each([
  { killed: 'half way', lastProp: 'new 250', survivor: 'old' },
  { killed: 'right after', lastProp: 'none', survivor: 'new' },
])('a world whose replacement was killed $killed is wholly the $survivor one', ({ lastProp, survivor }) => {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-world-crash-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'store.sqlite3')
  const bundles = { old: bundleOf('old'), new: bundleOf('new') }
  let db = openDatabase(path)
  // Reads db when called, so after the reopening below the same function works on the new
  // connection.
  const open = () =>
    new WorldRepository(
      db,
      () => ['workspace_local_shared'],
      () => ({ id: 'workspace_local_shared', ownerId: null }),
    )
  open().replaceWorldBundle(bundles.old)
  db.close()

  const repository = pathToFileURL(join(import.meta.dirname, 'world-repository.ts')).href
  const child = spawnSync(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', CHILD, path, repository, lastProp], {
    encoding: 'utf8',
    input: JSON.stringify(bundles.new),
  })
  // An empty stderr matters as much as the signal: a child that failed on an import would also
  // leave the old world in place, and the first case would pass without testing anything.
  expect([child.signal, child.stderr]).toEqual([process.platform === 'win32' ? null : 'SIGKILL', ''])

  db = openDatabase(path)
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok')
  expect(open().getWorld('world_1')).toEqual(bundles[survivor as keyof typeof bundles])
  db.close()
})

/** 500 props, each with an image. */
function bundleOf(generation: string): WorldBundle {
  const times = { createdAt: '2026-01-01T00:00:00.000Z', updatedAt: '2026-01-01T00:00:00.000Z' }
  // Both generations share ids, times and blobs and differ in names and roles, so a leftover row
  // of the other one shows in the comparison.
  const row = { worldId: 'world_1', revision: 1, status: 'ready', ...times }
  const numbers = Array.from({ length: 500 }, (_, index) => index + 100)
  return {
    world: {
      id: 'world_1',
      workspaceId: 'workspace_local_shared',
      ownerId: null,
      name: generation,
      lore: {},
      style: {},
      revision: 1,
      status: 'ready',
      ...times,
    },
    characters: [],
    characterAssets: [],
    scenes: [],
    sceneAssets: [],
    props: numbers.map((number) => ({ ...row, id: `prop_${number}`, name: `${generation} ${number}`, description: null, metadata: {} })),
    propAssets: numbers.map((number) => ({
      id: `prop_asset_${number}`,
      parentId: `prop_${number}`,
      role: generation,
      label: null,
      blobHash: testBlobHash(number),
      previewUrl: null,
      generationSource: {},
      revision: 1,
      ...times,
    })),
    sharedAssets: [],
    assetImageVersions: [],
  }
}
