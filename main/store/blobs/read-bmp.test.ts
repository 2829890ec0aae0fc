import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readBmp } from './read-bmp'

const [BLUE, RED] = [
  [255, 0, 0],
  [0, 0, 255],
]

/** One pixel wide and two high. */
function writeBitmap({ bits, height, rows, compression = 0 }: { bits: number; height: number; rows: number[]; compression?: number }) {
  const header = Buffer.alloc(54)
  header.write('BM')
  header.writeUInt32LE(54, 10)
  header.writeInt32LE(1, 18)
  header.writeInt32LE(height, 22)
  header.writeUInt16LE(bits, 28)
  header.writeUInt32LE(compression, 30)
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bitmap-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'image.bmp')
  writeFileSync(path, Buffer.concat([header, Buffer.from(rows)]))
  return path
}

const bitmaps = [
  { name: '24 bits from the bottom up', bits: 24, height: 2, rows: [...RED!, 0, ...BLUE!, 0] },
  { name: '32 bits from the top down', bits: 32, height: -2, rows: [...BLUE!, 0, ...RED!, 0] },
]
test.each(bitmaps)('reads $name', async (bitmap) => {
  const pixels = Buffer.from([0, 0, 255, 255, 0, 0])
  expect(await readBmp(writeBitmap(bitmap))).toEqual({ width: 1, height: 2, channels: 3, pixels })
})

test.each([
  { name: 'compressed', bits: 24, height: 2, rows: [...RED!, 0, ...BLUE!, 0], compression: 1 },
  { name: 'cut off', bits: 24, height: 2, rows: [...RED!, 0, ...BLUE!] },
])('leaves a file that is $name to others', async (bitmap) => {
  expect(await readBmp(writeBitmap(bitmap))).toBeNull()
})
