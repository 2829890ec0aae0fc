import { expect, test } from 'vitest'
import { addTestBlob, openTestStore } from '../../store/test-store'
import { prepareVolcengineReference } from './volcengine-references'

test('a registered picture goes as the asset of the library, also after its character was edited', () => {
  const store = openTestStore()
  const { id: worldId } = store.worlds.createWorld({ name: 'Moon harbour' })
  const { id: characterId } = store.worlds.createCharacter(worldId, { name: 'Lin' })
  const [sheet, newSheet] = [addTestBlob(store, 'sheet'), addTestBlob(store, 'new sheet')]
  store.providerAssetBindings.upsertVolcengineCharacterBinding({
    ...{ providerProfileId: 'library', worldId, characterId, bindingMode: 'managed', characterType: 'virtual', status: 'active' },
    asset: { attachmentId: 'a', attachmentRevision: 2, entityRevision: 3, blobHash: sheet, status: 'active', externalAssetId: 'a-1' },
  })
  const contentOf = (blobHash: string) => {
    const character = { worldEntityType: 'character', worldEntityId: characterId, worldEntityRevision: 5 } as const
    return prepareVolcengineReference({ mediaKind: 'image', blobHash, ...character }, store, 'library').content
  }
  expect(contentOf(sheet)).toBe('asset://a-1')
  expect(contentOf(newSheet)).toMatchObject({ blobHash: newSheet })
})
