import { expect, test } from 'vitest'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import { syncScriptShotAssetReferences } from '../mentions/script-asset-mentions'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { addShot, planShotMerge, splitShotUnit } from '../shots/shot-arrangement'
import { createTextPatch } from '../shots/shot-patches'
import { updateShot } from '../shots/shot-updates'
import { editScript } from '../shots/storyboard-edits'
import { createSampleAsset } from './sample-assets'

const characters = ['Ada', 'Ada·riding habit', 'Ada·mourning', 'Ben'].map((name) =>
  createSampleAsset({ id: name, kind: 'character', name }),
)
const scenes = ['Stable', 'Graveyard'].map((name) => createSampleAsset({ id: name, kind: 'scene', name }))

/** She rides in the first scene and mourns in the second. The user adds a row behind them. */
const added = editScript(
  syncScriptShotAssetReferences(
    createSampleScript(
      [
        createSampleShot({ index: 1, sceneNo: 1, visualDescription: 'Ada rides in.', requiredAssetNames: ['Stable', 'Ada·riding habit'] }),
        createSampleShot({ index: 2, sceneNo: 1, visualDescription: 'Ben greets Ada.', requiredAssetNames: ['Stable', 'Ben'] }),
        createSampleShot({ index: 3, sceneNo: 2, visualDescription: 'Ada kneels.', requiredAssetNames: ['Graveyard', 'Ada·mourning'] }),
      ],
      { characters, scenes },
    ),
  ).script,
  (script) => addShot(script, 'new'),
)

const write = (
  script: GeneratedScript,
  text: string,
  shotId = 'new',
  field: 'visualDescription' | 'dialogueOrNarration' = 'visualDescription',
) => {
  const mentionRefs = characters.flatMap(({ id, name }) =>
    text.includes(`@${name}.`) ? { id, label: name, source: 'script_asset' as const, scriptAssetId: id } : [],
  )
  return editScript(script, (before) => updateShot(before, shotId, (unit) => createTextPatch(before, unit, { field, text, mentionRefs })))
}
const shownIn = ({ shots }: GeneratedScript, shotId = 'new') => {
  const { referencedAssetIds } = shots.find(({ id }) => id === shotId) as GeneratedScriptShot
  return referencedAssetIds.filter((id) => id !== 'Stable' && id !== 'Graveyard')
}

test('whoever comes into a new row looks as its scene shows them, until the words say otherwise', () => {
  const written = write(added, 'Ben comforts Ada.')
  expect(shownIn(written)).toEqual(['Ada·mourning', 'Ben'])
  expect(shownIn(write(written, 'Ben walks away.'))).toEqual(['Ben'])
  expect(shownIn(write(written, 'Ben dreams of @Ada.'))).toEqual(['Ada'])
  expect(shownIn(write(written, 'Ada·riding habit greets Ben.'))).toEqual(['Ada·riding habit', 'Ben'])
  // Also where the scene has changed since: the row may have its clip.
  const changed = write(written, 'And so kneels @Ada.', 'shot-3')
  expect(shownIn(write(changed, 'Ben comforts poor Ada.'))).toEqual(['Ada·mourning', 'Ben'])
  expect(shownIn(write(added, 'In the Stable, Ben waits for Ada.'))).toEqual(['Ada', 'Ben'])
})

test('so does whoever says a line in a row that is written anew', () => {
  const speak = (text: string) => shownIn(write(write(added, text), 'Ada: "Farewell."', 'new', 'dialogueOrNarration'))
  expect(speak('A hand on a gravestone.')).toEqual(['Ada·mourning'])
  expect(speak('Ben comforts Ada.')).toEqual(['Ada·mourning', 'Ben'])
})

test('a row that is dragged into another scene is dressed for that one, and back again', () => {
  const drag = (script: GeneratedScript, sourceId: string, targetId: string) =>
    editScript(script, (before) => planShotMerge(before, { targetId, sourceId, position: 'after' }, () => 'other')?.script)
  const riding = drag(write(added, 'Ben comforts Ada.'), 'new', 'shot-1')
  expect(shownIn(riding, 'shot-1')).toEqual(['Ada·riding habit', 'Ben'])
  const apart = editScript(riding, (before) => splitShotUnit(before, 'shot-1', () => 'other'))
  expect(shownIn(drag(apart, 'new', 'shot-3'), 'shot-3')).toEqual(['Ada·mourning', 'Ben'])
})

test('whoever is marked in a look is shown in that one alone', () => {
  expect(shownIn(write(added, 'And so rides @Ada.', 'shot-1'), 'shot-1')).toEqual(['Ada'])
})

test('whoever a row shows already keeps the look, and with it the clip', () => {
  expect(shownIn(added, 'shot-2')).toEqual(['Ben', 'Ada'])
  expect(shownIn(write(added, 'Ben greets Ada warmly.', 'shot-2'), 'shot-2')).toEqual(['Ben', 'Ada'])
})
