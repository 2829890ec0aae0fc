// Frames while a library of 5,000 photos scrolls past, against the same cards without pictures.
// Run with `npm run bench library-scrolling`; a ratio of at most 1.2 and no more than 160 pictures in memory are wanted.
import { againstAim } from './figures/against-aim'
import { describeFrames, openPhotoPage } from './library-scrolling/photo-page'

const PHOTOS = 5000
const ROUNDS = 3
const SECONDS = 6
/** Looking for something, and leafing through the whole library. */
const SPEEDS = [1200, 12_000]

const { window, close } = await openPhotoPage('bench/library-scrolling', PHOTOS)

for (const speed of SPEEDS) {
  const frames = { pictures: [] as number[], empty: [] as number[] }
  const settledMs: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    frames.empty.push(...(await scroll(false, speed)))
    frames.pictures.push(...(await scroll(true, speed)))
    settledMs.push(await window.evaluate<number>('settled()'))
  }
  const [ours, plain] = [describeFrames(frames.pictures), describeFrames(frames.empty)]
  console.log(`${speed} px/s: ${ours.text}; without pictures ${plain.text}: ${againstAim(ours.slow / plain.slow, 1.2)}`)
  console.log(
    `  all pictures there ${Math.max(...settledMs).toFixed(0)} ms after the end, ${againstAim(await window.evaluate<number>('countPictures()'), 160)} in memory`,
  )
}

await close()

function scroll(withPictures: boolean, speed: number): Promise<number[]> {
  return window.evaluate(`scrollLibrary(sources, ${withPictures}, ${speed}, ${SECONDS})`)
}
