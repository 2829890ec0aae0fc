import { isEqual } from '#schema/is-equal'
import type { JsonRecord } from '#schema/record-reading'

/** What a change has overwritten, in the form in which the same tool takes it back. */
export function replacedFields<Fields extends object>(before: Fields, after: Fields, names = Object.keys(after)): object | undefined {
  const [old, current] = [new Map(Object.entries(before)), new Map(Object.entries(after))]
  const replaced = names.filter((name) => !isEqual(old.get(name) ?? null, current.get(name) ?? null))
  return replaced.length > 0 ? Object.fromEntries(replaced.map((name) => [name, old.get(name) ?? null])) : undefined
}

/** What a change leaves out stays, and null takes a fact away. */
export function mergeFacts(stored: JsonRecord, changes: JsonRecord): JsonRecord {
  return Object.fromEntries(Object.entries({ ...stored, ...changes }).filter(([, value]) => value !== null))
}
