// Frames while a library of 5,000 photos scrolls past, against the same cards without pictures.
// Run with `npm run bench library-scrolling`; a ratio of at most 1.2 and no more than 160 pictures in memory are wanted.
import { execFileSync } from 'node:child_process'
import { appendFileSync, copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { createTovanAssetUrl } from '../packages/schema/blob-hash'
import { InterfaceServer } from '../main/platform/page-server/interface-server'
import { INTERFACE_ORIGIN } from '../main/platform/page-server/own-addresses'
import { serveFolder } from '../main/platform/page-server/serve-folder'
import { AppWindows } from '../main/platform/windows/app-windows'
import { openTestDisplay } from '../main/platform/windows/test-display'
import { LocalStore, registerTovanAssetProtocol } from '../main/store'

const PHOTOS = 5000
const ROUNDS = 3
const SECONDS = 6
/** Looking for something, and leafing through the whole library. */
const SPEEDS = [1200, 12_000]

const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const page = join(folder, 'page')
const vite = ['node_modules/vite/bin/vite.js', 'build', 'bench/library-scrolling', '--config', 'vite.config.ts', '--outDir', page]
execFileSync(process.execPath, [...vite, '--emptyOutDir', '--logLevel', 'warn'])
const store = new LocalStore({ userDataFolder: join(folder, 'store') })
const sources = await storePhotos()
const closeDisplay = await openTestDisplay()
const server = new InterfaceServer(serveFolder(page))
await server.start()
registerTovanAssetProtocol(store, server)
const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server })
const window = await windows.open({ width: 1440, height: 900, title: 'Library', backgroundColor: '#111311' })
await window.loadUrl(`${INTERFACE_ORIGIN}/`)
await window.evaluate(`void (globalThis.sources = ${JSON.stringify(sources)})`)

for (const speed of SPEEDS) {
  const frames = { pictures: [] as number[], empty: [] as number[] }
  const settledMs: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    frames.empty.push(...(await scroll(false, speed)))
    frames.pictures.push(...(await scroll(true, speed)))
    settledMs.push(await window.evaluate<number>('settled()'))
  }
  const [ours, plain] = [describe(frames.pictures), describe(frames.empty)]
  console.log(`${speed} px/s: ${ours.text}; without pictures ${plain.text}: ${(ours.slow / plain.slow).toFixed(2)}`)
  console.log(
    `  all pictures there ${Math.max(...settledMs).toFixed(0)} ms after the end, ${await window.evaluate<number>('countPictures()')} in memory`,
  )
}

await windows.close()
await server.close()
store.close()
closeDisplay()
rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })

/** One photo in many files that differ in a few bytes behind the picture. */
async function storePhotos(): Promise<string[]> {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const
  const photo = join(folder, 'photo.jpg')
  await sharp({ create: { width: 160, height: 90, channels: 3, background: 'gray', noise } })
    .resize(1600, 900)
    .jpeg()
    .toFile(photo)
  const addresses: string[] = []
  for (let index = 0; index < PHOTOS; index++) {
    const copy = join(folder, 'copy.jpg')
    copyFileSync(photo, copy)
    appendFileSync(copy, String(index))
    addresses.push(createTovanAssetUrl((await store.assets.importAssetFile(copy)).blobHash))
  }
  return addresses
}

function scroll(withPictures: boolean, speed: number): Promise<number[]> {
  return window.evaluate(`scrollLibrary(sources, ${withPictures}, ${speed}, ${SECONDS})`)
}

function describe(frames: number[]) {
  const sorted = frames.toSorted((first, second) => first - second)
  const slow = sorted[Math.floor(sorted.length * 0.95)] ?? 0
  const stutters = frames.filter((frame) => frame > 50).length
  return { slow, text: `95 % of the frames within ${slow.toFixed(1)} ms, ${stutters} of ${frames.length} above 50 ms` }
}
