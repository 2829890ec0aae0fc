/*
 * Stores whole worlds through replaceWorldBundle and checks what comes back, what is filled in and
 * what is refused. Most tests start from openFilledWorld, whose bundle is read back from the
 * database, then alter parts of that bundle and store it again. Where a second world is needed,
 * renumber derives it from the first. The last test needs no database and calls the choice of
 * current image versions directly.
 */
import { expect, test } from 'vitest'
import type { WorldAssetImageVersion, WorldBundle } from '#schema/records/world'
import { latestCurrentImageVersionIds } from '#schema/worlds/world-bundle-contents'
import { openTestWorld, testBlobHash } from '../test-world'

/** A world with one character, scene and prop, an image on each and a generation under way. */
function openFilledWorld() {
  const opened = openTestWorld()
  const { db, worlds, worldId } = opened
  const lin = worlds.createCharacter(worldId, { name: 'Lin', dna: { age: 30 } }).id
  worlds.attachCharacterAsset(lin, { role: 'character_sheet', blobHash: testBlobHash(1), generationSource: { seed: 1 } })
  worlds.recordAssetImageVersion({ worldId, entityKind: 'character', entityId: lin, blobHash: testBlobHash(1), source: 'generated' })
  worlds.attachSceneAsset(worlds.createScene(worldId, { name: 'Pier' }).id, { blobHash: testBlobHash(2) })
  worlds.attachPropAsset(worlds.createProp(worldId, { name: 'Rope' }).id, { blobHash: testBlobHash(3) })
  worlds.attachWorldSharedAsset(worldId, { kind: 'style_ref', blobHash: testBlobHash(4) })
  // This row and the binding below are written with plain SQL and are not part of a bundle, so the
  // tests can see what a replacement does to data that the bundle doesn't mention.
  db.prepare(
    `INSERT INTO world_asset_generation_states (world_id, entity_type, entity_id, updated_at) VALUES (?, 'character', ?, '2026')`,
  ).run(worldId, lin)
  db.prepare(
    `INSERT INTO provider_character_bindings
       (id, provider, provider_profile_id, world_id, character_id, binding_mode, character_type, status, created_at, updated_at)
     VALUES ('binding', 'studio', 'profile', ?, ?, 'asset', 'person', 'ready', '2026', '2026')`,
  ).run(worldId, lin)
  return { ...opened, lin, bundle: worlds.getWorld(worldId) as WorldBundle }
}

/** The same world under new ids, as a copy arrives. */
function renumber(bundle: WorldBundle): WorldBundle {
  // Matches whole quoted strings, so "character_0123456789abcdef" becomes
  // "character_copy_0123456789abcdef" wherever it stands, as an id or as a reference to it. The
  // parts of the copy therefore still point at each other.
  return JSON.parse(JSON.stringify(bundle).replaceAll(/"(\w+)_([0-9a-f]{16})"/g, '"$1_copy_$2"')) as WorldBundle
}

test('a world that is stored again is the same, and its characters stay known to the media providers', () => {
  const { db, worlds, worldId, bundle } = openFilledWorld()
  expect(worlds.replaceWorldBundle(bundle)).toEqual(bundle)
  // The binding survives because a character that stays is overwritten in place; deleting and
  // inserting it again would lose the binding. The generation state goes, as it describes work on
  // the content that was replaced.
  expect(db.prepare('SELECT id FROM provider_character_bindings').all()).toEqual([{ id: 'binding' }])
  expect(db.prepare('SELECT * FROM world_asset_generation_states').all()).toEqual([])

  worlds.archiveWorld(worldId)
  const pins = () => db.prepare('SELECT count(*) AS count FROM world_asset_revision_snapshots').get()
  const pinsBefore = pins()
  // This time the character is left out, so its row is deleted, and its binding and attachments
  // must go with it. The world was archived just before, and the result is read with getWorld, so
  // the replacement also has to make it readable again. Absent image versions count as an empty
  // list.
  const stored = worlds.replaceWorldBundle({ ...bundle, characters: [], characterAssets: [], assetImageVersions: undefined })
  expect(stored).toEqual({ ...bundle, characters: [], characterAssets: [], assetImageVersions: [] })
  for (const table of ['provider_character_bindings', 'character_assets']) expect(db.prepare(`SELECT * FROM ${table}`).all()).toEqual([])
  // Revision snapshots outlive the character they were taken of: their number stays the same
  // although the character is gone.
  expect(pins()).toEqual(pinsBefore)
})

test('a new world lands in the creation workspace, and what older writers left out is filled in', () => {
  const { worlds, bundle } = openFilledWorld()
  const copy = renumber(bundle)
  const [version] = copy.assetImageVersions as [WorldAssetImageVersion]
  // Takes away the workspace, gender, role and descriptions that the store must supply itself. The
  // second version isn't current, so the choice between several current ones plays no part here.
  const stored = worlds.replaceWorldBundle({
    ...copy,
    world: { ...copy.world, workspaceId: 'elsewhere' } as WorldBundle['world'],
    characters: copy.characters.map(({ gender: _gender, ...character }) => character),
    characterAssets: copy.characterAssets.map(({ role: _role, ...attachment }) => attachment),
    assetImageVersions: [
      { ...version, description: undefined },
      { ...version, id: 'uploaded', source: 'uploaded', description: undefined, isCurrent: false },
    ],
  })
  expect(stored.world.workspaceId).toBe('workspace_local_shared')
  expect(stored.characterAssets[0]?.role).toBe('reference')
  // An upload without a description gets an empty text, since none was ever written; for a
  // generated image null records that it isn't known.
  expect(stored.assetImageVersions.map((item) => [item.source, item.description])).toEqual([
    ['uploaded', ''],
    ['generated', null],
  ])
})

/**
 * Each change returns just the parts of the bundle that it spoils, which the test lays over a
 * valid one. The last two cases get as far as an INSERT inside the transaction, after the old
 * content was cleared, so they depend on the rollback.
 */
const refusals: { name: string; change: (bundle: WorldBundle, other: WorldBundle) => Partial<WorldBundle>; message: RegExp }[] = [
  {
    name: 'a scene of another world',
    change: ({ scenes }) => ({ scenes: scenes.map((scene) => ({ ...scene, worldId: 'world_0' })) }),
    message: /^World scene scene_\w+ belongs to another World\.$/,
  },
  {
    name: 'an attachment of a prop that it does not hold',
    change: ({ propAssets }) => ({ propAssets: propAssets.map((asset) => ({ ...asset, parentId: 'prop_0' })) }),
    message: /^World prop attachment prop_asset_\w+ references a missing prop\.$/,
  },
  {
    name: 'an image version of another world',
    change: ({ assetImageVersions }) => ({ assetImageVersions: assetImageVersions.map((version) => ({ ...version, worldId: 'world_0' })) }),
    message: /^World asset image version asset_version_\w+ belongs to another World\.$/,
  },
  {
    name: 'an image version of a kind that the entity is not',
    // The entity id still exists, but as a character. It is looked up among the props because of
    // the kind, and isn't found there.
    change: ({ assetImageVersions }) => ({ assetImageVersions: assetImageVersions.map((version) => ({ ...version, entityKind: 'prop' })) }),
    message: /^World asset image version asset_version_\w+ references a missing prop\.$/,
  },
  {
    name: 'a blob hash that is a path',
    change: ({ sharedAssets }) => ({ sharedAssets: sharedAssets.map((asset) => ({ ...asset, blobHash: '../../secret' })) }),
    message: /is not a blob hash/,
  },
  {
    name: "another world's character",
    // The foreign character is relabelled with this world's id, so the membership check has
    // nothing to object to. Its id isn't among the characters this world had stored, so it goes to
    // an insert and meets the row of the other world.
    change: ({ world, characters }, other) => ({
      characters: [...characters, ...other.characters.map((character) => ({ ...character, worldId: world.id }))],
    }),
    message: /UNIQUE constraint failed: characters\.id/,
  },
  {
    name: 'one character twice',
    // The first occurrence takes the id out of the set of stored characters and overwrites the
    // row; the second no longer finds it there, is inserted and hits the constraint.
    change: ({ characters }) => ({ characters: [...characters, ...characters] }),
    message: /UNIQUE constraint failed: characters\.id/,
  },
]
test.each(refusals)('a bundle with $name is refused and changes nothing', ({ change, message }) => {
  const { db, worlds, bundle } = openFilledWorld()
  const other = worlds.replaceWorldBundle(renumber(bundle))
  // Compares the whole database image byte for byte, so a change in any table would show, not just
  // one in the world itself.
  const before = db.serialize()
  expect(() => worlds.replaceWorldBundle({ ...bundle, ...change(bundle, other) })).toThrow(message)
  expect(db.serialize().equals(before)).toBe(true)
})

test('a world id that is taken in a workspace out of sight is refused', () => {
  const { worlds, worldId, accessible, bundle } = openFilledWorld()
  // With no accessible workspace left the existing world isn't found, so the bundle is treated as
  // a new world and its insert collides with the taken id. Access is given back afterwards to show
  // that the world is unchanged.
  accessible.pop()
  expect(() => worlds.replaceWorldBundle({ ...bundle, characters: [], characterAssets: [], assetImageVersions: [] })).toThrow('UNIQUE')
  accessible.push('workspace_local_shared')
  expect(worlds.getWorld(worldId)).toEqual(bundle)
})

test('texts in free fields that are no blob hashes are kept but never become blobs', () => {
  const { db, worlds, bundle } = openFilledWorld()
  const style = { profiles: [{ id: 'ink', name: 'Ink', stylePrompt: 'ink', styleRefBlobs: ['../../etc', testBlobHash(8)] }] }
  const characters = bundle.characters.map((character) => ({ ...character, voiceProfile: { blobHash: '/etc/passwd' } }))
  const stored = worlds.replaceWorldBundle({ ...bundle, world: { ...bundle.world, style }, characters })
  expect(stored.world.style).toEqual(style)
  expect(stored.characters[0]?.voiceProfile).toEqual({ blobHash: '/etc/passwd' })
  // Hashes 1 to 4 come from the filled world and 8 from the style. The two path texts stay in
  // their fields but get no blob row.
  expect(db.prepare('SELECT hash FROM asset_blobs ORDER BY hash').pluck().all()).toEqual([1, 2, 3, 4, 8].map(testBlobHash))
})

test('of several current versions of an entity the latest stays, the greater id between equals', () => {
  // For "lin", "e" is the newest but not current and "d" is older, which leaves "a", "b" and "c"
  // with equal times, so "c" wins by its id. It stands between the others in the list, so position
  // can't decide. "mo" is judged separately and keeps "f".
  const version = (id: string, createdAt: string, entityId = 'lin', isCurrent = true) => ({
    id,
    createdAt,
    entityId,
    isCurrent,
    entityKind: 'character' as const,
  })
  const versions = [
    version('b', '2026-02'),
    version('c', '2026-02'),
    version('a', '2026-02'),
    version('d', '2026-01'),
    version('e', '2026-03', 'lin', false),
    version('f', '2026-01', 'mo'),
  ]
  expect([...latestCurrentImageVersionIds(versions)]).toEqual(['c', 'f'])
})
