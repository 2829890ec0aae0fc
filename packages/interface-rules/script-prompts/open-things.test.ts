import { expect, test } from 'vitest'
import type { ScriptData } from '#schema/canvas/node-data'
import type { GeneratedScript } from '#schema/production/generated-script'
import { readNotShown } from '#schema/prompts/writing/not-shown'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { buildVideoPromptOptimizationRequest } from '#schema/scripts/prompt-sources/video-prompt-optimization'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { createTextPatch } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { editScript } from '#schema/scripts/shots/storyboard-edits'
import { attachSingleShotTimeline } from '#schema/scripts/shots/timeline-segment'
import { buildScriptShotPromptOptimizationInput } from './optimization-request'
import { recordPromptAnswer } from './prompt-outcomes'
import { planPromptStart, recordPromptStart } from './prompt-start'

const TOY = '小满握着一只木头小火车。'

function film(): GeneratedScript {
  const rows = [1, 2].map((index) => createSampleShot({ index, visualDescription: '小满坐在窗前。', requiredAssetNames: ['小满'] }))
  const characters = [createSampleAsset({ id: '小满', name: '小满' })]
  const props = ['火车', '花头巾'].map((name) => createSampleAsset({ id: name, kind: 'prop', name }))
  return createSampleScript(
    rows.map((row) => attachSingleShotTimeline(row)),
    { characters, props, editorialShots: rows },
  )
}

const write = (script: GeneratedScript, text: string, field: 'visualDescription' | 'lightingMood' = 'visualDescription', at = 0) =>
  editScript(script, (before) =>
    updateShot(before, before.shots[at]!.id, (unit) => createTextPatch(before, unit, { field, text, mentionRefs: [] })),
  )

const requestFor = (script: GeneratedScript) =>
  buildVideoPromptOptimizationRequest(buildScriptShotPromptOptimizationInput({ shot: script.shots[0]!, script }))

const listAsked = (script: GeneratedScript) => JSON.parse(requestFor(script).split('\n').at(-1)!).openThingsPerCut?.[0].things

/** As a model words it that marks whom the picture shows, and not the toy. */
function compose(script: GeneratedScript, says = ''): GeneratedScript {
  const data: ScriptData & { script: GeneratedScript } = { script }
  const start = planPromptStart(data, script.shots.slice(0, 1), undefined)
  const [{ shotId, task }] = start.targets as [(typeof start.targets)[number]]
  const { visualDescription, durationSeconds } = script.shots[0]!
  const prompt = `[0-${durationSeconds}秒] 开场\n画面：${visualDescription.replace('小满', '@小满')}\n${says}`
  return recordPromptAnswer(recordPromptStart(data, start), shotId, task, readNotShown(prompt, requestFor(script)))!.script!
}

const listSent = ({ shots }: GeneratedScript) => shots[0]!.referencedAssetIds

test.each([
  { says: 'NOT MEANT: 火车', sent: ['小满'], prompt: '@小满握着一只木头小火车。' },
  { says: 'NOT MEANT: nothing', sent: ['小满', '火车'], prompt: '@小满握着一只木头小@火车。' },
  { says: '', sent: ['小满', '火车'], prompt: '@小满握着一只木头小@火车。' },
])('a toy train is sent as the train unless the model reads that it is none: $says', ({ says, sent, prompt }) => {
  const composed = compose(write(film(), TOY), says)
  expect(listSent(composed)).toEqual(sent)
  expect(composed.shots[0]!.finalPrompt).toContain(`画面: ${prompt}\n`)
})

test('it stays a toy until the picture tells of the train', () => {
  const toy = compose(write(film(), TOY), 'NOT MEANT: 火车')
  const edited = [write(toy, '昏暗', 'lightingMood'), write(toy, '雨。', 'visualDescription', 1), write(toy, `夜里，${TOY}`)]
  expect(edited.map((script) => [listAsked(script), listSent(script), listSent(compose(script))])).toEqual(
    edited.map(() => [undefined, ['小满'], ['小满']]),
  )
  const train = write(toy, '小满望着火车开走。')
  expect([listAsked(train), listSent(train), listSent(compose(train, 'NOT MEANT: nothing'))]).toEqual([
    ['火车'],
    ['小满', '火车'],
    ['小满', '火车'],
  ])
})

test('the model is asked only of things that somebody has written into a picture without marking them', () => {
  const worded = compose(write(film(), TOY))
  const beside = write(worded, '雨。', 'visualDescription', 1)
  const scripts = [film(), write(film(), '小满裹着花头巾望着火车。'), write(film(), '@小满握着一只木头小火车。'), beside]
  expect(scripts.map(listAsked)).toEqual([undefined, ['火车', '花头巾'], undefined, undefined])
  expect(beside.shots[0]!.finalPromptStatus).toBe('stale')
})
