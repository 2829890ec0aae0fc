import { createXmlAttributeReader, readXmlTags } from '../xml-tags'

/** Whoever types "00:04" into a spreadsheet program gets a part of a day that is shown as a time. */

const SECONDS_PER_DAY = 86_400
/** With hours a cell shows "0:01" for a minute, and without them "01:00". */
export type TimeStyle = 'hours' | 'minutes'

/** From "h:mm AM/PM" to "h:mm:ss", and "[h]:mm:ss"; then "mm:ss" and "mmss.0". */
const BUILT_IN: readonly (readonly [number, TimeStyle])[] = [
  ...[18, 19, 20, 21, 46].map((format) => [format, 'hours'] as const),
  ...[45, 47].map((format) => [format, 'minutes'] as const),
]
/** Such as "[h]:mm:ss;@". One with a day or a year is a date. */
const TIME_FORMAT = /^(?:\[\$[^\]]*\])?[hms[\]:.0\\ ]*[hs][hms[\]:.0\\ ]*(?:am\/pm)?(?:;.*)?$/iu
const LOCALE = /^\[\$[^\]]*\]/u
const MAX_CODE_LENGTH = 100

const readNumber = createXmlAttributeReader('numFmtId')
const readCode = createXmlAttributeReader('formatCode')

/** By their positions, a workbook's cell styles that show numbers as times. */
export function readTimeStyles(stylesXml: string): Map<number, TimeStyle> {
  const formats = new Map(BUILT_IN)
  const styles = new Map<number, TimeStyle>()
  let position = -1
  for (const { name, kind, attributes } of readXmlTags(stylesXml)) {
    if (name === 'cellxfs') position = kind === 'open' ? 0 : -1
    else if (kind === 'close') continue
    else if (name === 'numfmt') {
      const code = (readCode(attributes) ?? '').slice(0, MAX_CODE_LENGTH)
      if (TIME_FORMAT.test(code)) formats.set(Number(readNumber(attributes)), /h/iu.test(code.replace(LOCALE, '')) ? 'hours' : 'minutes')
    } else if (name === 'xf' && position >= 0) {
      const style = formats.get(Number(readNumber(attributes)))
      if (style) styles.set(position, style)
      position += 1
    }
  }
  return styles
}

/** "0:04" as hours and minutes, "0:00:04" with seconds. A text that is no number stays as it is. */
export function showTime(value: string, style: TimeStyle): string {
  const seconds = Math.round(Number(value) * SECONDS_PER_DAY)
  if (value.trim() === '' || !Number.isFinite(seconds) || seconds < 0) return value
  const [minutes, rest] = [Math.floor(seconds / 60), seconds % 60]
  const shown = `${Math.floor(minutes / 60)}:${`${minutes % 60}`.padStart(2, '0')}`
  return rest === 0 && style === 'hours' ? shown : `${shown}:${`${rest}`.padStart(2, '0')}`
}
