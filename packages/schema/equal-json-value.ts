import { isRecord, type JsonRecord } from './record-reading'

/** Deep equality of JSON values: the order of keys doesn't matter, and a key without a value counts as absent. */
export function equalJsonValue(left: unknown, right: unknown): boolean {
  if (Object.is(left, right)) return true
  if (Array.isArray(left) && Array.isArray(right)) {
    return left.length === right.length && left.every((item, index) => equalJsonValue(item, right[index]))
  }
  if (!isRecord(left) || !isRecord(right)) return false
  const keys = setKeys(left)
  return keys.length === setKeys(right).length && keys.every((key) => Object.hasOwn(right, key) && equalJsonValue(left[key], right[key]))
}

function setKeys(record: JsonRecord): string[] {
  return Object.keys(record).filter((key) => record[key] !== undefined)
}
