import { expect, test } from 'vitest'
import { openTestRuntime } from '../test-runtime'

test("a model is told when the request's generations are over, and after a restart what the request before has ordered", async () => {
  const { send, start, runtime, projectId, ordered, storeClip } = await openTestRuntime()
  const turn = await send({ goal: { mode: 'follow', maxRepairPasses: 0, preserveDialogue: true } })
  expect(turn.prompt).toMatch(/^Follow-up is on .*\n\n[^]*Make the film$/)
  const task = await turn.call('submit_image_generation', { projectId, prompt: 'A lamp' })
  const waited = turn.call('get_studio_execution', { waitForTasks: true })
  const readBehind = turn.call('get_generation_tasks', { taskIds: [task.id] })
  ;(await ordered(0)).succeed(await storeClip('red'))
  expect(await waited).toEqual({ completed: 1, others: [] })
  expect(await readBehind).toMatchObject({ allTerminal: true })
  const now = await turn.call('get_studio_execution')
  expect(now).toMatchObject({
    operations: [{ tool: 'submit_image_generation', taskIds: [task.id] }],
    tasks: [{ id: task.id, status: 'completed' }],
  })
  await runtime.close()

  const next = await start().send({ prompt: 'What did you order?' })
  expect(next.prompt).not.toContain('Follow-up is on')
  expect(await next.call('get_studio_execution')).toMatchObject({
    operations: [],
    earlierRequest: { text: 'Make the film', operations: now.operations, tasks: now.tasks },
  })
})
