import { expect, test } from 'vitest'
import type { ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript } from '#schema/production/generated-script'
import { readNotShown } from '#schema/prompts/writing/not-shown'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { buildVideoPromptOptimizationRequest } from '#schema/scripts/prompt-sources/video-prompt-optimization'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { listAssetsShownIn, listCharactersOnlyHeardIn } from '#schema/scripts/shots/shown-assets'
import { planShotMerge } from '#schema/scripts/shots/shot-arrangement'
import { createSegmentTextPatch, createTextPatch, type ShotTextEdit } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import { attachSingleShotTimeline } from '#schema/scripts/shots/timeline-segment'
import { undoScriptShotPromptGeneration } from './final-prompt-changes'
import { buildScriptShotPromptOptimizationInput } from './optimization-request'
import { recordPromptAnswer, recordPromptEdit } from './prompt-outcomes'
import { planPromptStart, recordPromptStart } from './prompt-start'

const BEHIND_DOOR = 'Rebecca (from behind the door): "Open up!"'

function film(): GeneratedScript {
  const rows = [1, 2].map((index) =>
    createSampleShot({ index, visualDescription: 'Silas sits at the table.', requiredAssetNames: ['Silas'], dialogueOrNarration: '' }),
  )
  const characters = ['Silas', 'Rebecca'].map((name) => createSampleAsset({ id: name, kind: 'character', name }))
  return createSampleScript(
    rows.map((row) => attachSingleShotTimeline(row)),
    { characters, editorialShots: rows },
  )
}

const write = (script: GeneratedScript, text: string, field: ShotTextEdit['field'] = 'dialogueOrNarration') =>
  editScript(script, (before) =>
    updateShot(before, before.shots[0]!.id, (unit) => {
      const edit = { field, text, mentionRefs: [] }
      return unit.timelineSegments!.length > 1 ? createSegmentTextPatch(before, unit, 0, edit) : createTextPatch(before, unit, edit)
    }),
  )

const requestFor = (script: GeneratedScript) =>
  buildVideoPromptOptimizationRequest(buildScriptShotPromptOptimizationInput({ shot: script.shots[0]!, script, locale: 'en' }))

function compose(script: GeneratedScript, says = ''): GeneratedScript {
  const data: ScriptData & { script: GeneratedScript } = { script }
  const start = planPromptStart(data, script.shots.slice(0, 1), undefined)
  const [{ shotId, task }] = start.targets as [(typeof start.targets)[number]]
  const cuts = script.shots[0]!.timelineSegments!.map(({ startSeconds, endSeconds, dialogueOrNarration }, at) =>
    [
      `[${startSeconds}-${endSeconds}s] Opening`,
      'Frame: @Silas sits there.',
      `Speech: ${dialogueOrNarration || 'No dialogue or narration.'}`,
      at === 0 ? says : '',
    ].join('\n'),
  )
  return recordPromptAnswer(recordPromptStart(data, start), shotId, task, readNotShown(cuts.join('\n'), requestFor(script)))!.script!
}

const listShown = (script: GeneratedScript) => listAssetsShownIn(script, script.shots[0]!).map(({ name }) => name)

test.each([
  { line: BEHIND_DOOR, asked: 'Rebecca' },
  { line: 'Rebecca（隔着门）：“开门！”', asked: 'Rebecca' },
  { line: 'Rebecca（戸の向こうから）「開けて！」', asked: 'Rebecca' },
  { line: 'Rebecca: "Open up!"', asked: undefined },
  { line: 'Rebecca (off-screen): "Open up!"', asked: undefined },
  { line: 'Silas (hoarse): "Who is there?"', asked: undefined },
  { line: `Silas: "Who is there?" ${BEHIND_DOOR}`, asked: undefined },
])('the model is asked who is only heard where a note may tell it: $line', ({ line, asked }) => {
  const { openSpeakersPerCut: open } = JSON.parse(requestFor(write(film(), line)).split('\n').at(-1)!)
  expect(open?.[0].speaker).toBe(asked)
})

test.each([
  { says: 'ONLY HEARD: Rebecca', shown: ['Silas'] },
  { says: '**Only heard:** @Rebecca.', shown: ['Silas'] },
  { says: 'ONLY HEARD: nobody', shown: ['Silas', 'Rebecca'] },
  { says: '', shown: ['Silas', 'Rebecca'] },
])('a speaker is seen unless the model reads that they are elsewhere: $says', ({ says, shown }) => {
  const composed = compose(write(film(), BEHIND_DOOR), says)
  const { finalPrompt = '' } = composed.shots[0]!
  expect([listShown(composed), finalPrompt.includes('Off-screen dialogue'), /only heard/iu.test(finalPrompt)]).toEqual([
    shown,
    shown.length === 1,
    false,
  ])
})

test('whoever was only heard is seen again without the note, also in a joined clip, and with the former prompt', () => {
  const merged = editScript(film(), (script) => {
    const [targetId, sourceId] = script.shots.map(({ id }) => id) as [string, string]
    return planShotMerge(script, { targetId, sourceId }, String)?.script
  })
  for (const script of [film(), merged]) {
    const heard = compose(write(script, BEHIND_DOOR), 'ONLY HEARD: Rebecca')
    const darker = write(heard, 'dim', 'lightingMood')
    expect([heard, darker, compose(darker), compose(write(heard, 'Rebecca: "Open up!"'))].map(listShown)).toEqual([
      ['Silas'],
      ['Silas'],
      ['Silas'],
      ['Silas', 'Rebecca'],
    ])
  }
  const seen = compose(write(film(), BEHIND_DOOR))
  const heard = compose(write(seen, 'dim', 'lightingMood'), 'ONLY HEARD: Rebecca')
  const { script: undone } = recordPromptEdit({ script: heard }, heard.shots[0]!.id, undoScriptShotPromptGeneration)!
  expect([seen, heard, undone!].map(listShown)).toEqual([['Silas', 'Rebecca'], ['Silas'], ['Silas', 'Rebecca']])
})

test.each(["Silas looks up. Rebecca's voice comes from the yard.", 'Silas looks up. Somebody calls from the yard.'])(
  'who speaks is only heard in “%s” until somebody shows them',
  (picture) => {
    const first = compose(write(film(), 'Rebecca: "Open up!"'))
    const heard = compose(write(first, picture, 'visualDescription'), 'ONLY HEARD: Rebecca')
    const shown = write(heard, 'Rebecca opens the door for Silas.', 'visualDescription')
    expect([heard, compose(write(heard, 'dim', 'lightingMood')), compose(shown, 'ONLY HEARD: nobody')].map(listShown)).toEqual([
      ['Silas'],
      ['Silas'],
      ['Silas', 'Rebecca'],
    ])
    expect(compose(shown, 'ONLY HEARD: nobody').shots[0]!.speechMode).toBe('dialogue')
  },
)

test('nobody is asked of a shot that only its neighbour has put out of date', () => {
  const first = compose(write(film(), BEHIND_DOOR))
  const around = editScript(first, (script) => updateShot(script, script.shots[1]!.id, () => ({ visualDescription: 'Rain.' })))
  expect([around.shots[0]!.finalPromptStatus, requestFor(around).includes('ONLY HEARD')]).toEqual(['stale', false])
  expect(listShown(compose(around, 'ONLY HEARD: Rebecca'))).toEqual(['Silas', 'Rebecca'])
})

test.each([
  { says: 'NOT SHOWN: Rebecca', heard: ['Rebecca'] },
  { says: 'NOT SHOWN: nobody', heard: [] },
])('whom a rewritten picture no longer shows only lends a voice, though its plan still has them: $says', ({ says, heard }) => {
  const planned = film()
  const directorPlan = { blocking: 'Rebecca stands at the door.' }
  const rows = planned.editorialShots!.map((row) => ({
    ...row,
    ...{ directorPlan, visualDescription: 'Rebecca beckons to Silas.', requiredAssetNames: ['Silas', 'Rebecca'] },
  }))
  const given = { ...planned, shots: rows.map((row) => attachSingleShotTimeline(row)), editorialShots: rows }
  const voiced = write(write(given, 'Silas stops.', 'visualDescription'), 'Rebecca (off-screen): "Come along!"')
  const composed = compose(voiced, says)
  expect(listCharactersOnlyHeardIn(composed, composed.shots[0]!)).toEqual(heard)
})
