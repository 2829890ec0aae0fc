/*
 * Keeps the library's view mode and sort field in React state that starts from the stored values,
 * and offers setters that change the state and the store together.
 */
import { useState } from 'react'
import { useCompactDate } from '../../library/collections/use-compact-date'
import { type LibraryViewMode, readStoredLibraryViewMode, storeLibraryViewMode } from '../../library/collections/library-view-mode'
import { type LibrarySortField, readStoredLibrarySortField, storeLibrarySortField } from './library-sort'

/** How the user wants to see the library. Every choice is remembered. */
export function useLibraryDisplay() {
  // Passed uncalled, so that React reads the store for the initial state and not again on later
  // renders.
  const [viewMode, setViewMode] = useState(readStoredLibraryViewMode)
  const [sortField, setSortField] = useState(readStoredLibrarySortField)
  const formatDate = useCompactDate()
  return {
    viewMode,
    sortField,
    formatDate,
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
