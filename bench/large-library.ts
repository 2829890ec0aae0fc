// What thirty episodes in one project cost against one: computing time of page and main process, and what is written and kept in
// memory. Each figure is a ratio to the small library, so that a busy machine changes little. Run with `npm run bench large-library`;
// it builds both libraries first and takes some minutes. Only Linux tells the main process's share.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openTestDisplay } from '../main/platform/windows/test-display'
import { againstAim } from './figures/against-aim'
import { buildLibrary, type LibrarySize } from './large-library/build-library'
import { type LibraryFigures, measureLibrary } from './large-library/measure-library'

/** The most that the large library may cost, in small ones. */
const AIMS: LibraryFigures = {
  'start, ms': 1.5,
  'open the project, ms': 3.3,
  'drag a node, ms a move': 1.3,
  'a key in a prompt, ms': 1.4,
  'a changed word until all is quiet, ms': 2.2,
  'a changed word, MB written': 3.3,
  // The whole canvas, which is thirty times as large. It is written at most every half minute.
  'the same until it is in the folder, ms': 30,
  'the same, MB written': 30,
  'get_active_context, ms': 2,
  'update_shot, ms': 2.1,
  'open the storyboard, ms': 1.7,
  'open the cutting room, ms': 1.8,
  'main process, MB of memory': 2.5,
}

const closeDisplay = await openTestDisplay()
const [small, large] = [await measure('small'), await measure('large')]
for (const [name, aim] of Object.entries(AIMS)) {
  const [one, thirty] = [small[name]!, large[name]!]
  console.log(
    `${name.padEnd(40)} ${one.toFixed(1).padStart(8)} ${thirty.toFixed(1).padStart(8)}  ${againstAim(thirty / Math.max(one, 1), aim)}`,
  )
}
closeDisplay()

async function measure(size: LibrarySize): Promise<LibraryFigures> {
  const folder = mkdtempSync(join(tmpdir(), 'tovan-bench-'))
  try {
    return await measureLibrary(folder, await buildLibrary(folder, size))
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
}
