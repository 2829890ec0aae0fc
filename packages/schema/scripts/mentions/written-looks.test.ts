import { expect, test } from 'vitest'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { mergeGeneratedScriptShots } from '../shots/shot-merging'
import { readScriptMentions } from './referenced-assets'
import { withWrittenLooks } from './written-looks'

const BARE = ['Mara']
const BLACK = ['Mara (in mourning)']

test.each([
  { name: 'goes on in the next rows', rows: ['Mara (in mourning) waits.', 'Mara turns.', 'She leaves.'], looks: [BLACK, BLACK, BLACK] },
  {
    name: 'begins in the row that has it',
    rows: ['Mara waits.', 'Mara (in mourning) turns.', 'Mara leaves.'],
    looks: [BARE, BLACK, BLACK],
  },
  {
    name: 'ends where the listed one is marked',
    rows: ['Mara (in mourning) waits.', '@Mara turns.', 'She leaves.'],
    looks: [BLACK, BARE, BARE],
  },
])('within a clip, a look that a row is given $name', ({ rows, looks }) => {
  const shots = rows.map((visualDescription, place) => createSampleShot({ index: place + 1, visualDescription, requiredAssetNames: BARE }))
  const clip = mergeGeneratedScriptShots(shots)!.shot
  const script = createSampleScript([clip], { characters: [...BARE, ...BLACK].map((name) => createSampleAsset({ id: name, name })) })
  const told = withWrittenLooks(readScriptMentions(script), clip)
  expect(told.timelineSegments!.map(({ requiredAssetNames }) => requiredAssetNames)).toEqual(looks)
  expect(told.requiredAssetNames!.toSorted()).toEqual([...new Set(looks.flat())].toSorted())
})
