import { parseJsonOrNothing } from '../provider-keys/provider-messages'
import type { ProviderAnswer } from './provider-http'

/** The body of an images API's answer. A refusal that isn't JSON reads as an error record. */
export function readJsonResponse({ ok, text }: ProviderAnswer, invalid: () => Error): unknown {
  if (text.trim() === '') return {}
  const body = parseJsonOrNothing(text)
  if (body !== undefined) return body
  if (ok) throw invalid()
  return { error: { message: text.slice(0, 500) } }
}

/** As diagnostics read it. */
export function withRequestId(message: string, requestId: string | undefined): string {
  return requestId ? `${message} [request_id: ${requestId}]` : message
}

export function requestIdForFileName(requestId: string | undefined): string {
  return requestId?.replace(/[^\w-]+/g, '-').slice(0, 80) || String(Date.now())
}

export function detectImageMimeType(bytes: Buffer): 'image/png' | 'image/jpeg' | 'image/webp' | undefined {
  const head = bytes.toString('latin1', 0, 12)
  if (head.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png'
  if (head.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  return head.startsWith('RIFF') && head.slice(8) === 'WEBP' ? 'image/webp' : undefined
}

export function imageExtension(mimeType: string | null, fallback: string): string {
  return { 'image/png': '.png', 'image/webp': '.webp', 'image/jpeg': '.jpg', 'image/jpg': '.jpg' }[mimeType ?? ''] ?? fallback
}
