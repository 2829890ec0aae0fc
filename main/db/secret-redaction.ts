import { isRecord } from '#schema/record-reading'

const SECRET_KEY = /^(?:api.?key|authorization|access.?token|refresh.?token|secret|password)$/i
const REASONING_KEY = /^reasoning(?:Text)?$/i
/** Chinese and Japanese put no blank after an address, but their own punctuation, or just the next word. */
const URL = /https?:\/\/[^\s"<>\u3000-\u303f\uff00-\uffef]+/gi
/** Brackets belong to a value in pairs only, so that a Markdown link keeps its end. */
const AFTER_ADDRESS = /[^!-~]|(?<!\([^()]*)\)|(?<!\[[^[\]]*)\]/
const SIGNED_URL = /[?&](?:token|signature|x-amz-signature|x-goog-signature)=/i

/** Whether a member of that name holds a credential. */
export function isSecretKey(key: string): boolean {
  return SECRET_KEY.test(key)
}

/** An address that carries its own access right opens the media for anyone who reads it, and only for a while. */
export function redactSignedUrls(text: string): string {
  return text.replace(URL, (run) => {
    const signed = run.search(SIGNED_URL)
    if (signed < 0) return run
    const length = run.slice(signed).search(AFTER_ADDRESS)
    return `[expiring media URL omitted; read the asset again]${length < 0 ? '' : redactSignedUrls(run.slice(signed + length))}`
  })
}

/** The value without credentials and signed addresses, those inside JSON texts included. All else stays as it is. */
export function redactSecrets(value: unknown): unknown {
  if (typeof value === 'string') return redactText(value)
  if (Array.isArray(value)) return value.map(redactSecrets)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key]) => !isSecretKey(key))
      .map(([key, item]) => [key, redactSecrets(item)]),
  )
}

function redactText(text: string): string {
  const parsed = parseEmbeddedJson(text)
  if (parsed === undefined) return redactSignedUrls(text)
  const redacted = JSON.stringify(redactSecrets(parsed))
  return redacted === JSON.stringify(parsed) ? text : redacted
}

/** What the assistant's journal keeps of a value: no credentials, no signed addresses and nothing of a model's reasoning. */
export function evidenceValue(value: unknown): unknown {
  if (typeof value === 'string') {
    const parsed = parseEmbeddedJson(value)
    return parsed === undefined ? redactSignedUrls(value) : JSON.stringify(evidenceValue(parsed))
  }
  if (Array.isArray(value)) return value.filter((item) => !isRecord(item) || item.type !== 'reasoning').map(evidenceValue)
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key]) => !isSecretKey(key) && !REASONING_KEY.test(key))
      .map(([key, item]) => [key, evidenceValue(item)]),
  )
}

/** The record or list that a text holds as JSON; nothing for any other text. */
export function parseEmbeddedJson(text: string): unknown {
  if (!/^\s*[[{]/.test(text)) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
