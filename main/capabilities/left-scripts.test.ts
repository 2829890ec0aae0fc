import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestStore } from '../store/test-store'
import { openTestCapabilities } from './test-capabilities'

const STORY = { prompt: '', sourceText: '林夏在码头等船。', worldContext: { worldId: 'harbour', characters: [] } }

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

test.each(['local_byok', 'cloud'])('a script that is stopped answers the next order of the same, with %s', async (generationMode) => {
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
  // The page of the first run finds that its node waits for another.
  await ask('leaveScriptGenerationRun', 'first', true)

  const later = await restart()
  const laterOrder = (runId: string, change = {}) => later.order(runId, { generationMode, ...change })
  const others = [{ sourceText: '另一个故事' }, { targetShotCount: 8, shotPlanningMode: 'fixed' }, { worldContext: { worldId: 'desert' } }]
  for (const [index, change] of others.entries()) void laterOrder(`other-${index}`, change)
  await later.written(others.length)
  expect(await laterOrder('third')).toEqual({ script: 'A' })
  expect(later.calls).toHaveLength(others.length)
  void laterOrder('fourth')
  await later.written(others.length + 1)
})

test('a script that was cancelled, or is waited for again, answers no other order', async () => {
  const { calls, order, ask, written } = open()
  const [cancelled, restored] = [order('cancelled'), order('restored', { sourceText: 'Rain' })]
  await written(2)
  calls[0]!.emit({ stage: 'submitted', taskId: 'task' })
  const cancellation = ask('cancelCloudGenerationTask', 'task')
  await written(3)
  calls[2]!.succeed({})
  await cancellation
  await ask('leaveScriptGenerationRun', 'cancelled', true)
  for (const isLeft of [true, false]) await ask('leaveScriptGenerationRun', 'restored', isLeft)
  calls.slice(0, 2).forEach((call) => call.succeed({ script: 'A' }))
  await Promise.all([cancelled, restored])
  void order('next')
  void order('next-rain', { sourceText: 'Rain' })
  await written(5)
})
