/*
 * Runs the attachment functions against a test world and checks what one new image changes: the
 * live attachments, the entity's revision, the pinned revisions and the image history. The
 * recurring question is whether a role stands for the main picture, since such an image replaces
 * the former one under whichever name it was stored and takes the current mark from the recorded
 * versions.
 */
import { expect, test } from 'vitest'
import { findLockedSnapshot } from '#schema/production/locked-snapshots'
import { openTestWorld, testBlobHash } from '../test-world'

/**
 * Gives each kind of asset a recorded image version that is current, so a test can see whether an
 * attachment takes that mark away.
 */
function openWithVersionedAssets() {
  const opened = openTestWorld()
  const { worlds, worldId } = opened
  const ids = {
    character: worlds.createCharacter(worldId, { name: 'Lin' }).id,
    scene: worlds.createScene(worldId, { name: 'Pier' }).id,
    prop: worlds.createProp(worldId, { name: 'Rope' }).id,
  }
  worlds.ensureAssetBlob({ blobHash: testBlobHash(100) })
  for (const entityKind of ['character', 'scene', 'prop'] as const) {
    worlds.recordAssetImageVersion({ worldId, entityKind, entityId: ids[entityKind], blobHash: testBlobHash(100), source: 'uploaded' })
  }
  const hasCurrentVersion = (id: string) =>
    worlds.listAssetImageVersions(worldId).some((version) => version.entityId === id && version.isCurrent)
  return { ...opened, ids, hasCurrentVersion }
}

test('a new character sheet replaces the old one and becomes the main picture', () => {
  const { db, worlds, worldId, ids, hasCurrentVersion } = openWithVersionedAssets()
  worlds.attachCharacterAsset(ids.character, { role: 'generation_reference', blobHash: testBlobHash(1) })
  // A generation reference isn't the main picture, so the recorded version stays current.
  expect(hasCurrentVersion(ids.character)).toBe(true)
  worlds.attachCharacterAsset(ids.character, { role: 'character_sheet', blobHash: testBlobHash(2) })
  const sheet = worlds.attachCharacterAsset(ids.character, {
    role: 'character_sheet',
    blobHash: testBlobHash(3),
    generationSource: { source: 'test' },
  })
  // The character starts at revision 1 and each attachment adds one, so the third gets 4, the same
  // number as the character itself.
  expect(sheet).toMatchObject({ revision: 4, generationSource: { source: 'test' } })
  expect(worlds.requireCharacter(ids.character)).toMatchObject({ revision: 4, primarySheetBlobHash: testBlobHash(3) })
  expect(hasCurrentVersion(ids.character)).toBe(false)
  expect(worlds.getWorld(worldId)?.characterAssets.map((asset) => asset.blobHash)).toEqual([testBlobHash(1), testBlobHash(3)])
  // The one deleted row is the first sheet. The generation reference has another role and stays.
  expect(db.prepare('SELECT count(*) AS count FROM character_assets WHERE deleted_at IS NOT NULL').get()).toEqual({ count: 1 })
  // Pins outlast the attachments: the replaced sheet is still listed under revision 3.
  expect(worlds.listAssetRevisionSnapshots(worldId).map((pin) => [pin.entityRevision, pin.assetRole, pin.blobHash])).toEqual([
    [2, 'generation_reference', testBlobHash(1)],
    [3, 'character_sheet', testBlobHash(2)],
    [4, 'character_sheet', testBlobHash(3)],
  ])
})

test('a character attachment without a role leaves nothing behind', () => {
  const { worlds, ids } = openWithVersionedAssets()
  const before = worlds.requireCharacter(ids.character)
  // The column for a character's role refuses NULL. The insert fails before the character is
  // revised, so its revision stays as it was.
  expect(() => worlds.attachCharacterAsset(ids.character, { blobHash: testBlobHash(1) })).toThrow('NOT NULL')
  expect(worlds.requireCharacter(ids.character)).toEqual(before)
})

test('scene and prop images count up within their role, where no role means the main picture', () => {
  const { worlds, worldId, ids, hasCurrentVersion } = openWithVersionedAssets()
  worlds.attachPropAsset(ids.prop, { role: 'generation_reference', blobHash: testBlobHash(1) })
  expect(hasCurrentVersion(ids.prop)).toBe(true)
  worlds.attachPropAsset(ids.prop, { role: 'prop_ref', blobHash: testBlobHash(1) })
  expect(hasCurrentVersion(ids.prop)).toBe(false)

  // A missing and an empty role share one count, which gives 1, 2 and 3 although they don't
  // replace each other.
  const revisions = [null, null, ''].map(
    (role, index) => worlds.attachSceneAsset(ids.scene, { role, blobHash: testBlobHash(index + 1) }).revision,
  )
  expect(revisions).toEqual([1, 2, 3])
  expect(hasCurrentVersion(ids.scene)).toBe(false)
  // An empty role isn't a missing one: it replaces only its like.
  expect(worlds.getWorld(worldId)?.sceneAssets.map((asset) => [asset.role, asset.revision])).toEqual([
    [null, 2],
    ['', 3],
  ])
  // The second image has revision 2 within its role, but the scene, which began at 1, has reached
  // 3 by then. The pin holds the scene's number and names the missing role `reference`.
  expect(worlds.listAssetRevisionSnapshots(worldId).filter((pin) => pin.entityId === ids.scene)[1]).toMatchObject({
    entityRevision: 3,
    assetRole: 'reference',
    blobHash: testBlobHash(2),
  })
})

test('removing a role raises the revision even when there was nothing to remove', () => {
  const { worlds, worldId, ids } = openWithVersionedAssets()
  worlds.attachSceneAsset(ids.scene, { role: 'generation_reference', blobHash: testBlobHash(1) })
  worlds.removeSceneAssetRole(ids.scene, 'generation_reference')
  worlds.removeSceneAssetRole(ids.scene, 'generation_reference')
  expect(worlds.getWorld(worldId)?.sceneAssets).toEqual([])
  // Created at 1, attached at 2, and each of the two removals adds one.
  expect(worlds.requireScene(ids.scene).revision).toBe(4)
})

test('the older names of the main picture are one role, also for locked revisions', () => {
  const { worlds, worldId, ids } = openWithVersionedAssets()
  // Each round uses another name for the same role, so each image replaces the one before and only
  // the last, number 3, is left.
  for (const [index, role] of ['scene_ref', null, 'scene_reference', 'reference'].entries()) {
    worlds.attachSceneAsset(ids.scene, { role, blobHash: testBlobHash(index) })
  }
  // The pins keep all four images, so here it is the lookup that has to treat the four names as
  // one role.
  const locked = findLockedSnapshot(worlds.listAssetRevisionSnapshots(worldId), 'scene', ids.scene, worlds.requireScene(ids.scene).revision)
  for (const held of [worlds.getWorld(worldId)!.sceneAssets, locked])
    expect(held.map(({ blobHash }) => blobHash)).toEqual([testBlobHash(3)])
})

test('a main picture that was never recorded joins the history when another replaces it', () => {
  const { worlds, worldId } = openTestWorld()
  const { id } = worlds.createScene(worldId, { name: 'Pier', description: 'At dawn', metadata: { imagePrompt: 'A pier' } })
  const attach = (index: number, role: string | null, source: string) =>
    worlds.attachSceneAsset(id, { role, blobHash: testBlobHash(index), generationSource: { source, prompt: 'A pier, painted' } })
  // Image 3 pushes image 1 into the history, image 4 pushes 3, and the return of image 1 pushes 4.
  // Image 2 is a generation reference: it is neither replaced nor recorded.
  attach(1, null, 'local_import')
  attach(2, 'generation_reference', 'local_import')
  attach(3, 'reference', 'kie')
  attach(4, 'reference', 'kie')
  attach(1, 'reference', 'local_import')
  const known = { entityId: id, description: 'At dawn', basePrompt: 'A pier', isCurrent: false }
  // Sorted by hash to give the comparison a fixed order. Image 1 appears once, though it was
  // attached twice.
  const versions = worlds.listAssetImageVersions(worldId).sort((one, other) => one.blobHash.localeCompare(other.blobHash))
  // An imported picture counts as uploaded and loses its prompt; a generated one keeps the prompt
  // from its generation source.
  expect(versions).toMatchObject([
    { ...known, blobHash: testBlobHash(1), source: 'uploaded', generationPrompt: null },
    { ...known, blobHash: testBlobHash(3), source: 'generated', generationPrompt: 'A pier, painted' },
    { ...known, blobHash: testBlobHash(4), source: 'generated' },
  ])
})
