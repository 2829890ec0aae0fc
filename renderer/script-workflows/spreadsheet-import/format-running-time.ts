import { toIntlLocale } from '../../foundation/texts/locale'
import type { Locale } from '../../foundation/texts/text-tree'

/** Such as "2m 5s" or "2分5秒". */
export function formatRunningTime(seconds: number, locale: Locale): string {
  const wholeSeconds = Math.round(seconds)
  const format = (value: number, unit: 'minute' | 'second') =>
    new Intl.NumberFormat(toIntlLocale(locale), { style: 'unit', unit, unitDisplay: 'narrow' }).format(value)
  const minutes = Math.floor(wholeSeconds / 60)
  const rest = format(wholeSeconds % 60, 'second')
  return minutes === 0 ? rest : [format(minutes, 'minute'), rest].join(locale === 'en' ? ' ' : '')
}
