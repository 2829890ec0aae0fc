import { expect, test } from 'vitest'
import { sampleAttachment, sampleCharacter, sampleHash, sampleScene, sampleWorld } from '../world-assets/sample-world'
import { listMissingWorldReferences } from './missing-references'

const world = sampleWorld({
  characters: [sampleCharacter({ primarySheetBlobHash: sampleHash('1') }), sampleCharacter({ id: 'bo', name: 'Bo' })],
  scenes: [sampleScene()],
  sceneAssets: [sampleAttachment('2', { parentId: 'quay', role: 'generation_reference' })],
})

test('tells what the world of a shot has nothing to send of', () => {
  const refs = (...ids: string[]) => ids.map((id) => ({ id }))
  const referencePolicy = { characterRefs: refs('ann', 'bo', 'gone'), sceneRef: { id: 'quay' }, propRefs: [], styleProfileId: 'lost' }
  expect(listMissingWorldReferences({ referencePolicy }, world, ['ann'])).toEqual([
    { kind: 'picture', name: 'Bo' },
    { kind: 'asset', name: '' },
    { kind: 'voice', name: 'Ann' },
    { kind: 'picture', name: 'Quay' },
    { kind: 'style', name: '' },
  ])
  expect(listMissingWorldReferences({ referencePolicy: { characterRefs: refs('ann') } }, world)).toEqual([])
  expect(listMissingWorldReferences({ referencePolicy: { characterRefs: refs('bo') } }, world, ['bo'], ['bo'])).toEqual([
    { kind: 'voice', name: 'Bo' },
  ])
})
