/*
 * Walks the families down to their dotted keys and fails with a list of those that collide.
 */
import { expect, test } from 'vitest'
import { TEXT_FAMILIES } from './all-texts'
import { isText, type TextTree } from './foundation/texts/text-tree'

test('no two families of texts claim one key, and none is a text here and a group there', () => {
  const keys = TEXT_FAMILIES.flatMap((family) => keysOf(family))
  const groups = new Set(keys.flatMap((key) => [...key.matchAll(/\./g)].map(({ index }) => key.slice(0, index))))
  const claimed = new Set<string>()
  // The size on the left is read before `add` runs, so equal sizes mean the key was there already:
  // of two equal keys, the second is reported.
  const clashes = keys.filter((key) => groups.has(key) || claimed.size === claimed.add(key).size)
  expect(clashes).toEqual([])
})

function keysOf(tree: TextTree, prefix = ''): string[] {
  return Object.entries(tree).flatMap(([name, entry]) => (isText(entry) ? [prefix + name] : keysOf(entry, `${prefix}${name}.`)))
}
