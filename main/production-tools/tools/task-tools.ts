import { z } from 'zod'
import { toText } from '#schema/record-reading'
import { hasNeverStarted, type LocalGenerationTask, tellTaskError } from '#schema/records/generation-task'
import { showCancellation } from '../canvas/task-node'
import { CHARGED_ALL_THE_SAME, outcomeOf, summarizeTask, waitForTasks } from '../generation/awaited-tasks'
import { findTaskNode } from '../generation/interrupted-runs'
import { id, waitSeconds } from '../input-fragments'
import { found } from '../lookups'
import { defineTool } from '../tool'

const STATUSES = ['queued', 'running', 'completed', 'failed', 'canceled'] as const
const NO_SUCH_TASKS =
  "Nothing will come of missingTaskIds: no task has them. Don't wait for those; list_generation_tasks has the right ids."
const CANCELLED_BEFORE = 'The task was cancelled before. That changes nothing of its charge.'
const statusOnly = z.boolean().default(true).describe('false answers whole records, which are long.')

export const taskTools = {
  cancel_generation_task: defineTool({
    description:
      "Cancel an agent's task and free its canvas node. Costs nothing before the provider has it. The answer says whether it is charged.",
    input: { taskId: id },
    run({ taskId }, { localStore, generationTasks, capabilityService }) {
      const { input, cancelRequested: isRepeated } = found(generationTasks.get(taskId), 'Generation task', taskId)
      // Cancelled, its receipt would end without the result of a run that goes on.
      if (input.surface === 'desktop_ui') throw new Error('The user has started this task in the studio, and only they can stop it.')
      const task = generationTasks.cancel(taskId)
      const isUnsent = capabilityService.cancelVideoBeforeSubmission(toText(input.runId) || taskId) || hasNeverStarted(task)
      const run = findTaskNode(localStore, task)
      if (run) showCancellation(localStore, run)
      return { ...summarizeTask(task), charge: isRepeated && !isUnsent ? CANCELLED_BEFORE : tellCharge(task, isUnsent) }
    },
  }),
  get_generation_task: defineTool({
    description: 'Read the whole record of one task, to find out what was sent or why it failed. To follow tasks use get_generation_tasks.',
    input: { taskId: id },
    run: ({ taskId }, { generationTasks }) => describeTask(found(generationTasks.get(taskId), 'Generation task', taskId)),
  }),
  get_generation_tasks: defineTool({
    description:
      'Follow the tasks that you have submitted: how each ended, with the blobHash of its media. allTerminal is true once all are over.',
    input: {
      taskIds: z.array(id).min(1).max(200),
      statusOnly,
      waitSeconds: waitSeconds.default(0).describe('Answers when all are over, or after this time. It saves asking again and again.'),
    },
    async run({ taskIds, statusOnly, waitSeconds }, services) {
      const seconds = waitSeconds && Math.max(waitSeconds, services.patienceSeconds ?? 0)
      const tasks = await waitForTasks(services, taskIds, Date.now() + seconds * 1000)
      const count = (status: string) => tasks.filter((task) => task.status === status).length
      const missingTaskIds = taskIds.filter((taskId) => !tasks.some((task) => task.id === taskId))
      const isComplete = missingTaskIds.length === 0 || tasks.length === 0
      return {
        taskIds,
        foundCount: tasks.length,
        missingTaskIds,
        // Where there is no task at all, nothing is to come.
        allTerminal: isComplete && count('queued') + count('running') === 0,
        warning: missingTaskIds.length > 0 ? NO_SUCH_TASKS : undefined,
        counts: Object.fromEntries(STATUSES.map((status) => [status, count(status)])),
        tasks: statusOnly ? tasks.map(outcomeOf) : tasks.map(describeTask),
      }
    },
  }),
  list_generation_tasks: defineTool({
    description:
      "Find tasks whose ids you don't have, newest first, also those of the user. Look here before you repeat an order whose answer you never got.",
    input: {
      statusOnly,
      status: z.enum(STATUSES).optional(),
      kind: z.enum(['image', 'video']).optional(),
      limit: z.int().min(1).max(200).optional(),
    },
    run({ statusOnly, ...filter }, { generationTasks }) {
      const tasks = generationTasks.list(filter)
      return statusOnly ? tasks.map(summarizeTask) : tasks.map(describeTask)
    },
  }),
}

const describeTask = (task: LocalGenerationTask) => ({ ...task, error: tellTaskError(task) ?? null })

function tellCharge({ status, cancelRequested, providerTaskId }: LocalGenerationTask, isUnsent: boolean): string {
  if (isUnsent) return 'Nothing was sent to the provider, and nothing is charged.'
  if (!cancelRequested) return `The task was over before, as ${status}. That changes nothing of its charge.`
  return providerTaskId ? CHARGED_ALL_THE_SAME : 'It was being sent to the provider, and may be charged all the same.'
}
