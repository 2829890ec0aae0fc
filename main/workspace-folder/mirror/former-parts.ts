import { isEqual } from '#schema/is-equal'
import { isRecord, type JsonRecord, toList } from '#schema/record-reading'

/** What a document was, told by its difference from what has become of it. An entry that is the same in both is named alone. */
export function describeFormer(former: JsonRecord, later: JsonRecord): JsonRecord {
  return mapLists(former, later, (entry, known) => {
    const same = known.get(entry.id)
    return same && isEqual(entry, same) ? [{ sameAs: entry.id }] : [entry]
  })
}

export function restoreFormer(description: JsonRecord, later: JsonRecord): JsonRecord {
  return mapLists(description, later, (entry, known) => ('sameAs' in entry ? [known.get(entry.sameAs)].filter(isRecord) : [entry]))
}

function mapLists(
  document: JsonRecord,
  later: JsonRecord,
  change: (entry: JsonRecord, known: ReadonlyMap<unknown, JsonRecord>) => JsonRecord[],
): JsonRecord {
  const entries = Object.entries(document).map(([name, value]) => {
    if (!Array.isArray(value) || !value.every(isRecord)) return [name, value]
    const known = new Map(
      toList(later[name])
        .filter(isRecord)
        .map((entry) => [entry.id, entry]),
    )
    known.delete(undefined)
    return [name, value.flatMap((entry) => change(entry, known))]
  })
  return Object.fromEntries(entries)
}
