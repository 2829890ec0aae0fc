import { normalizeNameKey } from '#schema/entity-names'

/** Letter case and the width forms of an input method don't count. Everything matches an empty search. */
export function matchesSearch(search: string): (text: string) => boolean {
  const wanted = normalizeNameKey(search)
  return (text) => wanted === '' || normalizeNameKey(text).includes(wanted)
}
