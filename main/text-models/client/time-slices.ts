import { setImmediate } from 'node:timers/promises'

const SLICE_MS = 12

/** Works through a long answer in slices, between which the main process serves its windows. */
export async function forEachInSlices<Item>(items: Iterable<Item>, work: (item: Item) => void): Promise<void> {
  let sliceStart = -Infinity
  for (const item of items) {
    if (performance.now() - sliceStart > SLICE_MS) {
      await setImmediate()
      sliceStart = performance.now()
    }
    work(item)
  }
}
