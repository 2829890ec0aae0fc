import { strToU8, zipSync } from 'fflate'
import { type GeneratedScript, type GeneratedScriptShot, SHOT_TEXT_FIELDS, SHOT_TEXTS } from '#schema/production/generated-script'
import { SCRIPT_SPREADSHEET_FIELDS, type ScriptSpreadsheetField, type SpreadsheetSourceCell } from '#schema/production/spreadsheet-source'
import { resolveGeneratedScriptEditorialShots } from '#schema/production/shots/editorial-shots'
import { headerAliases } from '#schema/scripts/spreadsheets/spreadsheet-headers'
import { readWrittenLanguage } from '#schema/text-language'

type Cells = { [key: string]: string | number | undefined }

const SCHEMAS = 'http://schemas.openxmlformats.org'
const SHEET_NAMESPACE = `${SCHEMAS}/spreadsheetml/2006/main`
const RELATIONSHIP_TYPES = `${SCHEMAS}/officeDocument/2006/relationships`
const SHEET_TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/** The import knows a column by any of these. Chinese sheets carry the first of the names that it lists. */
const HEADERS: Record<'en' | 'ja', Record<ScriptSpreadsheetField, string>> = {
  en: {
    shotNumber: 'Shot',
    duration: 'Duration',
    visualDescription: 'Visual description',
    characters: 'Characters',
    scene: 'Scene',
    props: 'Props',
    shotSize: 'Shot size',
    lightingMood: 'Lighting',
    dialogue: 'Dialogue/narration',
    sound: 'Sound effect',
    cameraMotion: 'Camera motion',
    emotionChange: 'Performance',
    continuity: 'Continuity',
  },
  ja: {
    shotNumber: 'カット',
    duration: '尺',
    visualDescription: '映像',
    characters: '登場人物',
    scene: '場所',
    props: '小道具',
    shotSize: 'ショットサイズ',
    lightingMood: '照明',
    dialogue: 'セリフ',
    sound: '効果音',
    cameraMotion: 'カメラワーク',
    emotionChange: '演技',
    continuity: 'つながり',
  },
}

/** One row for each shot. The same script always gives the same bytes. */
export function createWorkspaceStoryboardXlsx(script: GeneratedScript): Uint8Array {
  const shots = resolveGeneratedScriptEditorialShots(script)
  const remarks = new Set(
    shots.flatMap((shot) => shot.spreadsheetSource?.cells.flatMap((cell) => (cell.mappedField ? [] : cellKey(cell))) ?? []),
  )
  const columns = [...SCRIPT_SPREADSHEET_FIELDS, ...remarks]
  const language = readWrittenLanguage(shots.map(({ visualDescription }) => visualDescription).join('\n'))
  const nameColumn = (field: ScriptSpreadsheetField) => (language === 'zh' ? headerAliases[field][0] : HEADERS[language][field])
  const headers = [...SCRIPT_SPREADSHEET_FIELDS.map(nameColumn), ...remarks]
  const cells = shots.map((shot, position) => storyboardRow(script, shot, position))
  const rows = [headers, ...cells.map((row) => columns.map((column) => row[column]))].map(
    (row, index) =>
      `<row r="${index + 1}">${row.map((value, column) => renderCell(value, columnName(column) + String(index + 1))).join('')}</row>`,
  )
  const parts = {
    '[Content_Types].xml':
      `<Types xmlns="${SCHEMAS}/package/2006/content-types">` +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      '<Default Extension="xml" ContentType="application/xml"/>' +
      `<Override PartName="/xl/workbook.xml" ContentType="${SHEET_TYPES}.sheet.main+xml"/>` +
      `<Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SHEET_TYPES}.worksheet+xml"/></Types>`,
    '_rels/.rels': renderRelationship('officeDocument', 'xl/workbook.xml'),
    'xl/workbook.xml': `<workbook xmlns="${SHEET_NAMESPACE}" xmlns:r="${RELATIONSHIP_TYPES}"><sheets><sheet name="Storyboard" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': renderRelationship('worksheet', 'worksheets/sheet1.xml'),
    'xl/worksheets/sheet1.xml': `<worksheet xmlns="${SHEET_NAMESPACE}"><sheetData>${rows.join('')}</sheetData></worksheet>`,
  }
  const files = Object.entries(parts).map(([name, xml]) => [
    name,
    strToU8(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${xml}`),
  ])
  // An archive's times are local ones.
  return zipSync(Object.fromEntries(files), { mtime: new Date(1980, 0, 1) })
}

/** Each row's texts stand in their own columns, and none of them twice. What an imported sheet said beyond them stays as it was. */
function storyboardRow(script: GeneratedScript, shot: GeneratedScriptShot, position: number): Cells {
  const plan = shot.directorPlan
  const source = readSourceCells(shot)
  const names = shot.requiredAssetNames ?? []
  const [characters, scenes] = [script.characters, script.scenes].map((assets) =>
    names.filter((name) => assets.some((asset) => [asset.name, asset.proposedName, ...(asset.aliases ?? [])].includes(name))),
  )
  const props = names.filter((name) => !characters?.includes(name) && !scenes?.includes(name))
  const told = new Set<string | undefined>(SHOT_TEXT_FIELDS.map((field) => shot[field]))
  const untold = (...texts: (string | undefined)[]) => [...new Set(texts)].filter((text) => text && !told.has(text)).join('\n')
  return {
    ...source,
    ...Object.fromEntries(SHOT_TEXT_FIELDS.map((field) => [SHOT_TEXTS[field].column, shot[field]])),
    shotNumber: position + 1,
    duration: shot.editorialDurationSeconds ?? shot.durationSeconds,
    characters: source.characters ?? characters?.join('、'),
    scene: plan?.sceneLocation || scenes?.join('、'),
    props: source.props ?? props.join('、'),
    emotionChange: shot.emotionChange || untold(plan?.blocking),
    continuity: source.continuity ?? untold(plan?.openingFrame, plan?.closingFrame, plan?.transitionIntent),
  }
}

export function cellKey({ mappedField, header }: SpreadsheetSourceCell): string {
  return mappedField ?? header
}

/** By field, or by the column's header where that stands for none. */
function readSourceCells({ spreadsheetSource }: GeneratedScriptShot): { [key: string]: string } {
  return Object.fromEntries(spreadsheetSource?.cells.map((cell) => [cellKey(cell), cell.value]) ?? [])
}

/** "A" for 0, "AA" for 26. */
function columnName(column: number): string {
  const last = String.fromCharCode(65 + (column % 26))
  return column < 26 ? last : columnName(Math.floor(column / 26) - 1) + last
}

function renderCell(value: string | number | undefined, reference: string): string {
  if (typeof value === 'number') return `<c r="${reference}"><v>${value}</v></c>`
  return `<c r="${reference}" t="inlineStr"><is><t xml:space="preserve">${escapeCellText(String(value ?? ''))}</t></is></c>`
}

/** XML can't hold control characters, so workbooks write them as "_x0007_", and guard a text that looks so. */
function escapeCellText(text: string): string {
  return text
    .replace(
      /(?![\t\n])[\p{Cc}\p{Cs}\uFFFE\uFFFF]|_(?=x[0-9a-fA-F]{4}_)/gu,
      (found) => `_x${found.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`,
    )
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
}

function renderRelationship(type: string, target: string): string {
  return `<Relationships xmlns="${SCHEMAS}/package/2006/relationships"><Relationship Id="rId1" Type="${RELATIONSHIP_TYPES}/${type}" Target="${target}"/></Relationships>`
}
