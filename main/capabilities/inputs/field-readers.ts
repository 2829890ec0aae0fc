import { GENERATION_MODES, type GenerationRun, type PricedRequest } from '#schema/generation/media-requests'
import type { JsonRecord } from '#schema/record-reading'
import { optionalOneOf, optionalPlainString, requireArray, requireRecord, requireString } from '../../store'

/** Readers for the fields of generation requests. For all of them null counts as absent. */

/** A blank text counts as absent too: an empty task id must not be taken for a task. */
export function optionalText(value: unknown, label: string): string | undefined {
  const text = optionalPlainString(value, label)
  return text?.trim() ? text : undefined
}

export function lenientText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

export function optionalChoice<Choice extends string>(choices: readonly Choice[], value: unknown, label: string): Choice | undefined {
  return optionalOneOf(choices, value, notOneOf(choices, label))
}

export function notOneOf(choices: readonly string[], label: string): string {
  return `${label} must be one of: ${choices.join(', ')}.`
}

export function optional<Value>(value: unknown, read: (value: unknown) => Value): Value | undefined {
  return value === undefined || value === null ? undefined : read(value)
}

export function optionalRecord(value: unknown, label: string): JsonRecord | undefined {
  return optional(value, () => requireRecord(value, label))
}

/** `read` gets each entry with its number, counted from 1. */
export function optionalList<Entry>(value: unknown, label: string, read: (entry: unknown, number: number) => Entry): Entry[] | undefined {
  return optional(value, () => requireArray(value, `${label} must be an array.`).map((entry, index) => read(entry, index + 1)))
}

/** `rule` ends the sentence "… must be" for a number that `accepts` refuses. */
export function requireNumberThat(value: unknown, label: string, rule: string, accepts: (number: number) => boolean): number {
  if (typeof value !== 'number') throw new Error(`${label} must be a number.`)
  if (!accepts(value)) throw new Error(`${label} must be ${rule}.`)
  return value
}

export function optionalFinite(value: unknown, label: string): number | undefined {
  return optional(value, () => requireNumberThat(value, label, 'a finite number', Number.isFinite))
}

export function requirePositiveInteger(value: unknown, label: string): number {
  return requireNumberThat(value, label, 'a positive integer', (number) => Number.isInteger(number) && number >= 1)
}

export function optionalIntegerBetween(value: unknown, label: string, min: number, max: number, unit = ''): number | undefined {
  const accepts = (number: number) => Number.isInteger(number) && number >= min && number <= max
  return optional(value, () => requireNumberThat(value, label, `an integer between ${min} and ${max}${unit}`, accepts))
}

export function optionalSecondsUpTo(value: unknown, label: string, max: number): number | undefined {
  const accepts = (seconds: number) => seconds > 0 && seconds <= max
  return optional(value, () => requireNumberThat(value, label, `greater than 0 and no more than ${max} seconds`, accepts))
}

export function optionalLocale(value: unknown) {
  return optionalChoice(['zh', 'en'], value, 'Locale')
}

export function pricedRequestFields(input: JsonRecord): PricedRequest {
  const versions = optionalRecord(input.cloudPricingVersions, 'Cloud pricing versions')
  return {
    workspaceId: optionalText(input.workspaceId, 'Workspace id'),
    generationMode: optionalChoice(GENERATION_MODES, input.generationMode, 'Generation mode'),
    cloudPricingVersions:
      versions &&
      Object.fromEntries(Object.entries(versions).map(([id, version]) => [id, requireString(version, 'Cloud pricing version')])),
  }
}

export function generationRunFields(input: JsonRecord): GenerationRun {
  return {
    windowId: optionalText(input.windowId, 'Window id'),
    runId: optionalText(input.runId, 'Run id'),
    cloudTaskId: optionalText(input.cloudTaskId, 'Cloud task id'),
  }
}
