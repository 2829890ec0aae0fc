import { expect, test } from 'vitest'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { mergeGeneratedScriptShots } from '../shots/shot-merging'
import { deriveScriptShotReferencedAssetIds, keepReferencesOfFilmedShots, readScriptMentions } from './referenced-assets'
import { createAssetMentionRef } from './script-asset-mentions'
import { withWrittenLooks } from './written-looks'

const BARE = ['Mara']
const BLACK = ['Mara (in mourning)']

test.each<{ name: string; rows: string[]; lists?: string[][]; looks: string[][] }>([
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
  {
    name: 'is listed there, though only another row lists her',
    rows: ['Mara waits.', 'Mara(in mourning) turns.'],
    lists: [BARE, []],
    looks: [BARE, BLACK],
  },
])('within a clip, a look that a row is given $name', ({ rows, lists, looks }) => {
  const shots = rows.map((visualDescription, place) =>
    createSampleShot({ index: place + 1, visualDescription, requiredAssetNames: lists?.[place] ?? BARE }),
  )
  const clip = mergeGeneratedScriptShots(shots)!.shot
  const script = createSampleScript([clip], { characters: [...BARE, ...BLACK].map((name) => createSampleAsset({ id: name, name })) })
  const told = withWrittenLooks(readScriptMentions(script), clip)
  expect(told.timelineSegments!.map(({ requiredAssetNames }) => requiredAssetNames)).toEqual(looks)
  expect(told.requiredAssetNames!.toSorted()).toEqual([...new Set(looks.flat())].toSorted())
})

test('a look of somebody that is only told of, as in a photo, leaves the listed one there', () => {
  const visualDescription = 'She looks at a photo of Mara (in mourning).'
  const shot = createSampleShot({ index: 1, visualDescription, requiredAssetNames: BARE })
  const framesWithUnseen = [{ shotId: shot.id, visualDescription, unseenNames: BLACK }]
  const characters = [...BARE, ...BLACK].map((name) => createSampleAsset({ id: name, name }))
  const script = createSampleScript([shot], { characters, framesWithUnseen })
  expect(withWrittenLooks(readScriptMentions(script), shot).requiredAssetNames).toEqual(BARE)
})

test('a clip that an earlier version made in the usual coat keeps it until its words change, also when a neighbour does', () => {
  const characters = [...BARE, ...BLACK].map((name) => createSampleAsset({ id: name, name }))
  const shot = createSampleShot({
    ...{ index: 1, visualDescription: 'Mara (in mourning) waits.', requiredAssetNames: BARE, referencedAssetIds: BARE },
    ...{ finalPrompt: '@Mara waits.', finalPromptSource: 'optimized', finalPromptStatus: 'ready' },
    finalPromptMentionRefs: [createAssetMentionRef(characters[0]!)],
  })
  const opened = keepReferencesOfFilmedShots(createSampleScript([shot], { characters }), new Set([shot.id]))
  const stale = { ...opened.shots[0]!, finalPromptStatus: 'stale' } as const
  const reworded = { ...stale, visualDescription: 'Mara (in mourning) turns.' }
  expect([stale, reworded].map((told) => deriveScriptShotReferencedAssetIds(opened, told))).toEqual([BARE, BLACK])
})
