import { expect, test } from 'vitest'
import type { GeneratedScript } from '../../production/generated-script'
import { syncScriptShotAssetReferences } from '../mentions/script-asset-mentions'
import { createSampleScript, createSampleShot } from '../sample-scripts'
import { mergeGeneratedScriptShots } from '../shots/shot-merging'
import { createSegmentTextPatch, createTextPatch, type ShotTextEdit } from '../shots/shot-patches'
import { updateShot } from '../shots/shot-updates'
import { editScript } from '../shots/storyboard-edits'
import { callWithoutFormerLooks } from './named-looks'
import { createSampleAsset } from './sample-assets'

const create = (texts: readonly string[], names = ['Ada', 'Ada·riding habit', 'Ada·mourning']): GeneratedScript => {
  const rows = texts.map((visualDescription, at) =>
    createSampleShot({
      index: at + 1,
      visualDescription,
      requiredAssetNames: ['Ada·riding habit'],
      cameraMotion: 'Follow Ada·riding habit',
    }),
  )
  const shot = mergeGeneratedScriptShots(rows)?.shot ?? rows[0]!
  const characters = names.map((name) => createSampleAsset({ id: name, kind: 'character', name }))
  return syncScriptShotAssetReferences(createSampleScript([shot], { characters })).script
}

const write = (script: GeneratedScript, text: string) =>
  editScript(script, (before) =>
    updateShot(before, before.shots[0]!.id, (unit) => {
      const edit: ShotTextEdit = { field: 'visualDescription', text, mentionRefs: [] }
      return unit.timelineSegments ? createSegmentTextPatch(before, unit, 0, edit) : createTextPatch(before, unit, edit)
    }),
  )

const shownIn = ({ shots: [shot] }: GeneratedScript) => shot!.referencedAssetIds

test.each([
  ['Ada·riding habit waits.', 'Ada waits.', 'Ada'],
  ['Ada·riding habit waits.', 'Ada·mourning waits.', 'Ada·mourning'],
  // It still says what she wears.
  ['Ada·riding habit waits.', 'Ada waits in her riding habit.', 'Ada·riding habit'],
  // So did the scene all along.
  ['Ada waits.', 'Ada waits long.', 'Ada·riding habit'],
])('"%s" shows in "%s" %s', (text, written, shown) => {
  const script = create([text])
  expect(shownIn(write(script, written))).toEqual([shown])
  expect(write(write(script, written), text).shots[0]!.requiredAssetNames).toEqual(['Ada·riding habit'])
})

test('nobody takes off the only look', () => {
  expect(shownIn(write(create(['Ada·riding habit waits.'], ['Ada·riding habit', 'Ada·mourning']), 'Ada waits.'))).toEqual([
    'Ada·riding habit',
  ])
})

test('another shot of the clip keeps the look, and only what is told of the first one calls her by the bare name', () => {
  const script = write(create(['Ada·riding habit waits.', 'Ada·riding habit leaves.']), 'Ada waits.')
  expect(shownIn(script)).toEqual(['Ada', 'Ada·riding habit'])
  const told = callWithoutFormerLooks(script, script.shots[0]!)
  expect(told.timelineSegments!.map(({ cameraMotion }) => cameraMotion)).toEqual(['Follow Ada', 'Follow Ada·riding habit'])
})
