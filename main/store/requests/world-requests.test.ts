/*
 * Runs worlds, drafts and generated assets through the request interface and checks what comes
 * back. Each test opens its requests for itself and creates the world it needs. Blobs are put
 * straight into the store beneath, since the requests refer to them by hash.
 */
import { expect, test } from 'vitest'
import { addTestBlob } from '../test-store'
import { openTestRequests } from './test-requests'

test('a world is filled, changed and read through the requests', async () => {
  const { localStore, store } = openTestRequests()
  const { id: worldId } = await localStore.createWorld({ name: 'Moon harbour' })
  const lin = await localStore.createCharacter(worldId, { name: 'Lin', gender: 'male', dna: { persona: 'ferryman' } })
  const pier = await localStore.createScene(worldId, { name: 'Pier', description: 'Old' })
  // A patch changes what it names: without a description 'Old' stays, while the explicit null on
  // the next step clears it.
  expect(await localStore.updateScene(pier.id, { name: 'Jetty' })).toMatchObject({ name: 'Jetty', description: 'Old' })
  expect(await localStore.updateScene(pier.id, { description: null })).toMatchObject({ name: 'Jetty', description: null })

  const blobHash = addTestBlob(store)
  // Attaching an asset in this role also makes its blob the primary sheet of the character, which
  // was created without one.
  await localStore.attachCharacterAsset(lin.id, { blobHash, role: 'character_sheet' })
  expect(await localStore.getWorld(worldId)).toMatchObject({
    characters: [{ name: 'Lin', gender: 'male', primarySheetBlobHash: blobHash, dna: { persona: 'ferryman' } }],
    characterAssets: [{ role: 'character_sheet' }],
  })
  const shot = { worldId, shotId: 'shot', characterIds: [lin.id] }
  // The first round renames Lin to the name she already has, the second to a new one. The
  // reference has to carry the current name, not the one from the time of attaching.
  for (const entityName of ['Lin', 'Lin Bo']) {
    await localStore.updateCharacter(lin.id, { name: entityName })
    expect((await localStore.assembleShotReferences(shot)).references).toMatchObject([{ kind: 'character_sheet', blobHash, entityName }])
  }
  await expect(localStore.assembleShotReferences({ worldId: 'w', shotId: 's' })).rejects.toThrow('World w was not found.')
})

test('drafts keep their prompt as it was typed, and are found with and without a world', async () => {
  const { localStore, store, mountFolder } = openTestRequests()
  await mountFolder()
  const { id: worldId } = await localStore.createWorld({ name: 'Moon harbour' })
  const draft = { targetKind: 'scene_ref', blobHash: addTestBlob(store) } as const
  // A prompt of nothing but spaces counts as none and becomes null. One with text keeps even its
  // outer spaces, as ' A pier ' shows below.
  expect(await localStore.createDraftAsset({ ...draft, prompt: '   ' })).toMatchObject({ prompt: null, worldId: null })
  const ofWorld = await localStore.createDraftAsset({ ...draft, worldId, prompt: ' A pier ' })
  expect(ofWorld.prompt).toBe(' A pier ')
  expect(await localStore.listDraftAssets()).toHaveLength(2)
  // A worldId of null asks for drafts without a world, which is one of the two. Leaving the filter
  // out lists both.
  expect(await localStore.listDraftAssets({ worldId: null })).toHaveLength(1)
  await localStore.updateDraftAsset(ofWorld.id, { status: 'dismissed' })
  // Without a status in the filter a dismissed draft is not listed. It still exists and is found
  // when the status is named.
  expect(await localStore.listDraftAssets({ worldId })).toEqual([])
  expect(await localStore.listDraftAssets({ worldId, status: 'dismissed' })).toHaveLength(1)
})

test('an asset of a script that tells little becomes part of the world', async () => {
  const { localStore } = openTestRequests()
  const { id: worldId } = await localStore.createWorld({ name: 'Moon harbour' })
  // The cast lets 'unknown' past the type, as a script may send it.
  const asset = { worldId, kind: 'character', name: 'Lin', persona: '', gender: 'unknown' as never, description: 'A ferryman' } as const
  const { entityId, created } = await localStore.materializeGeneratedWorldAsset(asset)
  // The same name in the same world finds the earlier character, so nothing is created. The
  // undefined description leaves the profile from the first call in place, and the clothing is
  // added as the wardrobe.
  const again = await localStore.materializeGeneratedWorldAsset({ ...asset, description: undefined, clothing: 'Straw coat' })
  expect([created, again.created, again.entityId]).toEqual([true, false, entityId])
  expect(again.world.characters).toMatchObject([{ dna: { profile: 'A ferryman', wardrobe: 'Straw coat' } }])
})
