/*
 * Checks that showWithOthers runs a lone callback at once, gathers those that follow, and goes on
 * after one throws. Its waiting set and rest state belong to the module and outlast a test, so the
 * second test waits for its results.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { showWithOthers } from './shared-redraws'

test('a single picture shows at once, and those that come while the page draws it show together', async () => {
  const tasks: number[] = []
  let task = 0
  const show = () => tasks.push(task)
  showWithOthers(() => show())
  expect(tasks).toEqual([0])
  for (task = 1; task <= 3; task++) {
    showWithOthers(() => show())
    await Promise.resolve()
  }
  expect(tasks).toEqual([0])
  // The loop leaves task at 4, and show reads it only when run.
  await vi.waitFor(() => expect(tasks).toEqual([0, 4, 4, 4]))
})

test('a picture that fails to show keeps no other from showing', async () => {
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => failed.mockRestore())
  const shown: string[] = []
  const fail = () => {
    throw new Error('Too many updates.')
  }
  for (const show of [fail, () => shown.push('with it'), fail, () => shown.push('after it')]) showWithOthers(show)
  await vi.waitFor(() => expect(shown).toEqual(['with it', 'after it']))
  showWithOthers(() => shown.push('later'))
  await vi.waitFor(() => expect(shown).toContain('later'))
})
