// While a reply streams into a conversation of 200 messages, in the built studio with 500 nodes on the canvas: typing in the
// composer against a bare text area (at most 1.5 is wanted), and dragging a node against the same drag with the panel closed
// and no turn running (at most 1.2). Run with `npm run bench assistant-dock`.
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright'
import { startStandIns } from '../stand-ins'
import { compareTyping, printShares } from './built-studio/key-times'
import { WRITTEN_NODE, withOpenProduction } from './built-studio/open-production'

const ROUNDS = 4
const DRAG_STEPS = 90
const REPLY = '### The ferry\n\nShe waits in **the rain**, and the lamps go out one by one.\n\n- a wide shot\n- then `her hand`\n\n'

const standIns = await startStandIns()
try {
  await withOpenProduction(measure, standIns.env)
} finally {
  await standIns.close()
}

async function measure(page: Page, projectId: string) {
  const messages = Array.from({ length: 200 }, (_, place) =>
    place % 2 ? { id: `${place}`, role: 'assistant', text: REPLY } : { id: `${place}`, role: 'user', text: 'What comes next?' },
  )
  const snapshot = { projectId, engine: 'builtin', editable: false, status: 'ready', messages }
  await page.evaluate(`(async () => {
    const runtime = tovan.agentRuntime
    await runtime.recover(${JSON.stringify(snapshot)}, 'anonymous')
    await runtime.restore('${projectId}', (await runtime.history('${projectId}')).items[0].id)
  })()`)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const composer = page.getByRole('textbox', { name: 'Message to the assistant' })

  async function whileStreaming(work: () => Promise<unknown>) {
    standIns.textModel.assistant.script({ text: REPLY.repeat(2000), pauseMs: 100 })
    await button('Assistant').click()
    await page.locator('article').nth(199).waitFor({ state: 'attached' })
    await composer.fill('Go on')
    await button('Send').click()
    await page.getByText('Answering…').waitFor()
    await work()
    // It is there only while the reply still streams.
    await button('Stop').click()
    await button('Assistant').click()
  }

  const frames = { busy: [] as number[], quiet: [] as number[] }
  for (let round = 0; round < ROUNDS; round += 1) {
    await whileStreaming(async () => frames.busy.push(...(await drag(page))))
    frames.quiet.push(...(await drag(page)))
  }
  printShares('drag steps', frames.busy, 'without the panel', frames.quiet)
  await whileStreaming(() => compareTyping(page, composer))
}

/** The time of each step, until its frame has begun. The node ends where it was. */
async function drag(page: Page): Promise<number[]> {
  await pause(1500)
  const box = await page.locator(WRITTEN_NODE).boundingBox()
  const [x, y] = [box!.x + 12, box!.y + 12]
  const times: number[] = []
  await page.mouse.move(x, y)
  await page.mouse.down()
  for (let step = 1; step <= DRAG_STEPS; step += 1) {
    const began = performance.now()
    await page.mouse.move(x + 120 * Math.sin((2 * Math.PI * step) / DRAG_STEPS), y)
    times.push(performance.now() - began)
    if (step === 20 && (await page.locator(WRITTEN_NODE).boundingBox())!.x === box!.x) throw new Error('The node did not move.')
  }
  await page.mouse.up()
  return times
}
