// Dragging a node among 500 real cards while 20 runs in sight report progress, against the same canvas without runs.
// Run with `npm run bench generation-progress`; at most 1.2 is wanted. The document is kept in memory and not saved.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { InterfaceServer } from '../main/platform/page-server/interface-server'
import { INTERFACE_ORIGIN } from '../main/platform/page-server/own-addresses'
import { serveFolder } from '../main/platform/page-server/serve-folder'
import { AppWindows } from '../main/platform/windows/app-windows'
import { openTestDisplay } from '../main/platform/windows/test-display'
import { describe, type FrameTimes, measureFrames, UNLIMITED } from './canvas-surface/frame-times'

const ROUNDS = 5

const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
const page = join(folder, 'page')
const vite = ['node_modules/vite/bin/vite.js', 'build', 'bench/generation-progress', '--config', 'vite.config.ts', '--outDir', page]
execFileSync(process.execPath, [...vite, '--emptyOutDir', '--logLevel', 'error'])

const closeDisplay = await openTestDisplay()
const server = new InterfaceServer(serveFolder(page))
await server.start()
const windows = new AppWindows({ profileFolder: join(folder, 'profile'), own: server, switches: UNLIMITED })
const window = await windows.open({ width: 1440, height: 900, title: 'Canvas', backgroundColor: '#0d0e0d' })
await window.loadUrl(`${INTERFACE_ORIGIN}/`)

// They take turns, so that whatever else the machine does slows down both.
const rounds: { quiet: FrameTimes; busy: FrameTimes; ratio: number }[] = []
for (let round = 0; round < ROUNDS; round++) {
  const [quiet, busy] = [await measure(0), await measure(20)]
  rounds.push({ quiet, busy, ratio: busy.median / quiet.median })
}
const { quiet, busy, ratio } = rounds.toSorted((first, second) => first.ratio - second.ratio)[Math.floor(ROUNDS / 2)]!
console.log(`with 20 runs ${describe(busy)}; quiet ${describe(quiet)}: ${ratio.toFixed(2)}`)
console.log(`  all rounds: ${rounds.map((round) => round.ratio.toFixed(2)).join(', ')}`)

await windows.close()
await server.close()
closeDisplay()
rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })

async function measure(runs: number): Promise<FrameTimes> {
  await window.evaluate(`show(${runs})`)
  return measureFrames(window, 'drag()')
}
