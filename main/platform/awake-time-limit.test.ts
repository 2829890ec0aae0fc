/*
 * Blocks the event loop for 600 ms, longer than the whole 400 ms limit, and checks that the limit
 * outlasts this and still ends.
 */
import { expect, test, vi } from 'vitest'
import { awakeTimeLimit } from './awake-time-limit'

test('a time limit leaves out how long the computer slept', async () => {
  const limit = awakeTimeLimit(400)
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 600)
  await new Promise((resolve) => setImmediate(resolve))
  expect(limit.aborted).toBe(false)
  await vi.waitUntil(() => limit.aborted)
  expect(limit.reason).toMatchObject({ name: 'TimeoutError' })
})
