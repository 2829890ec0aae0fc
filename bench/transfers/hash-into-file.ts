import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

/** The plainest way of keeping an answer as the store keeps one: with the hash of its bytes, and safe from a power cut. */
export async function hashIntoFile(url: string, filePath: string): Promise<string> {
  const hash = createHash('sha256')
  async function* hashed() {
    for await (const chunk of (await fetch(url)).body!) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(hashed(), createWriteStream(filePath, { flush: true }))
  return filePath
}
