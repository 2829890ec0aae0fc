import { isRecord, type JsonRecord, numberOr, toRecord, toText } from '#schema/record-reading'

/** A list of messages, and the input tokens that the provider counted for it. */
export interface ContextObservation {
  messages: readonly unknown[]
  inputTokens: number
}

const IMAGE_TOKENS = 8192
const OTHER_MEDIA_TOKENS = 32_768

/** A copy in which each picture and sound is only named. */
export function archiveModelInput(input: unknown): unknown {
  return JSON.parse(archive(input).json)
}

/** English and JSON take a token for three bytes or more, Chinese and Japanese one or two for the three bytes of a character. */
const BYTES_PER_TOKEN = 2

/** More than the tokenizers of the models that call tools need, in any language. */
export function estimateContextTokens(input: unknown): number {
  const { json, mediaTokens } = archive(input)
  return Math.ceil(Buffer.byteLength(json) / BYTES_PER_TOKEN) + mediaTokens
}

export function defaultMediaTokens(mediaType: string): number {
  return mediaType.startsWith('image/') ? IMAGE_TOKENS : OTHER_MEDIA_TOKENS
}

/** What the provider has already counted is taken at its count; only what was added since is estimated. */
export function observedContextBound(
  messages: readonly unknown[],
  overhead: number,
  previous?: ContextObservation,
): { tokens: number; source: 'estimated' | 'observed_prefix' } {
  const conservative = overhead + estimateContextTokens(messages) + 16
  if (!previous || !isTokenCount(previous.inputTokens) || !beginsWith(messages, previous.messages)) {
    return { tokens: conservative, source: 'estimated' }
  }
  const added = estimateContextTokens(messages.slice(previous.messages.length))
  return { tokens: Math.min(conservative, previous.inputTokens + added + 256), source: 'observed_prefix' }
}

export function isTokenCount(value: number | undefined): value is number {
  return value !== undefined && Number.isSafeInteger(value) && value > 0
}

function beginsWith(messages: readonly unknown[], prefix: readonly unknown[]): boolean {
  return prefix.every((message, index) => message === messages[index] || archive(message).json === archive(messages[index]).json)
}

function archive(input: unknown): { json: string; mediaTokens: number } {
  let mediaTokens = 0
  const json = JSON.stringify(input ?? null, (_key, value: unknown) => {
    if (!isMediaPart(value)) return value
    const { source, estimatedTokens } = toRecord(toRecord(value.providerOptions).tovan)
    const own = Math.max(0, numberOr(estimatedTokens, 0))
    mediaTokens += value.type === 'image' ? IMAGE_TOKENS : own || defaultMediaTokens(toText(value.mediaType))
    const note = 'Archived media identity; this text does not imply that the current model inspected the original.'
    return { type: 'text', text: JSON.stringify({ media: value.type, source, mediaType: value.mediaType, note }) }
  })
  return { json, mediaTokens }
}

function isMediaPart(value: unknown): value is JsonRecord {
  return isRecord(value) && ((value.type === 'image' && 'image' in value) || (value.type === 'file' && 'data' in value))
}
