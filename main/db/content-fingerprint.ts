import { createHash } from 'node:crypto'
import { canonicalJson } from '#schema/canonical-json'

export function sha256Hex(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}

/** The same for two values that differ only in the order of their members. */
export function fingerprint(value: unknown): string {
  return sha256Hex(canonicalJson(value))
}
