import { expect, test } from 'vitest'
import { addTestBlob, openTestStore, recordChanges } from '../test-store'

test('an image that is registered for one character serves all of the same library', () => {
  const store = openTestStore()
  const { id: worldId } = store.worlds.createWorld({ name: 'Moon harbour' })
  const { id: characterId } = store.worlds.createCharacter(worldId, { name: 'Lin' })
  const [sheet, newSheet] = [addTestBlob(store, 'sheet'), addTestBlob(store, 'new sheet')]
  const bindings = store.providerAssetBindings
  const image = { attachmentId: 'character_asset_1', attachmentRevision: 2, entityRevision: 3, blobHash: sheet }
  const binding = { providerProfileId: 'library', worldId, characterId, bindingMode: 'managed', characterType: 'virtual' } as const
  const uriOf = (filter = {}) =>
    bindings.findActiveVolcengineAssetUri({ providerProfileId: 'library', characterId, blobHash: sheet, ...filter })

  const begun = bindings.upsertVolcengineCharacterBinding({
    ...binding,
    status: 'processing',
    errorMessage: 'Timed out.',
    asset: { ...image, status: 'processing', externalAssetId: 'a-1' },
  })
  expect(begun).toMatchObject({ errorMessage: 'Timed out.', externalGroupId: null, asset: { externalAssetId: 'a-1' } })
  expect([uriOf(), bindings.findReusableVolcengineAsset({ providerScopeId: 'library', blobHash: sheet })]).toEqual([null, null])

  const active = { ...binding, externalGroupId: 'group', status: 'active' } as const
  const done = bindings.upsertVolcengineCharacterBinding({ ...active, asset: { ...image, status: 'active', externalAssetId: 'a-1' } })
  expect(done).toMatchObject({ id: begun.id, createdAt: begun.createdAt, errorMessage: null, asset: { id: begun.asset!.id } })
  expect(bindings.findReusableVolcengineAsset({ providerScopeId: 'library', blobHash: sheet })).toEqual({
    groupId: 'group',
    assetId: 'a-1',
  })
  expect(bindings.findReusableVolcengineAsset({ providerScopeId: 'other', blobHash: sheet })).toBeNull()
  expect([uriOf(), uriOf({ entityRevision: 3 }), uriOf({ entityRevision: 4 })]).toEqual(['asset://a-1', 'asset://a-1', null])

  bindings.upsertVolcengineCharacterBinding({ ...active, asset: { ...image, blobHash: newSheet, status: 'pending' } })
  expect(bindings.getAnyVolcengineCharacterBinding(characterId)?.asset?.blobHash).toBe(newSheet)
  expect(uriOf()).toBe('asset://a-1')

  const changes = recordChanges(store)
  bindings.removeVolcengineCharacterBinding('library', characterId)
  bindings.removeVolcengineCharacterBinding('library', characterId)
  expect(changes).toEqual([{ scope: 'assets', worldId, entityId: characterId }])
  expect(uriOf()).toBeNull()
})
