/** A media file's identity: "sha256:" and the 64 lower-case hexadecimal digits of its SHA-256. */
const BLOB_HASH = /^sha256:[0-9a-f]{64}$/

export function isBlobHash(value: unknown): value is string {
  return typeof value === 'string' && BLOB_HASH.test(value)
}

export function createTovanAssetUrl(blobHash: string): string {
  return `tovan://blob/${blobHash}`
}
