import { isRecord } from '#schema/record-reading'

/** A deep copy; texts are shared, as nobody can change them. */
export function copyJsonValue<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyJsonValue) as T
  if (!isRecord(value)) return value
  const copy: Record<string, unknown> = { ...value }
  for (const key of Object.keys(copy)) copy[key] = copyJsonValue(copy[key])
  return copy as T
}
