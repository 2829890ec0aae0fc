export type JsonObject = Record<string, unknown>

/** The object that a JSON column holds, or null where the column is empty, unreadable or holds something else. */
export function parseJsonObject(text: string | null): JsonObject | null {
  const value = parse(text)
  return isJsonObject(value) ? value : null
}

/** As `parseJsonObject`, with an empty object in place of null. */
export function readJsonObject(text: string | null): JsonObject {
  return parseJsonObject(text) ?? {}
}

/** The array that a JSON column holds; empty where the column holds anything else. */
export function readJsonArray(text: string | null): unknown[] {
  const value = parse(text)
  return Array.isArray(value) ? value : []
}

/** The text of an object or array for its column; an absent one is stored as an empty object unless `absent` says "[]". */
export function toJsonText(value: object | null | undefined, absent: '{}' | '[]' = '{}'): string {
  return value ? JSON.stringify(value) : absent
}

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function parse(text: string | null): unknown {
  if (text === null) return null
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
