import { findDuplicateName, trimEntityName } from './entity-names'

type NamedItems = readonly { id: string; name: string }[]

/** Marks a copy as one, also when the name itself is free: "Harbour copy", "Harbour copy 2". */
export function createUniqueCopyName(name: string, items: NamedItems, excludedId?: string): string {
  const base = `${trimEntityName(name)} copy`
  return findFreeName(base, (number) => `${base} ${number + 1}`, items, excludedId)
}

/** The name itself, or with the first number that is free: "Harbour-1". */
export function createUniqueNumberedEntityName(name: string, items: NamedItems, excludedId?: string): string {
  const base = trimEntityName(name)
  return findFreeName(base, (number) => `${base}-${number}`, items, excludedId)
}

function findFreeName(base: string, numbered: (number: number) => string, items: NamedItems, excludedId?: string): string {
  let name = base
  for (let number = 1; findDuplicateName(items, name, excludedId); number += 1) name = numbered(number)
  return name
}
