// Painting the hundredth stroke of a mask on a picture of 4096 × 4096 pixels, against one segment a frame on a bare canvas of
// that size. Run with `npm run bench mask-painting`; at most 1.5 is wanted.
import { INTERFACE_ORIGIN } from '../main/platform/page-server/own-addresses'
import { againstAim } from './figures/against-aim'
import { describe, type FrameTimes, measureFrames } from './canvas-surface/frame-times'
import { openBenchPage } from './canvas-surface/open-bench-page'

const ROUNDS = 5

const { window, close } = await openBenchPage('bench/mask-painting')

// They take turns, so that whatever else the machine does slows down both.
const rounds: { bare: FrameTimes; editor: FrameTimes; ratio: number }[] = []
for (let round = 0; round < ROUNDS; round++) {
  const [bare, editor] = [await measure('showBareCanvas()'), await measure('showEditor()')]
  rounds.push({ bare, editor, ratio: editor.median / bare.median })
}
const { bare, editor, ratio } = rounds.toSorted((first, second) => first.ratio - second.ratio)[Math.floor(ROUNDS / 2)]!
console.log(`the hundredth stroke ${describe(editor)}; bare canvas ${describe(bare)}: ${againstAim(ratio, 1.5)}`)
console.log(`  all rounds: ${rounds.map((round) => round.ratio.toFixed(2)).join(', ')}`)
await close()

async function measure(show: string): Promise<FrameTimes> {
  // A new page, so that the canvases of earlier rounds are gone.
  await window.loadUrl(`${INTERFACE_ORIGIN}/`)
  await window.evaluate(show)
  return measureFrames(window, 'paint()')
}
