/*
 * Exercises the world repository on a real database: names, access, patches, pinned revisions,
 * blob facts and previews. Each test opens a world of its own, so none depends on another. The
 * `accessible` list of that world is consulted at each call, which lets a test grant or withdraw a
 * workspace in the middle. Where a rule lives in the database itself, the test expects the error
 * of the constraint.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openTestWorld, testBlobHash } from '../test-world'

test('a world has one name per workspace, and an archived one frees it', () => {
  const { db, worlds, worldId, accessible } = openTestWorld()
  // The second workspace exists as a row first and becomes usable with the push below.
  db.prepare(
    `INSERT INTO workspaces (id, kind, owner_id, name, created_at, updated_at) VALUES ('mine', 'personal', 'ada', 'Mine', '2026', '2026')`,
  ).run()
  accessible.push('mine')
  // Differs from the existing name in case and outer spaces only, and still counts as the same.
  expect(() => worlds.createWorld({ name: ' moon harbour ' })).toThrow('[DUPLICATE_NAME]')
  expect(() => worlds.createWorld({ name: '  ' })).toThrow('World name must be a non-empty string.')
  // The same name is accepted in the other workspace, and it is stored trimmed.
  expect(worlds.createWorld({ name: ' Moon harbour ', workspaceId: 'mine' })).toMatchObject({ name: 'Moon harbour', workspaceId: 'mine' })
  // Keeping its own name is no duplicate. The null style leaves the stored {} as it is, and the
  // revision goes from 1 to 2.
  expect(worlds.updateWorld(worldId, { name: 'Moon harbour', lore: { moons: 2 }, style: null })).toMatchObject({
    revision: 2,
    lore: { moons: 2 },
    style: {},
  })
  worlds.archiveWorld(worldId)
  expect(worlds.getWorld(worldId)).toBeNull()
  expect(worlds.getWorldRecordIncludingDeleted(worldId)?.status).toBe('archived')
  // Has no expectation of its own: the test passes if the freed name does not throw.
  worlds.createWorld({ name: 'Moon harbour' })
})

test('characters, scenes and props share their names until they are deleted', () => {
  const { worlds, worldId } = openTestWorld()
  const lin = worlds.createCharacter(worldId, { name: ' Lin ' })
  expect(lin.name).toBe('Lin')
  expect(() => worlds.createScene(worldId, { name: 'lin' })).toThrow('[DUPLICATE_NAME]')
  expect(() => worlds.createProp(worldId, { name: '' })).toThrow('World asset name must be a non-empty string.')
  // The status 'archived' is an ordinary field of a character. It raises the revision but does not
  // free the name, as the next line shows; only deletion does.
  expect(worlds.updateCharacter(lin.id, { name: 'Lin', status: 'archived' }).revision).toBe(2)
  expect(() => worlds.createScene(worldId, { name: 'Lin' })).toThrow('[DUPLICATE_NAME]')
  worlds.deleteCharacter(lin.id)
  // Deleting twice is accepted, whereas an id that never existed throws at the end of this test.
  worlds.deleteCharacter(lin.id)
  expect(worlds.createScene(worldId, { name: 'Lin' }).name).toBe('Lin')
  expect(() => worlds.updateCharacter(lin.id, {})).toThrow(`Character ${lin.id} was not found.`)
  expect(() => worlds.deleteProp('prop_0')).toThrow('Prop prop_0 was not found.')
})

test('nothing of a world outside the accessible workspaces can be read or changed', () => {
  const { worlds, worldId, accessible } = openTestWorld()
  const { id } = worlds.createScene(worldId, { name: 'Pier' })
  // Withdraws the only workspace after the scene was made, so its rows still exist and only the
  // access is gone.
  accessible.pop()
  expect([worlds.listWorlds(), worlds.getWorld(worldId)]).toEqual([[], null])
  // The error names the world, not the scene: the scene is found, and the access to its world is
  // what fails.
  expect(() => worlds.updateScene(id, { name: 'Mine' })).toThrow(`World ${worldId} was not found.`)
  expect(() => worlds.createProp(worldId, { name: 'Rope' })).toThrow(`World ${worldId} was not found.`)
})

test('a patch changes what it holds and clears what it sets to null', () => {
  const { worlds, worldId } = openTestWorld()
  const scene = worlds.createScene(worldId, { name: 'Pier', description: 'Wet planks', metadata: { weather: 'rain' } })
  expect(worlds.updateScene(scene.id, { metadata: { weather: 'fog' } })).toMatchObject({
    description: 'Wet planks',
    metadata: { weather: 'fog' },
    revision: 2,
  })
  // Null clears the description but leaves the metadata alone. This is the change that brings the
  // scene to revision 3.
  expect(worlds.updateScene(scene.id, { description: null, metadata: null })).toMatchObject({
    description: null,
    metadata: { weather: 'fog' },
  })
  const lin = worlds.createCharacter(worldId, { name: 'Lin', gender: 'female', primarySheetBlobHash: testBlobHash(1) })
  expect(worlds.updateCharacter(lin.id, { gender: null, primarySheetBlobHash: null })).toMatchObject({
    gender: null,
    primarySheetBlobHash: null,
  })
  const { revision } = worlds.requireCharacter(lin.id)
  // After trimming, each value equals the stored one, so nothing is written and the revision
  // stays. The scene below likewise remains at 3.
  expect(worlds.updateCharacter(lin.id, { name: ' Lin', gender: null, voiceProfile: {} }).revision).toBe(revision)
  expect(worlds.updateScene(scene.id, { name: 'Pier', metadata: { weather: 'fog' } }).revision).toBe(3)
  // The cast gets the value past the type, so that the table's own check has to refuse it.
  expect(() => worlds.updateCharacter(lin.id, { gender: 'other' as never })).toThrow('CHECK constraint')
})

test("a character's sheets and voice samples are pinned to the revisions that brought them", () => {
  const { worlds, worldId } = openTestWorld()
  // The voice sample is registered before it is pinned; the unknown hash further down shows what
  // happens otherwise.
  worlds.ensureAssetBlob({ blobHash: testBlobHash(9), kind: 'audio' })
  const lin = worlds.createCharacter(worldId, {
    name: 'Lin',
    primarySheetBlobHash: testBlobHash(1),
    voiceProfile: { voiceSampleBlobHash: testBlobHash(9), sampleFileName: 'lin.mp3' },
  })
  // This is revision 2. It brings no new file and so leaves no pin, which is why the expected list
  // goes from 1 to 3.
  worlds.updateCharacter(lin.id, { dna: { age: 30 } })
  worlds.updateCharacter(lin.id, { primarySheetBlobHash: testBlobHash(2) })
  worlds.updateCharacter(lin.id, { primarySheetBlobHash: null })
  // A sample that is no known blob is nothing to pin.
  worlds.updateCharacter(lin.id, { voiceProfile: { sampleBlobHash: testBlobHash(404) } })
  worlds.deleteCharacter(lin.id)
  // Clearing the sheet adds no pin, and the pins outlive both that and the deletion of the
  // character. The label of the voice pin is the file name of the sample.
  expect(worlds.listAssetRevisionSnapshots(worldId).map((pin) => [pin.entityRevision, pin.assetRole, pin.blobHash, pin.label])).toEqual([
    [1, 'character_sheet', testBlobHash(1), null],
    [1, 'voice_profile', testBlobHash(9), 'lin.mp3'],
    [3, 'character_sheet', testBlobHash(2), null],
  ])
})

test('the first writer of a blob fact wins, and only an empty generation source is filled in', () => {
  const { db, worlds } = openTestWorld()
  const blobHash = testBlobHash(1)
  worlds.ensureAssetBlob({ blobHash, width: 640 })
  // The width stays 640 and the kind stays 'image', which the first call got without naming one.
  // The height was still missing and is filled in, and so is the empty generation source; the
  // third call then finds it taken.
  worlds.ensureAssetBlob({ blobHash, kind: 'audio', width: 1, height: 480, generationSource: { source: 'first' } })
  worlds.ensureAssetBlob({ blobHash, generationSource: { source: 'second' } })
  expect(worlds.getAssetGenerationSource(blobHash)).toEqual({ source: 'first' })
  expect(db.prepare('SELECT kind, width, height FROM asset_blobs').all()).toEqual([{ kind: 'image', width: 640, height: 480 }])
})

// The third value has the right length but capital letters, which are refused too. The count of 0
// shows that the error comes before anything is stored.
test.each(['../../escape', 'sha256:12', `sha256:${'A'.repeat(64)}`, '', undefined])('"%s" never becomes a blob', (blobHash) => {
  const { db, worlds } = openTestWorld()
  expect(() => worlds.ensureAssetBlob({ blobHash: blobHash as string })).toThrow('is not a blob hash.')
  expect(db.prepare('SELECT count(*) AS count FROM asset_blobs').get()).toEqual({ count: 0 })
})

test('an image has a preview when one of its files is on this machine, or when it names its own address', () => {
  const { db, worlds, worldId } = openTestWorld()
  const folder = mkdtempSync(join(tmpdir(), 'tovan-previews-'))
  // Removes the folder also when an expectation fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'pier.png')
  // An empty file is enough: what counts is that it exists, not what it contains.
  writeFileSync(file, '')
  const ownAddress = `tovan://blob/${testBlobHash(4)}`
  // In the first case one of two files exists, in the second none does, although both are marked
  // available in the table. A web address is not passed on as a preview. The last address is
  // accepted because its hash is that of the fourth asset, at index 3 + 1.
  const previews = [
    { files: [join(folder, 'gone.png'), file], preview: undefined, expected: `tovan://blob/${testBlobHash(1)}` },
    { files: [join(folder, 'gone.png')], preview: undefined, expected: null },
    { files: [], preview: 'https://tracker.example/pixel.png', expected: null },
    { files: [], preview: ownAddress, expected: ownAddress },
  ]
  for (const [index, { files, preview }] of previews.entries()) {
    const blobHash = testBlobHash(index + 1)
    worlds.attachWorldSharedAsset(worldId, { kind: 'style_ref', blobHash, generationSource: { previewUrl: preview } })
    for (const path of files) {
      // The id joins path and hash, because the path of `gone.png` is used for two blobs and would
      // not be unique alone.
      db.prepare(
        `INSERT INTO asset_files (id, blob_hash, file_path, availability, created_at, updated_at) VALUES (@path || @blobHash, @blobHash, @path, 'available', '2026', '2026')`,
      ).run({ blobHash, path })
    }
  }
  // Compares by position, so it also relies on the assets being listed in the order in which they
  // were attached.
  expect(worlds.listWorldSharedAssets(worldId).map((asset) => asset.previewUrl)).toEqual(previews.map(({ expected }) => expected))
})
