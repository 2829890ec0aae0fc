/*
 * Plays a model's turns against a test runtime and checks what get_studio_execution tells it. The
 * first test follows one generation from order to completion and then across a restart, the second
 * adds up costs over three requests. Generations end only when the test calls succeed on them, so
 * the order of these steps matters.
 */
import { expect, test } from 'vitest'
import { openTestRuntime } from '../test-runtime'

test("a model is told when the request's generations are over, and after a restart what the request before has ordered", async () => {
  const { send, start, runtime, projectId, ordered, storeClip } = await openTestRuntime()
  const turn = await send({ goal: { mode: 'follow', maxRepairPasses: 0, preserveDialogue: true } })
  // A dot stops at a line break while [^]* crosses it: the follow-up note must come first and the
  // user's own text last.
  expect(turn.prompt).toMatch(/^Follow-up is on .*\n\n[^]*Make the film$/)
  const task = await turn.call('submit_image_generation', { projectId, prompt: 'A lamp' })
  // Not awaited here, since it resolves only after the generation succeeds two steps below.
  // Awaiting it at once would hang the test.
  const waited = turn.call('get_studio_execution', { waitForTasks: true })
  const readBehind = turn.call('get_generation_tasks', { taskIds: [task.id] })
  ;(await ordered(0)).succeed(await storeClip('red'))
  // A clip can be ordered with it at the next step.
  expect(await waited).toEqual({ completed: 1, others: [], pictures: [{ id: task.id, blobHash: expect.any(String) }] })
  expect(await readBehind).toMatchObject({ allTerminal: true })
  const now = await turn.call('get_studio_execution')
  expect(now).toMatchObject({
    operations: [{ tool: 'submit_image_generation', taskIds: [task.id] }],
    tasks: [{ id: task.id, status: 'completed' }],
  })
  // Closed before start opens the next one, which then knows the earlier request only from what
  // was stored.
  await runtime.close()

  const next = await start().send({ prompt: 'What did you order?' })
  expect(next.prompt).not.toContain('Follow-up is on')
  expect(await next.call('get_studio_execution')).toMatchObject({
    operations: [],
    earlierRequest: { text: 'Make the film', operations: now.operations, tasks: now.tasks },
  })
})

test("a model that is asked for the cost is told what each request took, and what can't be known", async () => {
  const { send, ended, projectId, shotIds, calls, storeClip } = await openTestRuntime()
  const film = await send()
  const { harness } = film.tools
  // Reserves 9000 tokens but settles at 5000. The costs below must show the settled number.
  harness.settleText(harness.reserveText(9000, 0), 5000, 0)
  const orders = [
    film.call('submit_image_generation', { projectId, prompt: 'A lamp' }),
    ...shotIds.map((shotId) => film.call('submit_video_generation', { shotId, durationSeconds: 6 })),
  ]
  await Promise.all(orders)
  // The orders can return before their generations are called for, so this waits for the picture
  // and one clip for each of two shots.
  await expect.poll(() => calls.length).toBe(3)
  for (const call of calls) call.succeed(await storeClip('red'))
  await film.call('get_studio_execution', { waitForTasks: true })
  film.answer()
  await ended()
  const question = await send({ prompt: 'Is it long?' })
  question.answer()
  await ended()

  const { costs } = await (await send({ prompt: 'What did that cost?' })).call('get_studio_execution')
  expect(costs).toMatchObject({
    earlierRequests: [
      {
        request: 'Make the film',
        assistantTokens: 5000,
        generations: [
          { kind: 'image', count: 1 },
          { kind: 'video', count: 2 },
        ],
      },
      { request: 'Is it long?' },
    ],
    allTogether: { assistantTokens: 5000 },
  })
  // Checked separately, because toMatchObject ignores extra keys: a request that ordered nothing
  // has no list, not an empty one.
  expect(costs.earlierRequests[1]).not.toHaveProperty('generations')
})
