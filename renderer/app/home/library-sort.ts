/*
 * Reads and stores the date field that the library is sorted by, and sorts projects or worlds by
 * it. The sorting takes the field as an argument and doesn't look at the stored choice.
 */
import { readChoice, storeChoice } from '../../library/collections/library-view-mode'

export type LibrarySortField = 'updatedAt' | 'createdAt'

const librarySortFieldStorageKey = 'tovan-studio-library-sort-field:v1'

export function readStoredLibrarySortField(): LibrarySortField {
  // Whatever else is stored, or nothing at all, counts as 'updatedAt'.
  return readChoice(librarySortFieldStorageKey) === 'createdAt' ? 'createdAt' : 'updatedAt'
}

export function storeLibrarySortField(value: LibrarySortField): void {
  storeChoice(librarySortFieldStorageKey, value)
}

/** Newest first. Of two with the same time, the one changed later comes first. */
export function sortLibraryEntities<Entity extends Record<LibrarySortField, string>>(
  entities: readonly Entity[],
  field: LibrarySortField,
): Entity[] {
  // Dates are compared as text, so they need a format whose text order is their order in time.
  // '2024-03' against '2024-02' gives -1, which puts the newer one first.
  const latest = (key: LibrarySortField, one: Entity, other: Entity) => (one[key] > other[key] ? -1 : Number(one[key] < other[key]))
  // The copy is needed because sort works in place and the input is readonly. A tie gives 0, which
  // is falsy, so the second comparison decides. If that ties too, the entities keep the order they
  // came in.
  return [...entities].sort((one, other) => latest(field, one, other) || latest('updatedAt', one, other))
}
