/** The items of each key, in their order. Keys come in the order of their first items. */
export function collectBy<Key, Item>(items: Iterable<Item>, getKey: (item: Item) => Key): Map<Key, Item[]> {
  const collected = new Map<Key, Item[]>()
  for (const item of items) {
    const key = getKey(item)
    const known = collected.get(key)
    if (known) known.push(item)
    else collected.set(key, [item])
  }
  return collected
}
