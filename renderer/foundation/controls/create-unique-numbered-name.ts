import { findDuplicateName, normalizeNameKey } from '#schema/entity-names'

/** The base name with a number that makes it unlike every existing name, such as "Project 3". Other names don't count. */
export function createUniqueNumberedName(baseName: string, existingNames: readonly string[]): string {
  const items = existingNames.map((name, index) => ({ id: String(index), name }))
  const base = normalizeNameKey(baseName)
  let number = existingNames.filter((name) => normalizeNameKey(name).startsWith(base)).length + 1
  while (findDuplicateName(items, `${baseName} ${number}`)) number += 1
  return `${baseName} ${number}`
}
