import { open, readFile } from 'node:fs/promises'

export interface Bitmap {
  width: number
  height: number
  channels: 3
  /** Red, green and blue, from the top. */
  pixels: Buffer
}

/** Reads the uncompressed bitmaps with 24 or 32 bits a pixel that nearly all programs write, which sharp can't. Null for other files. */
export async function readBmp(filePath: string): Promise<Bitmap | null> {
  const file = await open(filePath)
  const { buffer: header } = await file.read(Buffer.alloc(54)).finally(() => file.close())
  const [width, signedHeight, bits, compression] = [
    header.readInt32LE(18),
    header.readInt32LE(22),
    header.readUInt16LE(28),
    header.readUInt32LE(30),
  ]
  const height = Math.abs(signedHeight)
  // Compression 3 only says where the colours are, for which everybody chooses the usual places.
  if (header.toString('latin1', 0, 2) !== 'BM' || (bits !== 24 && bits !== 32) || (compression !== 0 && compression !== 3)) return null

  const data = await readFile(filePath)
  const start = header.readUInt32LE(10)
  const rowBytes = Math.ceil((width * bits) / 32) * 4
  if (width <= 0 || start + rowBytes * height > data.length) return null
  const pixels = Buffer.alloc(width * height * 3)
  for (let y = 0, target = 0; y < height; y++) {
    // Rows stand from the bottom up unless the height is negative.
    let source = start + rowBytes * (signedHeight > 0 ? height - 1 - y : y)
    for (let x = 0; x < width; x++, source += bits / 8) {
      pixels[target++] = data[source + 2]!
      pixels[target++] = data[source + 1]!
      pixels[target++] = data[source]!
    }
  }
  return { width, height, channels: 3, pixels }
}
