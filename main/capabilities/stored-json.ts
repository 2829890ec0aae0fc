import type { JsonRecord } from '#schema/record-reading'

/** A copy as it will be read back from the database. */
export function toStoredJson(value: object): JsonRecord {
  return JSON.parse(JSON.stringify(value)) as JsonRecord
}

/** A task's input names every field of its request: the absent ones are null. */
export function toTaskInput(request: object): JsonRecord {
  return JSON.parse(JSON.stringify(request, (_key, value: unknown) => value ?? null)) as JsonRecord
}
