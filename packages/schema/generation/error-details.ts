import { toList, toRecord } from '../record-reading'

/** Details that the main process writes into the message of a failure, since nothing else of it reaches the page. */

const POLICY_TERMS = 'PROMPT_POLICY_TERMS='
const MAX_POLICY_TERMS = 8

export interface ReferenceImageDetail {
  /** Counted from 1. */
  index: number
  name: string
  width: number
  height: number
}

/** A file that is too large to be sent. */
export interface ReferenceFileDetail {
  name: string
  limitMegabytes: number
}

/** A length that a video model doesn't offer. */
export interface VideoLengthDetail {
  model: string
  /** In seconds. */
  duration: number
}

/** The words for which a prompt was refused. */
export function promptPolicyTerms(message: string): string[] {
  const start = message.indexOf(POLICY_TERMS)
  if (start < 0) return []
  const from = start + POLICY_TERMS.length
  return termsFromUnknown(parseJson(message.slice(from, from + 2048)))
}

/** The terms in the cloud's refusal of a prompt, as they travel in a message. */
export function promptPolicyDetail(body: unknown): string | undefined {
  const record = toRecord(body)
  const hits = toList(toRecord('detail' in record ? record.detail : record).hits).slice(0, MAX_POLICY_TERMS)
  return policyTermsLine(termsFromUnknown(hits.map((hit) => toRecord(hit).term)))
}

/** Nothing may be added after the terms, or they can't be read again. */
export function promptPolicyMessage(message: string, detail: string): string {
  const line = policyTermsLine(promptPolicyTerms(detail))
  return line ? `${message}\n${line}` : message
}

function policyTermsLine(terms: string[]): string | undefined {
  return terms.length > 0 ? POLICY_TERMS + JSON.stringify(terms) : undefined
}

function termsFromUnknown(value: unknown): string[] {
  return toList(value)
    .filter((term) => typeof term === 'string')
    .slice(0, MAX_POLICY_TERMS)
    .map((term) => term.slice(0, 120).replace(/[\r\n]/g, ' '))
}

/** The speakers of a dialogue that no character matches. */
export function readVideoSpeakerLabels(message: string): string[] {
  const labels = readEncoded(message, 'speaker-labels', 10_000)
  const valid = Array.isArray(labels) && labels.length <= 10 && labels.every((label) => typeof label === 'string' && label.length <= 80)
  return valid ? labels : []
}

export function formatReferenceImageDetail({ index, name, width, height }: ReferenceImageDetail): string {
  return `reference-image=${encodeURIComponent(JSON.stringify({ index, name: shorten(name), width, height }))}`
}

export function formatReferenceFileDetail({ name, limitMegabytes }: ReferenceFileDetail): string {
  return `reference-file=${encodeURIComponent(JSON.stringify({ name: shorten(name), limitMegabytes }))}`
}

export function formatVideoLengthDetail({ model, duration }: VideoLengthDetail): string {
  return `video-length=${encodeURIComponent(JSON.stringify({ model: shorten(model), duration }))}`
}

const shorten = (name: string) =>
  name
    .replace(/\p{Cc}/gu, ' ')
    .trim()
    .slice(0, 120)

export function readReferenceFileDetail(message: string): ReferenceFileDetail | undefined {
  const { name, limitMegabytes } = toRecord(readEncoded(message, 'reference-file', 4000))
  return typeof name === 'string' && name.length <= 120 && isWholeNumber(limitMegabytes) ? { name, limitMegabytes } : undefined
}

export function readVideoLengthDetail(message: string): VideoLengthDetail | undefined {
  const { model, duration } = toRecord(readEncoded(message, 'video-length', 4000))
  return typeof model === 'string' && typeof duration === 'number' ? { model, duration } : undefined
}

export function readReferenceImageDetail(message: string): ReferenceImageDetail | undefined {
  const detail = readEncoded(message, 'reference-image', 4000)
  if (typeof detail !== 'object' || detail === null) return undefined
  const { index, name, width, height } = detail as Partial<ReferenceImageDetail>
  if (!isWholeNumber(index) || index < 1 || index > 1000 || typeof name !== 'string' || name.length > 120) return undefined
  return isWholeNumber(width) && isWholeNumber(height) ? { index, name, width, height } : undefined
}

function readEncoded(message: string, name: string, longest: number): unknown {
  const encoded = new RegExp(`${name}=(\\S+)`).exec(message)?.[1]
  if (!encoded || encoded.length > longest) return undefined
  try {
    return parseJson(decodeURIComponent(encoded))
  } catch {
    return undefined
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

const isWholeNumber = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
