import { expect, test } from 'vitest'
import { OTHER_LOOK_SOURCE } from '../../prompts/reference-bindings'
import { findOutdatedPicture } from './outdated-pictures'
import { sampleAttachment, sampleCharacter, sampleHash, sampleWorld } from './sample-world'

const drawnFrom = (digit: string, sourceKind?: string) => ({ referenceImages: [{ blobHash: sampleHash(digit), sourceKind }] })

test.each([
  { now: 'the picture that the other look was drawn from', shown: '1', source: {}, expected: undefined },
  { now: 'a new picture', shown: '3', source: {}, expected: 'staleFace' },
  { now: 'a picture that was made from the earlier one', shown: '3', source: drawnFrom('1'), expected: undefined },
])('Ann has $now: Ann in red counts as $expected', ({ shown, source, expected }) => {
  const sheets = [
    { id: 'ann', name: 'Ann', image: sampleAttachment(shown, { generationSource: source }) },
    {
      id: 'red',
      name: 'Ann·in red',
      image: sampleAttachment('2', { parentId: 'red', generationSource: drawnFrom('1', OTHER_LOOK_SOURCE) }),
    },
  ]
  const bundle = sampleWorld({
    characters: sheets.map(({ id, name, image }) => sampleCharacter({ id, name, primarySheetBlobHash: image.blobHash })),
    characterAssets: sheets.map(({ image }) => image),
  })
  const told = bundle.characters.map(({ id }) => findOutdatedPicture({ entityId: id, generationSource: {} }, undefined, bundle))
  expect(told).toEqual([undefined, expected])
})
