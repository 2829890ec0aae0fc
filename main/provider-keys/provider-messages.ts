import { failureMessage } from '#schema/generation/technical-message'
import { isRecord, toRecord } from '#schema/record-reading'

const MESSAGE_LIMIT = 240
/** Local servers take any key, and people give them one of a letter or two. Hiding that would only garble the message. */
const MIN_SECRET_LENGTH = 4

/** A provider's words, short enough to show. */
export function truncateMessage(text: string): string {
  const trimmed = text.trim()
  return trimmed.length > MESSAGE_LIMIT ? `${trimmed.slice(0, MESSAGE_LIMIT - 3)}...` : trimmed
}

/** For a provider's answer that repeats the key: error texts are shown, logged, and stored with tasks and nodes. */
export function withoutKey(text: string, apiKey: string): string {
  const key = apiKey.trim()
  if (key.length < MIN_SECRET_LENGTH) return text
  const spellings = [key, encodeURIComponent(key), JSON.stringify(key).slice(1, -1)]
  return spellings.reduce((rest, spelling) => rest.replaceAll(spelling, '[redacted]'), text)
}

export function readErrorMessage(failure: unknown): string {
  return truncateMessage(failureMessage(failure))
}

/** The reason in the body of a refusal, else the body itself. */
export function readApiErrorMessage(body: string): string {
  const { error, message, detail } = toRecord(parseJsonOrNothing(body))
  return [isRecord(error) ? error.message : undefined, message, detail].find((text) => typeof text === 'string') ?? body
}

export function parseJsonOrNothing(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Providers write numbers as texts too. */
export function readNumberValue(value: unknown): number | null {
  const number = typeof value === 'string' ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}

export function readNumberField(value: unknown, names: readonly string[]): number | null {
  return names.map((name) => readNumberValue(toRecord(value)[name])).find((number) => number !== null) ?? null
}

export function logByokWarning(event: string, failure: unknown): void {
  console.warn(`[TovanStudio][byok] ${event}: ${readErrorMessage(failure)}`)
}
