import { isRecord, type JsonRecord } from '#schema/record-reading'

const MAX_DEPTH = 8
const MAX_TEXT_LENGTH = 4000
const SECRET_KEY = /authorization|accesstoken|authtoken|apikey|secret|password/
/** The user's own writing, under keys that the runtime log doesn't know to be such. */
const UNLOGGED_KEYS = ['dialogue_or_narration', 'prompt_sections', 'world_context']

export function logCloudHttp(phase: 'request' | 'response', method: string, path: string, facts: JsonRecord): void {
  console.info(JSON.stringify({ event: 'cloud_generation_http', phase, method, path, ...facts }))
}

export function sanitizeCloudLogValue(value: unknown, key = '', depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[max-depth]'
  const plainKey = key.toLowerCase().replace(/[^a-z\d]/g, '')
  if (SECRET_KEY.test(plainKey)) return '[redacted]'
  if (Array.isArray(value)) return value.map((item) => sanitizeCloudLogValue(item, key, depth))
  if (isRecord(value)) {
    const logged = Object.entries(value).filter(([name]) => !UNLOGGED_KEYS.includes(name))
    return Object.fromEntries(logged.map(([name, item]) => [name, sanitizeCloudLogValue(item, name, depth + 1)]))
  }
  if (typeof value !== 'string') return value
  if (/urls?$/.test(plainKey)) return safeCloudLogUrl(value)
  return value.length > MAX_TEXT_LENGTH ? `${value.slice(0, MAX_TEXT_LENGTH)}...[truncated:${value.length}]` : value
}

/** The query of a signed address is its key. */
export function safeCloudLogUrl(address: string): string {
  const url = URL.parse(address)
  return url ? url.origin + url.pathname : address.split(/[?#]/)[0]!
}
