import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  createScriptSpreadsheetAssetAuditRequest,
  mergeScriptSpreadsheetAssetAudit,
  mergeSpreadsheetAssetCollection,
} from './import-asset-audit'
import { createSampleAsset } from '../assets/sample-assets'
import { createSampleScript } from '../sample-scripts'
import { createTextWorkbook } from './sample-workbook'
import { createRetainedScriptShotGroupingPlan, materializeScriptShotGrouping } from '../grouping/shot-grouping'
import { importScriptSpreadsheet } from './spreadsheet-import'

const rows = [
  ['画面', '对白'],
  ['陈伯敲门', ''],
  ['林夏点灯', '船夫：有人吗？'],
]
const imported = importScriptSpreadsheet({ bytes: createTextWorkbook(rows), fileName: 'a.xlsx', locale: 'zh' })
const audited = createSampleScript(
  imported.shots
    .toReversed()
    .map((shot) => ({ ...shot, index: 0, requiredAssetNames: shot.index === 1 ? ['＠陈伯', '门'] : ['灯', '林夏', '雨'] })),
  {
    characters: [createSampleAsset({ id: 'chen', name: '@陈伯' }), createSampleAsset({ id: 'old', name: '林夏' })],
    props: [createSampleAsset({ id: 'lamp', name: '灯' }), createSampleAsset({ id: 'door', name: '门' })],
    scenes: [createSampleAsset({ id: 'gate', name: '门' })],
  },
)

let warnings: string[]
beforeEach(() => {
  warnings = []
  vi.spyOn(console, 'warn').mockImplementation((message: string) => void warnings.push(message))
})
afterEach(() => vi.restoreAllMocks())

test('the auditing model reads each row under its source unit', () => {
  const { sourceText, targetShotCount } = createScriptSpreadsheetAssetAuditRequest(imported, 'zh')
  const [block = ''] = sourceText.split('\n\n')
  const id = imported.shots[0]?.sourceUnitId
  expect(block.split('\n').slice(0, 3)).toEqual([`[SOURCE_UNIT_${id}]`, `sourceUnitId: ${id}`, 'displayShotIndex: 1'])
  expect(targetShotCount).toBe(2)
})

test('an audit binds rows to assets by their names and changes nothing else', () => {
  const legacy = createSampleAsset({ id: 'legacy', name: '林夏', summary: '从 Excel 分镜识别，出现在镜头 2' })
  const bound = imported.shots.map((shot) => ({ ...shot, requiredAssetNames: ['林夏'], referencedAssetIds: ['legacy'] }))
  const result = mergeScriptSpreadsheetAssetAudit({ ...imported, characters: [legacy], shots: bound }, audited)
  expect(result.characters.map(({ id, name }) => [id, name])).toEqual([
    ['chen', '陈伯'],
    ['old', '林夏'],
  ])
  // Two assets are called 门.
  expect(result.shots.map((shot) => [shot.visualDescription, shot.requiredAssetNames, shot.referencedAssetIds])).toEqual([
    ['陈伯敲门', ['陈伯'], ['chen']],
    ['林夏点灯', ['灯', '林夏'], ['lamp', 'old']],
  ])
  expect(warnings).toEqual(['[script-asset-audit] 1 dialogue speaker(s) have no character asset: 船夫'])
})

test('an audit reaches the rows of grouped units', () => {
  const grouped = materializeScriptShotGrouping(imported, createRetainedScriptShotGroupingPlan(imported))
  const result = grouped && mergeScriptSpreadsheetAssetAudit(grouped, audited)
  expect(result?.shots.map((shot) => shot.timelineSegments?.[0]?.referencedAssetIds)).toEqual([['chen'], ['lamp', 'old']])
})

test('an audited asset gets an id and a prompt of its own', () => {
  const taken = [createSampleAsset({ id: 'a', name: 'alice' }), createSampleAsset({ id: 'b', name: 'Ben' })]
  const found = [
    createSampleAsset({ id: 'x', name: '@Alice' }),
    createSampleAsset({ id: 'a', name: 'Li', visualDescription: 'tall', clothing: 'grey coat' }),
  ]
  const merged = mergeSpreadsheetAssetCollection(taken, found, 'character')
  expect(merged.slice(2)).toMatchObject([{ id: 'script_character_4c69_2', name: 'Li', imagePrompt: 'tall grey coat' }])
})
