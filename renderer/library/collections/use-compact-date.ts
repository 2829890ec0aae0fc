import { useMemo } from 'react'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'

const COMPACT = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const

/** Writes a time as cards and rows show it; nothing for one that can't be read. */
export function useCompactDate(): (time: string) => string {
  const { locale } = useI18n()
  const dates = useMemo(() => new Intl.DateTimeFormat(toIntlLocale(locale), COMPACT), [locale])
  return (time) => (Number.isNaN(Date.parse(time)) ? '' : dates.format(new Date(time)))
}
