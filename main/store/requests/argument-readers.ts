import type { JsonRecord } from '#schema/record-reading'

/**
 * Readers for what a page sends, which may be anything. Each throws a message that names the field by its label. An optional
 * field that is absent reads as undefined; one that is null stays null, unless its reader says something else.
 */

/** Far below the depth at which stored JSON can no longer be read or sent back. */
const MAX_DEPTH = 200

/** Byte arrays and dates can cross the bridge too, but they are no records. */
export function requireRecord(value: unknown, label: string): JsonRecord {
  if (!isPlainObject(value)) throw new Error(`${label} must be an object.`)
  if (isNestedDeeper(value, MAX_DEPTH)) throw new Error(`${label} is nested too deeply.`)
  return value
}

/** A text that isn't blank. */
export function requireString(value: unknown, label: string): string {
  if (typeof value !== 'string' || value.trim() === '') throw new Error(`${label} must be a non-empty string.`)
  return value
}

export function optionalString(value: unknown, label: string): string | null | undefined {
  return isMissing(value) ? value : plainString(value, label)
}

/** Null counts as absent. */
export function optionalRequiredString(value: unknown, label: string): string | undefined {
  return isMissing(value) ? undefined : requireString(value, label)
}

export function plainString(value: unknown, label: string): string {
  if (typeof value !== 'string') throw new Error(`${label} must be a string.`)
  return value
}

/** Null counts as absent. */
export function optionalPlainString(value: unknown, label: string): string | undefined {
  return isMissing(value) ? undefined : plainString(value, label)
}

export function requireFiniteNumber(value: unknown, label: string): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) throw new Error(`${label} must be a finite number.`)
  return value
}

export function optionalFiniteNumber(value: unknown, label: string): number | null | undefined {
  return isMissing(value) ? value : requireFiniteNumber(value, label)
}

/** The length of a stream is infinite or no number for the page: then it is unknown. */
export function optionalNumber(value: unknown, label: string): number | null | undefined {
  if (isMissing(value)) return value
  if (typeof value !== 'number') throw new Error(`${label} must be a number.`)
  return Number.isFinite(value) ? value : undefined
}

/** Null counts as absent. */
export function optionalBoolean(value: unknown, label: string): boolean | undefined {
  if (isMissing(value)) return undefined
  if (typeof value !== 'boolean') throw new Error(`${label} must be a boolean.`)
  return value
}

export function optionalJsonObject(value: unknown, label: string): JsonRecord | null | undefined {
  return isMissing(value) ? value : requireRecord(value, label)
}

/** Null counts as absent. */
export function optionalJsonObjectArray(value: unknown, label: string): JsonRecord[] | undefined {
  if (isMissing(value)) return undefined
  const entries = requireArray(value, `${label} must be an array.`)
  if (!entries.every(isPlainObject)) throw new Error(`${label} entries must be objects.`)
  return entries.map((entry) => requireRecord(entry, label))
}

/** Null counts as absent. */
export function optionalStringArray(value: unknown, label: string): string[] | undefined {
  return isMissing(value) ? undefined : requireStringArray(value, `${label} must be an array of strings.`)
}

export function requireStringArray(value: unknown, message: string): string[] {
  const entries = requireArray(value, message)
  if (!entries.every((entry) => typeof entry === 'string')) throw new Error(message)
  return entries
}

export function requireArray(value: unknown, message: string): unknown[] {
  if (!Array.isArray(value)) throw new Error(message)
  return value
}

export function requireNonEmptyArray(value: unknown, message: string): unknown[] {
  if (!Array.isArray(value) || value.length === 0) throw new Error(message)
  return value
}

export function requireWholeNumber(value: unknown, message: string): number {
  if (!Number.isSafeInteger(value) || (value as number) < 0) throw new Error(message)
  return value as number
}

export function requireOneOf<Choice extends string>(choices: readonly Choice[], value: unknown, message: string): Choice {
  const choice = choices.find((item) => item === value)
  if (choice === undefined) throw new Error(message)
  return choice
}

/** Null counts as absent. */
export function optionalOneOf<Choice extends string>(choices: readonly Choice[], value: unknown, message: string): Choice | undefined {
  return isMissing(value) ? undefined : requireOneOf(choices, value, message)
}

function isMissing(value: unknown): value is null | undefined {
  return value === null || value === undefined
}

function isPlainObject(value: unknown): value is JsonRecord {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

function isNestedDeeper(value: unknown, levels: number): boolean {
  if (!Array.isArray(value) && !isPlainObject(value)) return false
  return levels === 0 || Object.values(value).some((item) => isNestedDeeper(item, levels - 1))
}
