/*
 * Compares a file's size and SHA-512 with the signed values and throws a coded error on a
 * difference. A file that is missing or can't be read rejects with the file system's own error.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { codedUpdateError } from './coded-update-error'
import type { DesktopUpdatePackage } from './release-manifest'

/** Rejects unless the file is, byte for byte, the package that the maker has signed. */
export async function verifyDownloadedPackage(path: string, expected: DesktopUpdatePackage): Promise<void> {
  const { target, fileName, sizeBytes, sha512 } = expected
  const { size } = await stat(path)
  const hash = await hashFileSha512(path)
  // Hashes are compared as text, so the signed one must have the same base64 form, padding
  // included.
  if (size === sizeBytes && hash === sha512) return
  const message = `Downloaded update integrity mismatch for ${target}/${fileName}: expected ${sizeBytes}/${sha512}, got ${size}/${hash}.`
  throw codedUpdateError(message, 'UPDATE_HASH_MISMATCH')
}

async function hashFileSha512(path: string): Promise<string> {
  const hash = createHash('sha512')
  // Streaming keeps a large package out of memory; the digest may be taken only after everything
  // has been written.
  await pipeline(createReadStream(path), hash)
  return hash.digest('base64')
}
