import { isRecord, type JsonRecord } from '../record-reading'

const MAX_DEPTH = 2
const MAX_LIST_ENTRIES = 4
/** Such members hold addresses and bytes, which say nothing to a language model. */
const MEDIA_KEY = /(?:blob|hash|url|uri|path|base64|thumbnail|image|video|audio)(?:e?s)?$/i

/** A record as one line of text. */
export const summarizeJsonObject = (record: JsonRecord): string => summarize(record, 0)

function summarize(value: unknown, depth: number): string {
  if (typeof value === 'string') return value.trim()
  if (typeof value === 'number' || typeof value === 'boolean') return String(value)
  if (Array.isArray(value)) {
    const entries = value.slice(0, MAX_LIST_ENTRIES).map((entry) => summarize(entry, depth + 1))
    return entries.filter(Boolean).join(', ')
  }
  if (!isRecord(value) || depth > MAX_DEPTH) return ''
  return Object.entries(value)
    .flatMap(([key, member]) => {
      const summary = MEDIA_KEY.test(key) ? '' : summarize(member, depth + 1)
      return summary ? [`${key}: ${summary}`] : []
    })
    .join('; ')
}
