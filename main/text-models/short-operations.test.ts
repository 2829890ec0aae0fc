import { expect, test } from 'vitest'
import {
  createScriptSpreadsheetDurationPlanningRequest,
  mergeScriptSpreadsheetDurationPlan,
} from '#schema/scripts/spreadsheets/import-duration-planning'
import { createSampleAsset } from '#schema/scripts/assets/sample-assets'
import { createScriptShotGroupingRequest } from '#schema/scripts/grouping/shot-grouping'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { importScriptSpreadsheet } from '#schema/scripts/spreadsheets/spreadsheet-import'
import { testTextModel } from './test-text-model'

function planningRequest() {
  const csv = '镜号,时长,画面\n1,0.8,灯灭了\n2,20,渡船过河\n3,,林夏跳下船，回过头\n'
  const script = importScriptSpreadsheet({ bytes: Buffer.from(csv), fileName: 'shots.csv', locale: 'zh' })
  return { script, request: createScriptSpreadsheetDurationPlanningRequest({ script, locale: 'zh' }) }
}

test('authored rows outside the limits of the video model do not fail the duration plan', async () => {
  const { client } = await testTextModel('openrouter')
  const { script, request } = planningRequest()
  const merged = mergeScriptSpreadsheetDurationPlan(script, (await client.generateScript(request)).script)
  expect(merged?.shots.map(({ editorialDurationSeconds }) => editorialDurationSeconds)).toEqual([0.8, 20, 2.5])
})

test.each([
  ['beyond the cap', [[3, 16, 2]]],
  ['with a fraction of a second', [[3, 4.5, 2]]],
  ['that plays longer than its clip', [[3, 4, 5]]],
  [
    'for a row that was not sent',
    [
      [3, 4, 2],
      [4, 4, 2],
    ],
  ],
])('a planned duration %s fails the plan', async (_, rows) => {
  const { client, standIn } = await testTextModel()
  const durations = rows.map(([index, durationSeconds, editorialDurationSeconds]) => ({ index, durationSeconds, editorialDurationSeconds }))
  standIn.rewriteNext('durations', () => JSON.stringify({ durations }))
  await expect(client.generateScript(planningRequest().request)).rejects.toThrow('incomplete or invalid plan')
})

test('the plans for a long storyboard are not cut off', async () => {
  const { client, standIn } = await testTextModel()
  const rows = Array.from({ length: 400 }, (_, row) => `${row + 1},,林夏划船`).join('\n')
  const script = importScriptSpreadsheet({ bytes: Buffer.from(`镜号,时长,画面\n${rows}`), fileName: 'shots.csv', locale: 'zh' })
  const spacious = (text: string) => JSON.stringify(JSON.parse(text), null, 3)
  for (const step of ['grouping', 'durations'] as const) standIn.rewriteNext(step, spacious)
  const { shotGroupingPlan } = await client.generateScript(createScriptShotGroupingRequest({ script, locale: 'zh' }))
  expect(shotGroupingPlan?.groups.flatMap(({ segments }) => segments)).toHaveLength(400)
  const plan = await client.generateScript(createScriptSpreadsheetDurationPlanningRequest({ script, locale: 'zh' }))
  expect(plan.script.shots).toHaveLength(400)
})

test('a column is mapped once, and only when it was sent', async () => {
  const { client, standIn } = await testTextModel('custom')
  const columns = [
    { index: 0, label: '对白', samples: ['走吧'] },
    { index: 4, label: '?', samples: ['渡船慢慢离岸'] },
  ]
  expect((await client.analyzeScriptSpreadsheetColumns({ columns })).mapping).toEqual({ dialogue: 0, visualDescription: 4 })

  const careless = {
    mapping: { dialogue: 4, visualDescription: 4, sound: 7, scene: '0' },
    confidence: { visualDescription: 3, dialogue: 1 },
  }
  standIn.rewriteNext('columns', () => JSON.stringify(careless))
  const { mapping, confidence } = await client.analyzeScriptSpreadsheetColumns({ columns })
  expect([mapping, confidence]).toEqual([{ visualDescription: 4 }, { visualDescription: 1 }])
})

test('a description is organised and a prompt polished through Gemini’s chat completions', async () => {
  const { client, standIn } = await testTextModel('gemini', { apiMode: 'openai-compatible' })
  expect((await client.organizeAssetDescription({ kind: 'prop', name: '马灯', description: '铁皮马灯' })).imagePrompt).toBe('铁皮马灯')
  expect((await client.optimizeVideoPrompt({ prompt: '@林夏 等了3秒', optimizationMode: 'polish' })).prompt).toBe('@林夏 等了3秒。')
  expect(standIn.requests.map(({ json }) => json.response_format)).toMatchObject([
    { type: 'json_object' },
    { json_schema: { name: 'video_prompt' } },
  ])
})

test('a prompt that was cut off fails although its JSON is whole', async () => {
  const { client, standIn } = await testTextModel()
  standIn.rewriteNext('optimize', (text) => text + ' '.repeat(120_000))
  await expect(client.optimizeVideoPrompt({ prompt: '渡船离岸' })).rejects.toThrow('[VIDEO_PROMPT_TIMELINE_INCOMPLETE]')
})

const withCommas = (text: string) => text.replaceAll(/(?<=["\]}])(?=[\]}])/gu, ',\n')
const withRawBreaks = (text: string) => text.replaceAll('\\n', '\n').replace('","', '\n\t","')

test.each([
  ['commas behind the last members', withCommas],
  ['line breaks as they are', withRawBreaks],
  ['both', (text: string) => withRawBreaks(withCommas(text))],
])('answers with %s are not bought twice', async (_, slip) => {
  const { client, standIn, paidSteps } = await testTextModel()
  const request = { prompt: '林夏在码头等船。\n她说：“走吧。”', responseMode: 'text_parallel_pipeline' } as const
  const plain = await client.generateScript(request)
  for (const step of ['storyboard', 'assets', 'grouping', 'optimize'] as const) standIn.rewriteNext(step, slip)
  const { script } = await client.generateScript(request)
  expect(script.shots.map(({ dialogueOrNarration }) => dialogueOrNarration)).toEqual(
    plain.script.shots.map(({ dialogueOrNarration }) => dialogueOrNarration),
  )
  await client.generateScript(createScriptShotGroupingRequest({ script, locale: 'zh' }))
  expect((await client.optimizeVideoPrompt({ prompt: '渡船离岸', durationSeconds: 5 })).prompt).toContain('渡船')
  expect(paidSteps().filter((step) => step === 'script-repair')).toEqual([])
})

test.each([
  '\nNOT SHOWN: @林夏；船灯',
  '\n**NOT SHOWN:** 林夏、船灯。',
  ' NOT SHOWN: @林夏, @船灯',
  '\n[Not shown: "林夏"; "船灯"]',
  '\nNOT SHOWN: [林夏]; [船灯]',
  '\n> `not shown: 林夏; 船灯`',
  '\n（NOT SHOWN（未出现）：林夏；船灯）',
])('what the model says of whom a rewritten picture no longer shows is no part of the prompt: %j', async (told) => {
  const { client, standIn } = await testTextModel()
  standIn.rewriteNext('optimize', () => JSON.stringify({ prompt: `[0-5秒] 渡船离岸。${told}` }))
  const names = ['林夏', '船灯']
  const assets = names.map((name, at) => createSampleAsset({ id: name, kind: at === 0 ? 'character' : 'prop', name }))
  const listed = { requiredAssetNames: names, formerAssetNames: names, referencedAssetIds: names }
  const shot = createSampleShot({ index: 1, durationSeconds: 5, visualDescription: '渡船离岸。', ...listed })
  const sourceScript = createSampleScript([shot], { characters: assets.slice(0, 1), props: assets.slice(1) })
  const order = { prompt: '渡船离岸', sourceScript, sourceScriptShotId: shot.id }
  const { prompt, notShown } = await client.optimizeVideoPrompt(order)
  expect({ prompt, notShown }).toEqual({ prompt: '[0-5秒] 渡船离岸。', notShown: [{ startSeconds: 0, labels: ['林夏', '船灯'] }] })
})

test('what the user has written of whom a picture is not to show stays', async () => {
  const { client, standIn } = await testTextModel()
  const prompt = 'The ferry leaves.\nNot shown: the ferryman.'
  expect((await client.optimizeVideoPrompt({ prompt, optimizationMode: 'polish' })).prompt).toBe(prompt)
  standIn.rewriteNext('optimize', () => JSON.stringify({ prompt }))
  expect((await client.optimizeVideoPrompt({ prompt })).prompt).toBe(prompt)
  const inCapitals = 'The ferry leaves.\nNOT SHOWN: the ferryman.'
  standIn.rewriteNext('optimize', () => JSON.stringify({ prompt: `${inCapitals}\nPLAYS IN: the harbour` }))
  expect((await client.optimizeVideoPrompt({ prompt: inCapitals })).prompt).toBe(inCapitals)
})

test('a bare prompt is taken as it is, and a refusal never', async () => {
  const { client, standIn } = await testTextModel()
  standIn.rewriteNext('optimize', () => '[0-5秒] 渡船离岸，船灯照着水面。')
  expect((await client.optimizeVideoPrompt({ prompt: '渡船离岸' })).prompt).toBe('[0-5秒] 渡船离岸，船灯照着水面。')
  standIn.rewriteNext('optimize', () => "I'm sorry, but I can't help with that.")
  await expect(client.optimizeVideoPrompt({ prompt: '渡船离岸' })).rejects.toThrow()
})
