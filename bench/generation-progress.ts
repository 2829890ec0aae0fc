// Dragging a node among 500 real cards while 20 runs in sight report progress, against the same canvas without runs.
// Run with `npm run bench generation-progress`; at most 1.2 is wanted. The document is kept in memory and not saved.
import { againstAim } from './figures/against-aim'
import { describe, type FrameTimes, measureFrames } from './canvas-surface/frame-times'
import { openBenchPage } from './canvas-surface/open-bench-page'

const ROUNDS = 5

const { window, close } = await openBenchPage('bench/generation-progress')

// They take turns, so that whatever else the machine does slows down both.
const rounds: { quiet: FrameTimes; busy: FrameTimes; ratio: number }[] = []
for (let round = 0; round < ROUNDS; round++) {
  const [quiet, busy] = [await measure(0), await measure(20)]
  rounds.push({ quiet, busy, ratio: busy.median / quiet.median })
}
const { quiet, busy, ratio } = rounds.toSorted((first, second) => first.ratio - second.ratio)[Math.floor(ROUNDS / 2)]!
console.log(`with 20 runs ${describe(busy)}; quiet ${describe(quiet)}: ${againstAim(ratio, 1.2)}`)
console.log(`  all rounds: ${rounds.map((round) => round.ratio.toFixed(2)).join(', ')}`)

await close()

async function measure(runs: number): Promise<FrameTimes> {
  await window.evaluate(`show(${runs})`)
  return measureFrames(window, 'drag()')
}
