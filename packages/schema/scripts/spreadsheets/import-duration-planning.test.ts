import { expect, test } from 'vitest'
import type { GeneratedScriptShot } from '../../production/generated-script'
import {
  createScriptSpreadsheetDurationPlanningRequest,
  mergeScriptSpreadsheetDurationPlan,
  requiresScriptSpreadsheetDurationPlanning,
} from './import-duration-planning'
import { createTextWorkbook } from './sample-workbook'
import { importScriptSpreadsheet } from './spreadsheet-import'

const importRows = (...rows: string[][]) =>
  importScriptSpreadsheet({ bytes: createTextWorkbook([['时长', '画面'], ...rows]), fileName: 'a.xlsx', locale: 'zh' })
const source = importRows(['2.5', '雨夜'], ['', '木门打开'])
const plan = (fields: Partial<GeneratedScriptShot>) => ({
  shots: source.shots.map((shot) => ({ ...shot, durationSeconds: 9, editorialDurationSeconds: 7, ...(shot.index === 2 && fields) })),
})

test('the planning model sees which lengths are the user’s', () => {
  const { sourceText, prompt, ...request } = createScriptSpreadsheetDurationPlanningRequest({ script: source, locale: 'en' })
  expect(sourceText.split('\n\n').map((block) => block.split('\n').slice(0, 4))).toEqual([
    ['[SHOT_0001]', 'durationMode: authored', 'durationSeconds: 4', 'editorialDurationSeconds: 2.5'],
    ['[SHOT_0002]', 'durationMode: automatic', 'visualDescription: 木门打开', 'shotSize: '],
  ])
  expect(prompt).toContain('exactly 2 shots')
  expect(request).toMatchObject({ targetShotCount: 2, generationDurationCapSeconds: 15 })
})

test('a plan changes only rows without a length', () => {
  expect(requiresScriptSpreadsheetDurationPlanning(source)).toBe(true)
  expect(requiresScriptSpreadsheetDurationPlanning(importRows(['2', 'a']))).toBe(false)
  const planned = mergeScriptSpreadsheetDurationPlan(source, plan({}))
  expect(planned?.shots.map((shot) => [shot.durationSeconds, shot.editorialDurationSeconds])).toEqual([
    [4, 2.5],
    [9, 7],
  ])
  expect(planned?.durationSuggestion).toBe('9.5s')
  expect(planned && mergeScriptSpreadsheetDurationPlan(planned, plan({}))).toEqual(planned)
})

test('an editorial length that the clip can’t hold becomes the length of the clip', () => {
  for (const editorialDurationSeconds of [9.5, 0.3, undefined, Number.NaN]) {
    expect(mergeScriptSpreadsheetDurationPlan(source, plan({ editorialDurationSeconds }))?.shots[1]).toMatchObject({
      editorialDurationSeconds: 9,
    })
  }
})

test('a plan that fits any row badly is refused as a whole', () => {
  const misfits = [plan({ durationSeconds: 7.5 }), plan({ durationSeconds: 3 }), plan({ durationSeconds: 31 }), plan({ index: 3 })]
  for (const misfit of [...misfits, { shots: plan({}).shots.slice(1) }]) {
    expect(mergeScriptSpreadsheetDurationPlan(source, misfit)).toBeUndefined()
  }
})
