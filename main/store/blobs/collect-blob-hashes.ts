const ANY_CASE_BLOB_HASH = /^sha256:[0-9a-f]{64}$/i

/** Every text inside a JSON value that is a blob hash as a whole, each once, in the order in which they come. */
export function collectSyncBlobHashes(value: unknown, found = new Set<string>()): Set<string> {
  if (typeof value === 'string') {
    if (ANY_CASE_BLOB_HASH.test(value)) found.add(value)
  } else if (typeof value === 'object' && value !== null) {
    for (const item of Object.values(value)) collectSyncBlobHashes(item, found)
  }
  return found
}
