import { isOneOf } from '../../record-reading'
import { createXmlAttributeReader, readXmlTags } from '../xml-tags'

/** Whoever types "00:04" into a spreadsheet program gets a part of a day that is shown as a time. */

const SECONDS_PER_DAY = 86_400
const TIME_STYLES = ['h:mm', 'h:mm:ss', 'mm:ss'] as const
/** What a cell shows for a minute: "0:01", "0:01:00" or "01:00". */
export type TimeStyle = (typeof TIME_STYLES)[number]

export const isTimeStyle = (type: string | undefined): type is TimeStyle => isOneOf(TIME_STYLES, type)

/** With and without "AM/PM"; then also "[h]:mm:ss", and "mmss.0". */
const BUILT_IN: readonly (readonly [number, TimeStyle])[] = [
  ...[18, 20].map((format) => [format, 'h:mm'] as const),
  ...[19, 21, 46].map((format) => [format, 'h:mm:ss'] as const),
  ...[45, 47].map((format) => [format, 'mm:ss'] as const),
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
      if (TIME_FORMAT.test(code)) formats.set(Number(readNumber(attributes)), styleOf(code.replace(LOCALE, '')))
    } else if (name === 'xf' && position >= 0) {
      const style = formats.get(Number(readNumber(attributes)))
      if (style) styles.set(position, style)
      position += 1
    }
  }
  return styles
}

function styleOf(code: string): TimeStyle {
  if (!/h/iu.test(code)) return 'mm:ss'
  return /s/iu.test(code) ? 'h:mm:ss' : 'h:mm'
}

/** As its cell shows it, but never without seconds that it has. A text that is no number stays as it is. */
export function showTime(value: string, style: TimeStyle): string {
  const seconds = Math.round(Number(value) * SECONDS_PER_DAY)
  if (value.trim() === '' || !Number.isFinite(seconds) || seconds < 0) return value
  const twoDigits = (number: number) => `${number}`.padStart(2, '0')
  const [hours, minutes, rest] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
  if (style === 'mm:ss' && hours === 0) return `${twoDigits(minutes)}:${twoDigits(rest)}`
  return `${hours}:${twoDigits(minutes)}${style === 'h:mm' && rest === 0 ? '' : `:${twoDigits(rest)}`}`
}
