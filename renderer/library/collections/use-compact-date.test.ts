/*
 * Holds the handwritten date format against the browser's own formatter in every supported
 * language.
 */
import { expect, test } from 'vitest'
import { toIntlLocale } from '../../foundation/texts/locale'
import { LOCALES } from '../../foundation/texts/text-tree'
import { formatCompactDate } from './use-compact-date'

test('a compact date reads as the browser writes it in each language', () => {
  const format = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  for (const locale of LOCALES) {
    const browser = new Intl.DateTimeFormat(toIntlLocale(locale), format)
    for (let month = 0; month < 12; month++) {
      // Runs from 1 January 00:00 to 23 December 22:11, which covers days, hours and minutes of
      // one and two digits.
      const date = new Date(2026, month, 1 + month * 2, month * 2, month)
      expect(formatCompactDate(date, locale)).toBe(browser.format(date))
    }
  }
  expect(formatCompactDate(new Date('soon'), 'en')).toBe('')
})
