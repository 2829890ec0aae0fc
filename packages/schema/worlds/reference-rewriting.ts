import { isBlobHash } from '../blob-hash'

/** Old ids and their new ones. */
export type IdMap = ReadonlyMap<string, string>

const SCHEME = 'tovan://'
const BLOB_ADDRESS = 'tovan://blob/'
const ENTITY_MENTION = /^(world-entity:(?:character|scene|prop):)(.*)$/s

/** The value with its references renewed. Keys stay, and so do ids that merely occur inside a text. */
export function rewriteJsonValue<Value>(value: Value, ids: IdMap): Value
export function rewriteJsonValue(value: unknown, ids: IdMap): unknown {
  if (typeof value === 'string') return rewriteReferenceString(value, ids)
  if (Array.isArray(value)) return value.map((item: unknown) => rewriteJsonValue(item, ids))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, rewriteJsonValue(item, ids)]))
}

function rewriteReferenceString(text: string, ids: IdMap): string {
  const renewed = ids.get(text)
  if (renewed !== undefined) return renewed
  const [, mention, mentioned] = ENTITY_MENTION.exec(text) ?? []
  if (mention && mentioned !== undefined) return mention + (ids.get(mentioned) ?? mentioned)
  return text.startsWith(SCHEME) ? rewriteAddress(text, ids) : text
}

/** Every blob hash inside the texts of a JSON value, also in the middle of one, each once and in lower case. */
export function collectBlobHashesFromJsonValue(value: unknown, found = new Set<string>()): Set<string> {
  if (typeof value === 'string') for (const blobHash of blobHashesFromString(value)) found.add(blobHash)
  else if (typeof value === 'object' && value !== null) {
    for (const item of Object.values(value)) collectBlobHashesFromJsonValue(item, found)
  }
  return found
}

function blobHashesFromString(text: string): string[] {
  const hashes = text.match(/sha256:[0-9a-f]{64}/gi)?.map((hash) => hash.toLowerCase()) ?? []
  const addressed = text.startsWith(BLOB_ADDRESS) && decode(text.slice(BLOB_ADDRESS.length))?.toLowerCase()
  return isBlobHash(addressed) ? [...hashes, addressed] : hashes
}

/** Whole ids only: one may be the beginning of another. */
function rewriteAddress(address: string, ids: IdMap): string {
  const parts = address.split(/([/?#&=:])/)
  let rewritten = ''
  for (let start = 0; start < parts.length; ) {
    let end = parts.length
    while (end > start + 1 && !findRenewed(parts.slice(start, end).join(''), ids)) end--
    const part = parts.slice(start, end).join('')
    rewritten += findRenewed(part, ids) ?? part
    start = end
  }
  return rewritten
}

function findRenewed(part: string, ids: IdMap): string | undefined {
  const renewed = ids.get(part)
  if (renewed !== undefined || !part.includes('%')) return renewed
  const decoded = ids.get(decode(part) ?? '')
  return decoded && encodeURIComponent(decoded)
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}
