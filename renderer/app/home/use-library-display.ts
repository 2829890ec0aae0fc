import { useMemo, useState } from 'react'
import { useI18n } from '../../foundation/texts/i18n'
import { toIntlLocale } from '../../foundation/texts/locale'
import { type LibraryViewMode, readStoredLibraryViewMode, storeLibraryViewMode } from '../../library/collections/library-view-mode'
import { type LibrarySortField, readStoredLibrarySortField, storeLibrarySortField } from './library-sort'

/** How the user wants to see the library. Every choice is remembered. */
export function useLibraryDisplay() {
  const { locale } = useI18n()
  const [viewMode, setViewMode] = useState(readStoredLibraryViewMode)
  const [sortField, setSortField] = useState(readStoredLibrarySortField)
  const dates = useMemo(
    () =>
      new Intl.DateTimeFormat(toIntlLocale(locale), {
        month: 'short',
        day: 'numeric',
        hour: '2-digit',
        minute: '2-digit',
        hourCycle: 'h23',
      }),
    [locale],
  )
  return {
    viewMode,
    sortField,
    formatDate: (time: string) => (Number.isNaN(Date.parse(time)) ? '' : dates.format(new Date(time))),
    chooseViewMode: (value: LibraryViewMode) => {
      setViewMode(value)
      storeLibraryViewMode(value)
    },
    chooseSortField: (value: LibrarySortField) => {
      setSortField(value)
      storeLibrarySortField(value)
    },
  }
}
