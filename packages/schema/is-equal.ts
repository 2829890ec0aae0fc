import { isRecord, type JsonRecord } from './record-reading'

/**
 * Whether two values are the same once stored. What the editor holds and what comes back from the store differ in keys
 * without a value and in the sign of zero; a merge or an undo that took this for somebody's change would drop a real one.
 */
export function isEqual(left: unknown, right: unknown): boolean {
  if (left === right || Object.is(left, right)) return true
  if (Array.isArray(left)) return Array.isArray(right) && equalLists(left, right)
  return isRecord(left) && isRecord(right) && hasAllOf(left, right) && countValues(left) === countValues(right)
}

function equalLists(left: readonly unknown[], right: readonly unknown[]): boolean {
  return left.length === right.length && left.every((item, index) => isEqual(item, right[index]))
}

// Plain loops: these run over every field of every node.

function hasAllOf(record: JsonRecord, other: JsonRecord): boolean {
  for (const key in other) {
    const value = other[key]
    if (value !== undefined && !(Object.hasOwn(record, key) && isEqual(record[key], value))) return false
  }
  return true
}

function countValues(record: JsonRecord): number {
  let count = 0
  for (const key in record) if (record[key] !== undefined) count++
  return count
}
