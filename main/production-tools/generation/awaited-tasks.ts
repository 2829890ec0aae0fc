import { setTimeout as pause } from 'node:timers/promises'
import { readString, toRecord, toText } from '#schema/record-reading'
import { CLOUD_TASK_RECOVERY_REQUIRED, type LocalGenerationTask, tellTaskError } from '#schema/records/generation-task'
import type { ProductionServices } from '../production-services'
import { callKey, collectOnce } from './repeated-calls'

type TaskServices = Pick<ProductionServices, 'localStore' | 'generationTasks'>

const LOOK_AGAIN_MS = 1000

const isOpen = ({ status }: LocalGenerationTask) => status === 'queued' || status === 'running'

/** Answers those that exist, when all are over or at that time. */
export async function waitForTasks({ generationTasks }: TaskServices, taskIds: readonly string[], until = Infinity) {
  let tasks = generationTasks.getMany(taskIds)
  while (tasks.some(isOpen) && Date.now() < until) {
    await pause(LOOK_AGAIN_MS)
    tasks = generationTasks.getMany(taskIds)
  }
  return tasks
}

/**
 * Orders a generation and waits for its end. It is a stored task like any other, and noted until its caller has heard of it: the
 * same call, also after a restart, gets that one and buys no other.
 */
export function orderAndWait(
  services: TaskServices,
  call: { tool: string; request: object },
  callerHasGone: AbortSignal,
  order: () => Promise<LocalGenerationTask>,
): Promise<LocalGenerationTask> {
  const { localStore: store, generationTasks } = services
  const key = callKey(store, call)
  return collectOnce(store, key, callerHasGone, async () => {
    const noted = store.settings.findAgentDraft(key)
    const { id } = (noted && generationTasks.get(noted)) || (await order())
    store.settings.noteAgentDraft(key, id)
    const [task] = await waitForTasks(services, [id])
    if (task?.status === 'completed') return task
    // That one may still be delivered.
    if (task?.error !== CLOUD_TASK_RECOVERY_REQUIRED) store.settings.noteAgentDraft(key, undefined)
    throw new Error((task && tellTaskError(task)) ?? `Generation task ${id} was canceled.`)
  })
}

/** Of a cancelled task. */
export const CHARGED_ALL_THE_SAME = 'The provider has it already: it is charged all the same.'

/** How a task stands. Its whole record, with all that was sent, can have thousands of characters. */
export function outcomeOf(task: LocalGenerationTask) {
  const { id, status, result, providerTaskId } = task
  return {
    ...{ id, status, error: tellTaskError(task), blobHash: result?.blobHash },
    // By it an own-key video is collected that was interrupted.
    providerTaskId: (status === 'failed' && providerTaskId) || undefined,
    // Nobody else would count it among the costs.
    charge: status === 'canceled' && providerTaskId ? CHARGED_ALL_THE_SAME : undefined,
  }
}

/** The same with what the task was, and what is known of its costs: clips are billed by their seconds. */
export function summarizeTask(task: LocalGenerationTask) {
  const { kind, createdAt, input, result } = task
  const { projectId, shotId, canvasWindowId, durationSeconds } = input
  const creditsAtMost = toRecord(input.generationSource).maxCredits
  const prompt = readString(input.generationSource, 'originalPrompt') ?? toText(input.prompt)
  const target = { projectId, shotId, canvasWindowId, savedWorldAsset: result?.savedWorldAsset }
  return { ...outcomeOf(task), kind, createdAt, durationSeconds, creditsAtMost, ...target, prompt: prompt.slice(0, 100) }
}
