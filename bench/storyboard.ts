// The storyboard of 300 shots and 60 assets against a plain table of the same texts (at most 2 is wanted), and dragging a
// node on its canvas against the same canvas without the script (at most 1.2). Run with `npm run bench storyboard`.
import { againstAim } from './figures/against-aim'
import { openPhotoPage } from './library-scrolling/photo-page'

const ASSETS = 60
const ROUNDS = 3

const { window, close } = await openPhotoPage('bench/storyboard', ASSETS)
for (const activity of ['open', 'scroll', 'commit', 'drag']) {
  const times = { ours: [] as number[], plain: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    for (const view of ['plain', 'ours'] as const)
      times[view].push(...(await window.evaluate<number[]>(`measure(sources, '${view}', '${activity}')`)))
  }
  const [ours, plain] = [mean(times.ours), mean(times.plain)]
  console.log(
    `${activity.padEnd(8)} ${ours.toFixed(1)} ms, plain ${plain.toFixed(1)} ms: ${againstAim(ours / plain, activity === 'drag' ? 1.2 : 2)}`,
  )
}
await close()

function mean(times: number[]): number {
  return times.reduce((sum, time) => sum + time) / times.length
}
