// Playing 20 walking actors in the stage's workspace, against a plain three.js scene of the same figures, light and size.
// Run with `npm run bench director-stage`; at most 1.3 is wanted, and no frame from a stage that stands still.
import { againstAim } from './figures/against-aim'
import { openBenchPage } from './canvas-surface/open-bench-page'

const ROUNDS = 5

const { window, close } = await openBenchPage('bench/director-stage')
await window.evaluate('show()')

// They take turns, so that whatever else the machine does slows down both.
const rounds: { stage: number; plain: number; ratio: number }[] = []
for (let round = 0; round < ROUNDS; round++) {
  const [stage, plain] = [await window.evaluate<number>('playStage()'), await window.evaluate<number>('playPlain()')]
  rounds.push({ stage, plain, ratio: stage / plain })
}
const { stage, plain, ratio } = rounds.toSorted((first, second) => first.ratio - second.ratio)[Math.floor(ROUNDS / 2)]!
console.log(`workspace ${stage.toFixed(1)} ms a frame; plain scene ${plain.toFixed(1)} ms: ${againstAim(ratio, 1.3)}`)
console.log(`  all rounds: ${rounds.map((round) => round.ratio.toFixed(2)).join(', ')}`)
console.log(`frames drawn by an idle stage: ${againstAim(await window.evaluate<number>('countIdleFrames()'), 0)}`)
await close()
