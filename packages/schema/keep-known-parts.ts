import { isRecord, type JsonRecord } from './record-reading'

/**
 * The same value with the very objects of a known one wherever both say the same. What was worked out for these then holds for the new
 * value, too: of a storyboard with forty shots, only the one that was changed is looked at again.
 */
export function keepKnownParts<Value>(value: Value, known: unknown): Value {
  return keep(value, known) as Value
}

function keep(value: unknown, known: unknown): unknown {
  if (Array.isArray(value)) return Array.isArray(known) ? keepItems(value, known) : value
  return isRecord(value) && isRecord(known) && value !== known ? keepFields(value, known) : value
}

// Plain loops: these run over every field of a changed node.

function keepFields(value: JsonRecord, known: JsonRecord): JsonRecord {
  const kept = { ...value }
  let count = 0
  let isKnown = true
  for (const key in value) {
    count++
    if (Object.hasOwn(known, key)) kept[key] = keep(value[key], known[key])
    else isKnown = false
    isKnown &&= Object.is(kept[key], known[key])
  }
  return isKnown && count === Object.keys(known).length ? known : kept
}

/** One that was put in or taken out moves all that follow it. */
function keepItems(values: readonly unknown[], known: readonly unknown[]): readonly unknown[] {
  const idOf = (item: unknown) => (isRecord(item) ? item.id : undefined)
  let byId: Map<unknown, unknown> | undefined
  const kept = values.map((value, place) => {
    const id = idOf(value)
    if (id === idOf(known[place])) return keep(value, known[place])
    byId ??= new Map(known.map((item) => [idOf(item), item]))
    return id === undefined ? value : keep(value, byId.get(id))
  })
  return kept.length === known.length && kept.every((value, place) => Object.is(value, known[place])) ? known : kept
}
