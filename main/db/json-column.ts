import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'

/** The object that a JSON column holds, or null where the column is empty, unreadable or holds something else. */
export function parseJsonObject(text: string | null): JsonRecord | null {
  const value = parseJson(text)
  return isRecord(value) ? value : null
}

/** As `parseJsonObject`, with an empty object in place of null. */
export function readJsonObject(text: string | null): JsonRecord {
  return toRecord(parseJson(text))
}

/** The array that a JSON column holds; empty where the column holds anything else. */
export function readJsonArray(text: string | null): readonly unknown[] {
  return toList(parseJson(text))
}

/** The text of an object or array for its column; an absent one is stored as `absent`. */
export function toJsonText(value: object | null | undefined, absent: '{}' | '[]' = '{}'): string {
  return value ? JSON.stringify(value) : absent
}

/** Null also for a text that can't be read. */
export function parseJson(text: string | null): unknown {
  if (text === null) return null
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
