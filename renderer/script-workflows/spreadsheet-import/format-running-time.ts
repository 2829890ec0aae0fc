import { toIntlLocale } from '../../foundation/texts/locale'
import type { Locale } from '../../foundation/texts/text-tree'

/** Such as "2m 5s", "2分钟5秒" or "2 分 5 秒". */
export function formatRunningTime(seconds: number, locale: Locale): string {
  const wholeSeconds = Math.round(seconds)
  // Japanese has Latin letters for the narrow units.
  const unitDisplay = locale === 'ja' ? 'short' : 'narrow'
  const format = (value: number, unit: 'minute' | 'second') =>
    new Intl.NumberFormat(toIntlLocale(locale), { style: 'unit', unit, unitDisplay }).format(value)
  const minutes = Math.floor(wholeSeconds / 60)
  const rest = format(wholeSeconds % 60, 'second')
  return minutes === 0 ? rest : [format(minutes, 'minute'), rest].join(locale === 'zh' ? '' : ' ')
}
