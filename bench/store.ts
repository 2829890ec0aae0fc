// Storing a large file, against copying and hashing it with the processor's SHA instructions, and making the previews of many photos,
// against sharp alone. Run with `npm run bench store`; at most 1.2 is wanted for the file.
import { createHash, randomBytes } from 'node:crypto'
import { appendFileSync, copyFileSync, createReadStream, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import sharp from 'sharp'
import { LocalStore } from '../main/store'
import { ImagePreviewCache } from '../main/store/blobs/image-preview-cache'
import { againstAim } from './figures/against-aim'

const FILE_MB = 1024
const ROUNDS = 5
/** The previews leave one of the four threads free that read and write the files of the program, so 1.33 is to be expected. */
const PHOTOS = 500

const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
// The thread that makes the previews doesn't keep a program alive.
const alive = setInterval(() => {}, 1000)
try {
  await compareFile()
  await comparePreviews()
} finally {
  clearInterval(alive)
  rmSync(folder, { recursive: true })
}

async function compareFile(): Promise<void> {
  const source = join(folder, 'film.mp4')
  for (let written = 0; written < FILE_MB; written += 64) appendFileSync(source, randomBytes(64 * 1024 * 1024))
  const [ours, plain]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    const userDataFolder = join(folder, 'store')
    const store = new LocalStore({ userDataFolder })
    ours.push(await timeOf(() => store.assets.importAssetFile(source)))
    store.close()
    rmSync(userDataFolder, { recursive: true })

    const copy = join(folder, 'copy.mp4')
    plain.push(
      await timeOf(() => {
        copyFileSync(source, copy)
        return pipeline(createReadStream(copy, { highWaterMark: 4 * 1024 * 1024 }), createHash('sha256'))
      }),
    )
    rmSync(copy)
  }
  report(`store a file of ${FILE_MB} MB`, 'copy and hash', Math.min(...ours), Math.min(...plain), 1.2)
  rmSync(source)
}

async function comparePreviews(): Promise<void> {
  const [photos, previews, alone] = ['photos', 'previews', 'alone'].map((name) => join(folder, name)) as [string, string, string]
  for (const path of [photos, alone]) mkdirSync(path)
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const
  const photo = await sharp({ create: { width: 400, height: 300, channels: 3, background: 'gray', noise } })
    .resize(2400, 1800)
    .jpeg()
    .toBuffer()
  const names = Array.from({ length: PHOTOS }, (_, index) => String(index).padStart(64, '0'))
  const first = join(photos, names[0]!)
  writeFileSync(first, photo)
  for (const name of names.slice(1)) copyFileSync(first, join(photos, name))

  const cache = new ImagePreviewCache(previews)
  // The worker is running already when a canvas with many images opens.
  await cache.get(`sha256:${'f'.repeat(64)}`, first, 'thumbnail')
  const ours = await timeOf(() => Promise.all(names.map((name) => cache.get(`sha256:${name}`, join(photos, name), 'thumbnail'))))
  const plain = await timeOf(() =>
    Promise.all(
      names.map((name) =>
        sharp(join(photos, name)).resize({ width: 384, height: 384, fit: 'inside' }).webp({ quality: 86 }).toFile(join(alone, name)),
      ),
    ),
  )
  report(`make ${PHOTOS} thumbnails`, 'sharp alone', ours, plain)
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function report(name: string, other: string, oursMs: number, plainMs: number, aim?: number): void {
  const seconds = (ms: number) => `${(ms / 1000).toFixed(2)} s`
  console.log(`${name.padEnd(30)} ${seconds(oursMs)}, ${other} ${seconds(plainMs)}: ${againstAim(oursMs / plainMs, aim)}`)
}
