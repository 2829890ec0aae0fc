/*
 * Checks that a failed change holds back a paid submission of the same step, but not a
 * cancellation.
 */
import { expect, test } from 'vitest'
import { ModelStep } from './model-step'
import { refusal, response } from './tool-results'

test.each([
  { tool: 'submit_video_generation', isRun: false },
  { tool: 'cancel_generation_task', isRun: true },
])('$tool behind a change that has failed in the same step: $isRun', async ({ tool, isRun }) => {
  const step = new ModelStep()
  // Both are added before either runs, as a call looks only at changes added ahead of it.
  const [change, next] = [step.add('update_shot'), step.add(tool)]
  await change.run(async () => refusal('Unknown field'))
  expect((await next.run(async () => response({}))).isError).toBe(!isRun)
})
