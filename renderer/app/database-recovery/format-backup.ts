/*
 * Turns a backup's size and creation time into short texts to show, with an answer even for values
 * that can't be used.
 */
import { toIntlLocale } from '../../foundation/texts/locale'
import type { Locale } from '../../foundation/texts/text-tree'

export function formatBackupSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return '—'
  // Units are decimal: 0 bytes gives 1 KB, 999_999 gives 1000 KB, and 1_500_000 gives 1.5 MB.
  return bytes < 1_000_000 ? `${Math.max(1, Math.round(bytes / 1000))} KB` : `${(bytes / 1_000_000).toFixed(1)} MB`
}

/** A text that is no time stays as it is. */
export function formatBackupTime(createdAt: string, locale: Locale): string {
  const time = Date.parse(createdAt)
  if (Number.isNaN(time)) return createdAt
  return new Intl.DateTimeFormat(toIntlLocale(locale), { dateStyle: 'medium', timeStyle: 'short' }).format(time)
}
