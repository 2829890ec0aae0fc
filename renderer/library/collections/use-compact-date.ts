import { useI18n } from '../../foundation/texts/i18n'
import type { Locale } from '../../foundation/texts/text-tree'

/** Writes a time as cards and rows show it; nothing for one that can't be read. */
export function useCompactDate(): (time: string) => string {
  const { locale } = useI18n()
  return (time) => formatCompactDate(new Date(time), locale)
}

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

/** Put together by hand: the browser needs as long for its first formatter of dates as for the rest of the home page. */
export function formatCompactDate(date: Date, locale: Locale): string {
  if (Number.isNaN(date.getTime())) return ''
  const [month, day] = [date.getMonth(), date.getDate()]
  const [hour, minute] = [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0'))
  return `${locale === 'en' ? `${MONTHS[month]} ${day},` : `${month + 1}月${day}日`} ${hour}:${minute}`
}
