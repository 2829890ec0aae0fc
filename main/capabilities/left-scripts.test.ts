import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestStore } from '../store/test-store'
import { openTestCapabilities } from './test-capabilities'

const STORY = {
  prompt: '',
  sourceText: '林夏在码头等船。',
  worldContext: { worldId: 'harbour', characters: [] },
  responseMode: 'text_parallel_pipeline',
}

/** A program on the same data folder, in which a node's page orders scripts. */
function open(store = openTestStore()) {
  store.setAccessContext('user-1')
  const studio = openTestCapabilities({ store })
  const order = (runId: string, change = {}) =>
    studio.ask('generateScript', { ...STORY, runId, windowId: 'script', generationMode: 'local_byok', ...change })
  const written = (count: number) => expect.poll(() => studio.calls.length).toBe(count)
  async function restart() {
    const folder = join(store.userDataFolder, 'left-scripts')
    await expect.poll(() => existsSync(folder) && readdirSync(folder).filter((name) => name.endsWith('.json'))).toHaveLength(1)
    return open(store)
  }
  return { ...studio, order, written, restart }
}

test.each(['local_byok', 'cloud'])(
  'a script that is stopped answers the orders of the same until it is stored, with %s',
  async (generationMode) => {
    const { calls, events, order, ask, written, restart } = open()
    const write = (runId: string, change = {}) => order(runId, { generationMode, ...change })
    const stopped = write('first')
    await written(1)
    calls[0]!.emit({ stage: 'polling', runId: 'first', taskId: 'task' })
    await ask('leaveScriptGenerationRun', 'first', true)

    // While it is being written, and by then the World may hold more.
    const next = write('second', { worldContext: { ...STORY.worldContext, characters: [{ name: '林夏' }] } })
    await expect.poll(() => events).toMatchObject(['first', 'second'].map((runId) => ({ runId, taskId: 'task' })))
    await ask('leaveScriptGenerationRun', 'second', true)
    calls[0]!.succeed({ script: 'A' })
    expect([await stopped, await next]).toEqual([{ script: 'A' }, { script: 'A' }])

    const later = await restart()
    const laterOrder = (runId: string, change = {}) => later.order(runId, { generationMode, ...change })
    const others = [
      { sourceText: '另一个故事' },
      { targetShotCount: 8, shotPlanningMode: 'fixed' },
      { worldContext: { worldId: 'desert' } },
    ]
    for (const [index, change] of others.entries()) void laterOrder(`other-${index}`, change)
    await later.written(others.length)
    // The program may end before the page has it on the disk.
    for (const runId of ['third', 'fourth']) expect(await laterOrder(runId)).toEqual({ script: 'A' })
    expect(later.calls).toHaveLength(others.length)
    await later.ask('settleScriptGenerationRun', 'fourth')
    void laterOrder('fifth')
    await later.written(others.length + 1)
  },
)

test('whoever was shown that a storyboard is written never buys another one', async () => {
  const { calls, order, ask, written } = open()
  const isWritten = () => ask('isScriptWritten', { ...STORY, windowId: 'script', generationMode: 'cloud' })
  const write = (runId: string, change = {}) => order(runId, { generationMode: 'cloud', ...change })
  expect(await isWritten()).toBe(false)
  const stopped = write('stopped')
  await written(1)
  expect(await isWritten()).toBe(false)
  await ask('leaveScriptGenerationRun', 'stopped', true)
  expect(await isWritten()).toBe(true)
  calls[0]!.fail(new Error('HTTP 500'))
  await stopped
  expect(await isWritten()).toBe(false)
  expect(await write('shown', { isWritten: true })).toContain('[GENERATION_PRICE_CHANGED]')
  expect(calls).toHaveLength(1)

  const kept = write('kept')
  await written(2)
  calls[1]!.succeed({ script: 'A' })
  await kept
  expect(await isWritten()).toBe(true)
  expect(await write('next', { isWritten: true })).toEqual({ script: 'A' })
})

test.each([
  { status: 'canceled', isKept: false },
  { status: 'processing', isKept: true },
])('a script that was cancelled answers another order only when it is paid for: $status', async ({ status, isKept }) => {
  const { calls, order, ask, written } = open()
  const cancelled = order('cancelled')
  await written(1)
  calls[0]!.emit({ stage: 'submitted', taskId: 'task' })
  const cancellation = ask('cancelCloudGenerationTask', 'task')
  await written(2)
  calls[1]!.succeed({ status })
  await cancellation
  await ask('leaveScriptGenerationRun', 'cancelled', true)
  calls[0]!.succeed({ script: 'A' })
  await cancelled
  expect(await ask('isScriptWritten', { ...STORY, generationMode: 'local_byok' })).toBe(isKept)
})

test('a script that is waited for again answers no other order', async () => {
  const { order, ask, written } = open()
  void order('restored')
  await written(1)
  for (const isLeft of [true, false]) await ask('leaveScriptGenerationRun', 'restored', isLeft)
  void order('next')
  await written(2)
})

test('two nodes that order the same each get what they have paid for, also after a restart', async () => {
  const { calls, order, ask, written, restart } = open()
  const orders = ['a', 'b'].map((windowId) => order(`run-${windowId}`, { windowId }))
  await written(2)
  for (const call of calls) call.succeed({ script: call.request.windowId })
  expect(await Promise.all(orders)).toEqual([{ script: 'a' }, { script: 'b' }])
  // It is about to be stored, and no other node's.
  const third = order('run-c', { windowId: 'c' })
  await written(3)
  calls[2]!.fail(new Error('HTTP 500'))
  await third
  await ask('settleScriptGenerationRun', 'run-a')

  const later = await restart()
  expect(await later.order('run-b', { windowId: 'b', isWritten: true })).toEqual({ script: 'b' })
  void later.order('run-d', { windowId: 'd' })
  await later.written(1)
})
