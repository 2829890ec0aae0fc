import { strToU8, type Zippable, zipSync } from 'fflate'

const RELATIONSHIPS = `<Relationships><Relationship Id="rId1" Type="styles" Target="styles.xml"/>
  <Relationship Id='rId7' Target='/xl/worksheets/sheet3.xml'/></Relationships>`

/** For tests and measures: a workbook whose first worksheet holds the rows, given as XML. */
export function createSampleWorkbook(rows: string, parts: { sharedStrings?: string; others?: Zippable } = {}): Uint8Array {
  return zipSync({
    'xl/workbook.xml': strToU8(
      '<x:workbook><x:sheets><x:sheet name="Plan" state="hidden" r:id="rId7"/><x:sheet r:id="rId1"/></x:sheets></x:workbook>',
    ),
    'xl/_rels/workbook.xml.rels': strToU8(RELATIONSHIPS),
    'xl/worksheets/sheet3.xml': strToU8(`<?xml version="1.0"?><worksheet><sheetData>${rows}</sheetData></worksheet>`),
    ...(parts.sharedStrings && { 'xl/sharedStrings.xml': strToU8(`<sst>${parts.sharedStrings}</sst>`) }),
    ...parts.others,
  })
}

/** For tests and measures: the same with plain texts. */
export function createTextWorkbook(rows: readonly (readonly string[])[]): Uint8Array {
  const renderCell = (text: string, column: number, row: number) =>
    `<c r="${String.fromCharCode(65 + column)}${row + 1}" t="inlineStr"><is><t>${escapeXml(text)}</t></is></c>`
  return createSampleWorkbook(
    rows.map((cells, row) => `<row r="${row + 1}">${cells.map((text, column) => renderCell(text, column, row)).join('')}</row>`).join(''),
  )
}

function escapeXml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}
