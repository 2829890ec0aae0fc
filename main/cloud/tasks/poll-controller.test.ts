import { expect, test } from 'vitest'
import { CloudTaskPollController } from './poll-controller'

const never = () => new Promise<void>(() => {})

test('a check ends the pause under way, or else the next one, and only that', async () => {
  const polls = new CloudTaskPollController()
  expect(polls.requestImmediateCheck('task')).toBe(false)
  polls.track('task')
  const pause = polls.wait('task', never)
  polls.requestImmediateCheck('task')
  await pause
  for (const _time of [1, 2]) polls.requestImmediateCheck('task')
  await polls.wait('task', never)
  await expect(polls.wait('task', () => Promise.reject(new Error('Paused')))).rejects.toThrow('Paused')
})
