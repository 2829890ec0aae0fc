/*
 * Measures how long a typed letter takes to appear, and prints two series of times side by side.
 * compareTyping puts a key listener and a bare text area on the page, then types the same sentence
 * into the field and the bare area by turns. The listener collects into one array on the page,
 * which each turn empties when it ends. printShares can also be used alone, for times of another
 * kind.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { Locator, Page } from 'playwright'

const ROUNDS = 4
const SENTENCE = 'she lifts the red umbrella and waits '
const BETWEEN_KEYS_MS = 90
/** A task that follows the next frame runs when that has been painted. */
const TIME_KEYS = `window.keyTimes = []
addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => keyTimes.push(performance.now() - timeStamp)
  port2.postMessage(0)
}), true)
document.body.insertAdjacentHTML('beforeend', '<textarea id="bare" style="position:fixed;z-index:999;top:80px;right:16px;width:320px;height:96px"></textarea>')`

/** From a key to the painted letter, in the field and in a bare text area on the same page. They take turns. */
export async function compareTyping(page: Page, field: Locator): Promise<void> {
  await page.evaluate(TIME_KEYS)
  async function typeInto(target: Locator): Promise<number[]> {
    await target.click()
    // Lets the work that the click set off settle before the first key. The pause after typing
    // gives the last letters time to be painted and recorded.
    await pause(2000)
    await page.keyboard.type(SENTENCE, { delay: BETWEEN_KEYS_MS })
    await pause(2000)
    // Returns the times and empties the array in one step, so the next turn starts with none.
    return page.evaluate('keyTimes.splice(0)')
  }
  const times = { field: [] as number[], bare: [] as number[] }
  for (let round = 0; round < ROUNDS; round += 1) {
    times.field.push(...(await typeInto(field)))
    times.bare.push(...(await typeInto(page.locator('#bare'))))
  }
  printShares('keys', times.field, 'text area', times.bare)
}

export function printShares(what: string, times: number[], plainName: string, plainTimes: number[]): void {
  for (const share of [0.5, 0.95]) {
    const [ours, plain] = [within(times, share), within(plainTimes, share)]
    console.log(
      `${share * 100} of 100 ${what} within ${ours.toFixed(1)} ms, ${plainName} ${plain.toFixed(1)} ms: ${(ours / plain).toFixed(2)}`,
    )
  }
}

/**
 * Sorts a copy and leaves the caller's order alone. The sentence has 37 keys, so four rounds give
 * 148 times: a share of 0.95 takes index 140, and 0.5 takes index 74. An empty list gives NaN,
 * which still prints.
 */
function within(times: number[], share: number): number {
  return times.toSorted((first, second) => first - second)[Math.floor(times.length * share)] ?? NaN
}
