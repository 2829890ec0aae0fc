// Scrolling and searching a world of 500 assets while a picture is being generated, against a plain grid of the same thumbnails.
// Run with `npm run bench world-page`; ratios of at most 1.5 are wanted.
import { againstAim } from './figures/against-aim'
import { describeFrames, openPhotoPage } from './library-scrolling/photo-page'

const ASSETS = 500
const ROUNDS = 3

const { window, close } = await openPhotoPage('bench/world-page', ASSETS)
for (const activity of ['scroll', 'search']) {
  const frames = { world: [] as number[], plain: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    for (const view of ['plain', 'world'] as const)
      frames[view].push(...(await window.evaluate<number[]>(`measure(sources, '${view}', '${activity}')`)))
  }
  const [ours, plain] = [describeFrames(frames.world), describeFrames(frames.plain)]
  const mean = (times: number[]) => times.reduce((sum, time) => sum + time) / times.length
  console.log(`${activity}: ${ours.text}; plain grid ${plain.text}: ${againstAim(ours.slow / plain.slow, 1.5)}`)
  console.log(`  on average ${(mean(frames.world) / mean(frames.plain)).toFixed(2)}`)
}
await close()
