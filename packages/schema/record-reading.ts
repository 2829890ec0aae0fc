/**
 * Readers for values that come from a language model, an old file or a hand-edited folder. None of them throws:
 * what a value doesn't hold reads as nothing. Where several keys are given, they are tried in order.
 */

export type JsonRecord = Record<string, unknown>

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function toRecord(value: unknown): JsonRecord {
  return isRecord(value) ? value : {}
}

export function toList(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : []
}

/** The trimmed text; empty for anything that is not a text. */
export function toText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

/** The list's texts, trimmed, without empty ones and repeats. */
export function toTexts(value: unknown): string[] {
  return [...new Set(toList(value).map(toText))].filter((text) => text !== '')
}

export function isOneOf<T extends string>(allowed: readonly T[], value: unknown): value is T {
  return (allowed as readonly unknown[]).includes(value)
}

/** Trimmed and at most that many UTF-16 code units long; a character is never cut in half. */
export function cutText(text: string, maxLength: number): string {
  const trimmed = text.trim()
  if (trimmed.length <= maxLength) return trimmed
  const splitsPair = /^[\uD800-\uDBFF][\uDC00-\uDFFF]/.test(trimmed.slice(maxLength - 1, maxLength + 1))
  return trimmed.slice(0, splitsPair ? maxLength - 1 : maxLength).trim()
}

export function numberOr(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback
}

export function finiteOrNothing(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

export function isPositive(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
}

export function clamp(value: number, minimum: number, maximum: number): number {
  return Math.min(Math.max(value, minimum), maximum)
}

/** The value under the first key that is neither absent nor null. */
export function readPresent(value: unknown, ...keys: string[]): unknown {
  const record = toRecord(value)
  return keys.map((key) => record[key]).find((item) => item !== undefined && item !== null)
}

/** The first record among the keys. */
export function readRecord(value: unknown, ...keys: string[]): JsonRecord | undefined {
  const record = toRecord(value)
  return keys.map((key) => record[key]).find(isRecord)
}

/** The first non-blank text among the keys, trimmed. */
export function readString(value: unknown, ...keys: string[]): string | undefined {
  const record = toRecord(value)
  return keys.map((key) => toText(record[key])).find((text) => text !== '')
}

export function readBoolean(value: unknown, key: string): boolean | undefined {
  const item = toRecord(value)[key]
  return typeof item === 'boolean' ? item : undefined
}

/** The first non-blank text among the keys when it is allowed; a later key never makes up for a wrong earlier one. */
export function readEnum<T extends string>(value: unknown, allowed: readonly T[], ...keys: string[]): T | undefined {
  const text = readString(value, ...keys)
  return isOneOf(allowed, text) ? text : undefined
}

/** The other spelling under which models and older files write a key: "actionBridge" as "action_bridge". */
export function toSnakeCase(key: string): string {
  return key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
}
