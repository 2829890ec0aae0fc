// Panning, zooming and dragging on a canvas of 1,000 nodes with pictures and 1,500 connections, against the same content in
// a widely used React library for node canvases. Run with `npm run bench canvas-surface`; less time for a frame than the
// library takes is wanted, and at most 16.7 ms for 95 of 100 frames while panning and zooming.
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { InterfaceServer } from '../main/platform/page-server/interface-server'
import { INTERFACE_ORIGIN } from '../main/platform/page-server/own-addresses'
import { serveFolder } from '../main/platform/page-server/serve-folder'
import { AppWindows } from '../main/platform/windows/app-windows'
import { openTestDisplay } from '../main/platform/windows/test-display'
import { againstAim } from './figures/against-aim'
import { describe, type FrameTimes, measureFrames, UNLIMITED } from './canvas-surface/frame-times'

const GESTURES = [
  { name: 'panning', gesture: 'panning', isGroupSelected: false },
  { name: 'zooming', gesture: 'zooming', isGroupSelected: false },
  { name: 'dragging one node', gesture: 'dragging', isGroupSelected: false },
  { name: 'dragging a group of 200', gesture: 'dragging', isGroupSelected: true },
]

const hasLibrary = existsSync('node_modules/@xyflow/react')
const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-canvas-'))
const page = join(folder, 'page')
execFileSync(
  process.execPath,
  ['node_modules/vite/bin/vite.js', 'build', '--config', 'bench/canvas-surface/vite.config.ts', '--outDir', page],
  {
    stdio: 'inherit',
  },
)
await makePictures(join(page, 'pictures'))

const closeDisplay = await openTestDisplay()
const server = new InterfaceServer(serveFolder(page))
await server.start()
const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server, switches: UNLIMITED })
const window = await windows.open({ width: 1440, height: 900, title: 'Canvas', backgroundColor: '#0d0e0d' })
await window.loadUrl(`${INTERFACE_ORIGIN}/`)

for (const { name, gesture, isGroupSelected } of GESTURES) {
  const own = await measure('own', gesture, isGroupSelected)
  const library = hasLibrary ? await measure('flow', gesture, isGroupSelected) : undefined
  const compared = library ? `, the library ${describe(library)}: ${againstAim(own.median / library.median, 1)}` : ''
  console.log(`${name.padEnd(24)} ${describe(own)}${compared}`)
}
if (!hasLibrary) console.log('The comparison was left out: the package @xyflow/react is not installed.')

await windows.close()
await server.close()
closeDisplay()
rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })

async function measure(surface: 'own' | 'flow', gesture: string, isGroupSelected: boolean): Promise<FrameTimes> {
  await window.evaluate(`show('${surface}', ${isGroupSelected})`)
  return measureFrames(window, `gesture('${gesture}')`)
}

/** A hundred different pictures in the size of a preview, busy enough to be as large as real ones. */
async function makePictures(target: string) {
  await mkdir(target, { recursive: true })
  const draw = async (index: number) => {
    const hue = (index * 47) % 360
    const shapes = Array.from({ length: 40 }, (_, shape) => {
      const [x, y] = [(shape * 97 + index * 31) % 640, (shape * 61 + index * 17) % 360]
      return `<circle cx="${x}" cy="${y}" r="${20 + (shape % 7) * 12}" fill="hsl(${(hue + shape * 9) % 360} 60% ${20 + shape}%)" fill-opacity=".6"/>`
    })
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360"><rect width="640" height="360" fill="hsl(${hue} 50% 20%)"/>${shapes.join('')}</svg>`
    await sharp(Buffer.from(picture))
      .webp({ quality: 80 })
      .toFile(join(target, `${index}.webp`))
  }
  await Promise.all(Array.from({ length: 100 }, (_, index) => draw(index)))
}
