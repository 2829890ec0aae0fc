import { createHash } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { crc32 } from 'node:zlib'

export interface FilePosition {
  file: FileHandle
  position: number
}

export const CHUNK_BYTES = 1024 * 1024
const FLUSH_BYTES = 64 * CHUNK_BYTES

/**
 * Copies part of a file in constant memory and answers the checksums of what it copied. Each chunk is summed up while it is
 * being written and the next one read. A source that ends early gives fewer bytes, and so other checksums.
 */
export async function copyBytes(from: FilePosition, size: number, to: FilePosition): Promise<{ sha256: string; crc32: number }> {
  const hash = createHash('sha256')
  let checksum = 0
  let [current, next] = [0, 1].map(() => Buffer.allocUnsafe(Math.min(CHUNK_BYTES, size))) as [Buffer, Buffer]
  let copied = 0
  let flushed = Promise.resolve()
  let chunk = await readBytes(from, current.subarray(0, size))
  while (chunk.length > 0) {
    const done = copied + chunk.length
    const steps = Promise.all([
      readBytes({ ...from, position: from.position + done }, next.subarray(0, size - done)),
      writeBytes({ ...to, position: to.position + copied }, chunk),
    ])
    hash.update(chunk)
    checksum = crc32(chunk, checksum)
    ;[chunk] = await steps
    ;[current, next] = [next, current]
    copied = done
    if (done % FLUSH_BYTES === 0) {
      // The disk works meanwhile, instead of taking everything at the end.
      flushed = Promise.all([flushed, to.file.datasync()]).then(() => {})
      flushed.catch(() => {})
    }
  }
  await flushed
  return { sha256: hash.digest('hex'), crc32: checksum }
}

/** The part of the buffer that could be filled: less than all of it only at the end of the file. */
export async function readBytes({ file, position }: FilePosition, buffer: Buffer): Promise<Buffer> {
  let filled = 0
  while (filled < buffer.length) {
    const { bytesRead } = await file.read(buffer, filled, buffer.length - filled, position + filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return buffer.subarray(0, filled)
}

export async function writeBytes({ file, position }: FilePosition, data: Uint8Array): Promise<void> {
  let written = 0
  while (written < data.length) {
    const { bytesWritten } = await file.write(data, written, data.length - written, position + written)
    written += bytesWritten
  }
}
