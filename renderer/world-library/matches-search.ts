import { normalizeNameKey } from '#schema/entity-names'

/** Letter case and the width forms of an input method don't count. */
export function matchesSearch(search: string): (name: string) => boolean {
  const wanted = normalizeNameKey(search)
  return (name) => wanted === '' || normalizeNameKey(name).includes(wanted)
}
