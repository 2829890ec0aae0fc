import { createXmlAttributeReader, readXmlTags } from '../xml-tags'

/** Whoever types "00:04" into a spreadsheet program gets a part of a day that is shown as a time. */

const SECONDS_PER_DAY = 86_400
/** From "h:mm AM/PM" to "h:mm:ss", and from "mm:ss" to "mmss.0". */
const BUILT_IN = new Set([18, 19, 20, 21, 45, 46, 47])
/** Such as "[h]:mm:ss;@". One with a day or a year is a date. */
const TIME_FORMAT = /^(?:\[\$[^\]]*\])?[hms[\]:.0\\ ]*[hs][hms[\]:.0\\ ]*(?:am\/pm)?(?:;.*)?$/iu
const MAX_CODE_LENGTH = 100

const readNumber = createXmlAttributeReader('numFmtId')
const readCode = createXmlAttributeReader('formatCode')

/** The positions of a workbook's cell styles that show numbers as times. */
export function readTimeStyles(stylesXml: string): Set<number> {
  const formats = new Set(BUILT_IN)
  const styles = new Set<number>()
  let position = -1
  for (const { name, kind, attributes } of readXmlTags(stylesXml)) {
    if (name === 'cellxfs') position = kind === 'open' ? 0 : -1
    else if (kind === 'close') continue
    else if (name === 'numfmt' && TIME_FORMAT.test((readCode(attributes) ?? '').slice(0, MAX_CODE_LENGTH)))
      formats.add(Number(readNumber(attributes)))
    else if (name === 'xf' && position >= 0) {
      if (formats.has(Number(readNumber(attributes)))) styles.add(position)
      position += 1
    }
  }
  return styles
}

/** "0:04" as hours and minutes, "0:00:04" with seconds. A text that is no number stays as it is. */
export function showTime(value: string): string {
  const seconds = Math.round(Number(value) * SECONDS_PER_DAY)
  if (value.trim() === '' || !Number.isFinite(seconds) || seconds < 0) return value
  const [minutes, rest] = [Math.floor(seconds / 60), seconds % 60]
  const shown = `${Math.floor(minutes / 60)}:${`${minutes % 60}`.padStart(2, '0')}`
  return rest === 0 ? shown : `${shown}:${`${rest}`.padStart(2, '0')}`
}
