export type LibraryViewMode = 'cards' | 'list'

const libraryViewModeStorageKey = 'tovan-studio-library-view-mode:v1'

/** All libraries share this choice. */
export function readStoredLibraryViewMode(): LibraryViewMode {
  return readChoice(libraryViewModeStorageKey) === 'list' ? 'list' : 'cards'
}

export function storeLibraryViewMode(value: LibraryViewMode): void {
  storeChoice(libraryViewModeStorageKey, value)
}

export function readChoice(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

export function storeChoice(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // The choice then holds until the library is opened again.
  }
}
