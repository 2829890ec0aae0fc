import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import { readString, toText } from '#schema/record-reading'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import { showCancellation } from '../canvas/task-node'
import { findTaskNode } from '../generation/interrupted-runs'
import { id, waitSeconds } from '../input-fragments'
import { found } from '../lookups'
import { defineTool } from '../tool'

const STATUSES = ['queued', 'running', 'completed', 'failed', 'canceled'] as const

const LOOK_AGAIN_MS = 1000

export const taskTools = {
  cancel_generation_task: defineTool({
    description:
      'Cancel a task and free its canvas node. A queued task costs nothing. One that has started runs on at its provider and is still charged.',
    input: { taskId: id },
    run({ taskId }, { localStore, generationTasks }) {
      const task = generationTasks.cancel(taskId)
      const run = findTaskNode(localStore, task)
      if (run) showCancellation(localStore, run)
      return task
    },
  }),
  get_generation_task: defineTool({
    description:
      "Read one generation task, with all that was sent and came back. A completed task's result holds the blobHash of its media; a failed one's error says why. Videos take minutes.",
    input: { taskId: id },
    run: ({ taskId }, { generationTasks }) => found(generationTasks.get(taskId), 'Generation task', taskId),
  }),
  get_generation_tasks: defineTool({
    description:
      'Read up to 200 generation tasks, counted by status. allTerminal is true once every one has completed, failed or been canceled.',
    input: {
      taskIds: z.array(id).min(1).max(200),
      statusOnly: z.boolean().optional().describe('Answers only status, error and blobHash of each task. The whole record is long.'),
      waitSeconds: waitSeconds.default(0).describe('Answers when all are over, or after this time. It saves you asking again and again.'),
    },
    async run({ taskIds, statusOnly, waitSeconds }, { generationTasks }) {
      const end = Date.now() + waitSeconds * 1000
      let tasks = generationTasks.getMany(taskIds)
      while (tasks.some(({ status }) => status === 'queued' || status === 'running') && Date.now() < end) {
        await pause(LOOK_AGAIN_MS)
        tasks = generationTasks.getMany(taskIds)
      }
      const count = (status: string) => tasks.filter((task) => task.status === status).length
      return {
        taskIds,
        foundCount: tasks.length,
        missingTaskIds: taskIds.filter((taskId) => !tasks.some((task) => task.id === taskId)),
        allTerminal: tasks.length === taskIds.length && count('queued') + count('running') === 0,
        counts: Object.fromEntries(STATUSES.map((status) => [status, count(status)])),
        tasks: statusOnly ? tasks.map(outcomeOf) : tasks,
      }
    },
  }),
  list_generation_tasks: defineTool({
    description:
      'List generation tasks, newest first (50 unless limit says otherwise). Look here, with statusOnly, before repeating a submission whose answer you never got.',
    input: {
      statusOnly: z
        .boolean()
        .optional()
        .describe('Answers of each task only what it was, when, and how it ended. The whole record is long.'),
      status: z.enum(STATUSES).optional(),
      kind: z.enum(['image', 'video']).optional(),
      limit: z.int().min(1).max(200).optional(),
    },
    run({ statusOnly, ...filter }, { generationTasks }) {
      const tasks = generationTasks.list(filter)
      if (!statusOnly) return tasks
      return tasks.map((task) => {
        const { kind, createdAt, input } = task
        const { shotId, canvasWindowId } = input
        const prompt = readString(input.generationSource, 'originalPrompt') ?? toText(input.prompt)
        return { ...outcomeOf(task), kind, createdAt, shotId, canvasWindowId, prompt: prompt.slice(0, 100) }
      })
    },
  }),
}

const outcomeOf = ({ id, status, error, result }: LocalGenerationTask) => ({ id, status, error, blobHash: result?.blobHash })
