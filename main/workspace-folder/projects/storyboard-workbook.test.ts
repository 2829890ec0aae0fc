import { expect, test } from 'vitest'
import { SCRIPT_SPREADSHEET_FIELDS } from '#schema/production/spreadsheet-source'
import { createSampleScript, createSampleShot } from '#schema/scripts/sample-scripts'
import { parseScriptSpreadsheet } from '#schema/scripts/spreadsheets/storyboard-spreadsheet'
import { createWorkspaceStoryboardXlsx } from './storyboard-workbook'

const cases = [
  { visualDescription: 'Lin opens the door.', header: 'Visual description' },
  { visualDescription: '林推开门。', header: '画面描述' },
  { visualDescription: 'リンが戸を開ける。', header: '映像' },
]
for (const { visualDescription, header } of cases)
  test(`the workbook of “${visualDescription}” has headings in its language, by which every column is known again`, () => {
    const bytes = createWorkspaceStoryboardXlsx(createSampleScript([createSampleShot({ index: 1, visualDescription })]))
    const { rows, preview } = parseScriptSpreadsheet({ bytes, fileName: 'Plan.xlsx' })
    expect(rows[0]?.cells[2]).toBe(header)
    expect(preview.suggestedMapping).toEqual(Object.fromEntries(SCRIPT_SPREADSHEET_FIELDS.map((field, column) => [field, column])))
  })
