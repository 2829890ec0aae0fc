import { cleanPromptText } from '#schema/prompts/prompt-text'
import { clamp, cutText, isRecord, type JsonRecord, toRecord, toSnakeCase, toText } from '#schema/record-reading'
import { TextModelError } from './text-model-error'

/** Models wrap their JSON in fences and sentences, spell keys either way, and write numbers as texts. */

export function stripCodeFence(text: string): string {
  const opened = text.trim().replace(/^```(?:json)?/iu, '')
  return (opened.endsWith('```') ? opened.slice(0, -3) : opened).trim()
}

/** Whole strings, and commas behind the last member of a list or record. */
const STRINGS_AND_LAST_COMMAS = /"[^"\\]*(?:\\.[^"\\]*)*"|,(?=\s*[\]}])/gsu

/**
 * Reads JSON as it was meant. An answer is paid for, and models write line breaks into strings as they are, and a comma behind the
 * last member.
 */
export function parseWrittenJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (failure) {
    const mended = text.replace(STRINGS_AND_LAST_COMMAS, (found) => (found === ',' ? '' : found.replace(/\p{Cc}/gu, escapeControl)))
    try {
      return JSON.parse(mended)
    } catch {
      throw failure
    }
  }
}

const escapeControl = (character: string) => JSON.stringify(character).slice(1, -1)

export function parseJsonObject(modelText: string): JsonRecord {
  const text = stripCodeFence(modelText)
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')]
  const value = parseWrittenJson(start >= 0 && end >= 0 ? text.slice(start, end + 1) : text)
  if (!isRecord(value)) throw new TextModelError('Gemini extraction JSON must be an object.')
  return value
}

/** The first that is present of the keys, each in camel case and then in snake case. */
export function readMember(value: unknown, ...keys: string[]): unknown {
  const record = toRecord(value)
  for (const key of keys) {
    const member = record[key] ?? record[toSnakeCase(key)]
    if (member !== undefined && member !== null) return member
  }
  return undefined
}

/** The member on one line and at most that long; empty when it is no text. */
export function readLine(value: unknown, key: string, maxLength: number): string {
  return cutLine(readMember(value, key), maxLength)
}

export function cutLine(value: unknown, maxLength: number): string {
  return cutText(cleanPromptText(value), maxLength)
}

export function cleanTextBlock(value: unknown): string {
  return toText(value).replaceAll('\r\n', '\n')
}

/** A single text counts as a list of one. */
export function readStringList(value: unknown, maxCount: number): string[] {
  return [value].flat().map(cleanPromptText).filter(Boolean).slice(0, maxCount)
}

export function readNumber(value: unknown): number | undefined {
  const number = toText(value) === '' ? value : Number(value)
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

export function clampNumber(value: unknown, minimum: number, maximum: number, fallback: number): number {
  const number = readNumber(value)
  return number === undefined ? fallback : clamp(number, minimum, maximum)
}
