import { strToU8, zipSync } from 'fflate'
import {
  type GeneratedScript,
  type GeneratedScriptShot,
  SHOT_CONTENT_FIELDS,
  SHOT_TEXT_FIELDS,
  SHOT_TEXTS,
} from '#schema/production/generated-script'
import { SCRIPT_SPREADSHEET_FIELDS, type ScriptSpreadsheetField } from '#schema/production/spreadsheet-source'
import { followShotEdits } from '#schema/scripts/follow-shot-edits'
import { headerAliases } from '#schema/scripts/spreadsheet-headers'

/** What a row can change of a shot that is there already. */
const EDITABLE_FIELDS = ['index', 'durationSeconds', 'editorialDurationSeconds', ...SHOT_CONTENT_FIELDS, 'spreadsheetSource'] as const

const SCHEMAS = 'http://schemas.openxmlformats.org'
const SHEET_NAMESPACE = `${SCHEMAS}/spreadsheetml/2006/main`
const RELATIONSHIP_TYPES = `${SCHEMAS}/officeDocument/2006/relationships`
const SHEET_TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/** One row for each shot. The same script always gives the same bytes. */
export function createWorkspaceStoryboardXlsx(script: GeneratedScript): Uint8Array {
  const headers = SCRIPT_SPREADSHEET_FIELDS.map((field) => headerAliases[field][0])
  const rows = [headers, ...listRowShots(script).map(storyboardRow)].map(
    (cells, row) =>
      `<row r="${row + 1}">${cells.map((value, column) => renderCell(value, `${String.fromCharCode(65 + column)}${row + 1}`)).join('')}</row>`,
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

/** Rows and shots belong together by their position. */
export function mergeWorkspaceStoryboard({ shotLinks: _shotLinks, ...script }: GeneratedScript, read: GeneratedScript): GeneratedScript {
  const current = listRowShots(script)
  const merged = read.shots.map((shot, position) => mergeShot(current[position], shot))
  const { shots } = followShotEdits(
    { ...script, shots: current, editorialShots: undefined },
    { ...script, shots: merged, editorialShots: undefined },
  )
  return { ...script, editorialShots: shots, shots }
}

function mergeShot(current: GeneratedScriptShot | undefined, read: GeneratedScriptShot): GeneratedScriptShot {
  if (!current) return read
  const edited = Object.fromEntries(EDITABLE_FIELDS.map((field) => [field, read[field]]))
  return { ...current, ...edited, sourceUnitId: read.sourceUnitId ?? current.sourceUnitId, finalPromptStatus: 'stale' }
}

function listRowShots({ editorialShots, shots }: GeneratedScript): GeneratedScriptShot[] {
  return editorialShots?.length ? editorialShots : shots
}

function storyboardRow(shot: GeneratedScriptShot, position: number): (string | number | undefined)[] {
  const plan = shot.directorPlan
  const cells: { [Field in ScriptSpreadsheetField]?: string | number } = {
    ...Object.fromEntries(SHOT_TEXT_FIELDS.map((field) => [SHOT_TEXTS[field].column, shot[field]])),
    shotNumber: position + 1,
    duration: shot.editorialDurationSeconds ?? shot.durationSeconds,
    scene: plan?.sceneLocation,
    props: shot.requiredAssetNames?.join('、'),
    emotionChange: shot.emotionChange ?? plan?.blocking,
    continuity: [plan?.openingFrame, plan?.closingFrame, plan?.transitionIntent].filter(Boolean).join('\n'),
  }
  return SCRIPT_SPREADSHEET_FIELDS.map((field) => cells[field])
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
