import { execFileSync } from 'node:child_process'
import { appendFileSync, copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { createTovanAssetUrl } from '../../packages/schema/blob-hash'
import { InterfaceServer } from '../../main/platform/page-server/interface-server'
import { INTERFACE_ORIGIN } from '../../main/platform/page-server/own-addresses'
import { serveFolder } from '../../main/platform/page-server/serve-folder'
import { AppWindows } from '../../main/platform/windows/app-windows'
import { openTestDisplay } from '../../main/platform/windows/test-display'
import { LocalStore, registerTovanAssetProtocol } from '../../main/store'

/** Builds a page and opens it in a real window, with the addresses of that many stored photos in `sources`. */
export async function openPhotoPage(pageFolder: string, photos: number) {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  const page = join(folder, 'page')
  const vite = ['node_modules/vite/bin/vite.js', 'build', pageFolder, '--config', 'vite.config.ts', '--outDir', page]
  execFileSync(process.execPath, [...vite, '--emptyOutDir', '--logLevel', 'warn'])
  const store = new LocalStore({ userDataFolder: join(folder, 'store') })
  const sources = await storePhotos(store, folder, photos)
  const closeDisplay = await openTestDisplay()
  const server = new InterfaceServer(serveFolder(page))
  await server.start()
  registerTovanAssetProtocol(store, server)
  const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server })
  const window = await windows.open({ width: 1440, height: 900, title: 'Library', backgroundColor: '#111311' })
  await window.loadUrl(`${INTERFACE_ORIGIN}/`)
  await window.evaluate(`void (globalThis.sources = ${JSON.stringify(sources)})`)

  async function close() {
    await windows.close()
    await server.close()
    store.close()
    closeDisplay()
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
  return { window, close }
}

/** One photo in many files that differ in a few bytes behind the picture. */
async function storePhotos(store: LocalStore, folder: string, photos: number): Promise<string[]> {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const
  const photo = join(folder, 'photo.jpg')
  await sharp({ create: { width: 160, height: 90, channels: 3, background: 'gray', noise } })
    .resize(1600, 900)
    .jpeg()
    .toFile(photo)
  const addresses: string[] = []
  for (let index = 0; index < photos; index++) {
    const copy = join(folder, 'copy.jpg')
    copyFileSync(photo, copy)
    appendFileSync(copy, String(index))
    addresses.push(createTovanAssetUrl((await store.assets.importAssetFile(copy)).blobHash))
  }
  return addresses
}

export function describeFrames(frames: number[]) {
  const sorted = frames.toSorted((first, second) => first - second)
  const slow = sorted[Math.floor(sorted.length * 0.95)] ?? 0
  const stutters = frames.filter((frame) => frame > 50).length
  return { slow, text: `95 % of the frames within ${slow.toFixed(1)} ms, ${stutters} of ${frames.length} above 50 ms` }
}
