// What thirty episodes in one project cost against one: computing time of page and main process, and what is written and kept in
// memory. Each figure is a ratio to the small library, so that a busy machine changes little. Run with `npm run bench large-library`;
// it builds both libraries first and takes some minutes. Only Linux tells the main process's share.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openTestDisplay } from '../main/platform/windows/test-display'
import { againstAim } from './figures/against-aim'
import { buildLibrary, type LibrarySize } from './large-library/build-library'
import { measureLibrary, type Report, settleLibrary } from './large-library/measure-library'

/** The most that the large library may cost, in small ones. */
const AIMS: Record<string, number> = {
  'start, ms': 1.5,
  'open the project, ms': 3.3,
  'drag a node, ms a move': 1.3,
  'a key in a prompt, ms': 1.4,
  'a changed word until all is quiet, ms': 2.2,
  'a changed word, MB written': 3.3,
  // The whole canvas, which is thirty times as large. It is written at most every half minute.
  'the same until it is in the folder, ms': 30,
  'the same, MB written': 30,
  'idle, ms a second': 1.7,
  'get_active_context, ms': 2,
  'update_shot, ms': 2.1,
  'open the storyboard, ms': 1.7,
  'open the cutting room, ms': 1.8,
  'main process, MB of memory': 2.5,
  'a changed word is kept after, ms on the clock': 1.3,
  'quit during a save, ms on the clock': 10,
}

const began = performance.now()
const closeDisplay = await openTestDisplay()
const small = new Map<string, number>()
await measure('small', (name, figure) => {
  small.set(name, figure)
  console.log(`${name.padEnd(48)} ${figure.toFixed(1).padStart(8)}`)
})
await measure('large', (name, figure) => {
  const one = small.get(name) ?? Number.NaN
  const ratio = againstAim(figure / Math.max(one, 1), AIMS[name])
  console.log(`${name.padEnd(48)} ${one.toFixed(1).padStart(8)} ${figure.toFixed(1).padStart(8)}  ${ratio}`)
})
closeDisplay()

async function measure(size: LibrarySize, report: Report): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  const tell = (step: string) => console.log(`\n${step} (${Math.round((performance.now() - began) / 1000)} s)`)
  try {
    tell(`Building the ${size} library`)
    const library = await buildLibrary(folder, size)
    tell('First start, which fills the workspace folder')
    await settleLibrary(folder)
    tell('Measuring')
    await measureLibrary(folder, library, report)
    tell('Done')
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
}
