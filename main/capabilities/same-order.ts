import type { JsonRecord } from '#schema/record-reading'
import { CLOUD_TASK_RECOVERY_REQUIRED, type LocalGenerationTask } from '#schema/records/generation-task'
import type { LocalStore } from '../store'

/** An order shows to the other side a moment later. Whoever orders the same after that has seen it, and wants another one. */
const SHOWN_AFTER_MS = 3000

export const isOpen = ({ status }: LocalGenerationTask): boolean => status === 'queued' || status === 'running'

/** Whether neither order could know of the other. */
export const isOrderedAtOnce = ({ createdAt }: LocalGenerationTask, queuedAt: string): boolean =>
  Math.abs(Date.parse(createdAt) - Date.parse(queuedAt)) < SHOWN_AFTER_MS

const runsThatWait = new Set<string>()

/** Whether a run of the user's makes nothing itself. An agent that waited for it would wait for itself. */
export const waitsForAgent = (runId: string): boolean => runsThatWait.has(runId)

/** Waits for what another order makes, which is paid for once. */
export async function takeResultOfTask(store: Pick<LocalStore, 'tasks' | 'subscribe'>, taskId: string, runId = ''): Promise<JsonRecord> {
  runsThatWait.add(runId)
  try {
    return await waitForResult(store, taskId)
  } finally {
    runsThatWait.delete(runId)
  }
}

async function waitForResult(store: Pick<LocalStore, 'tasks' | 'subscribe'>, taskId: string): Promise<JsonRecord> {
  for (;;) {
    const task = store.tasks.getGenerationTask(taskId)
    if (task?.result) return task.result
    const isComing = task && (isOpen(task) || task.error === CLOUD_TASK_RECOVERY_REQUIRED)
    if (!isComing) throw new Error(task?.error ?? '[GENERATION_TASK_CANCELED] Whoever had this made has stopped.')
    await new Promise<void>((resolve) => {
      const stop = store.subscribe(({ scope }) => {
        if (scope !== 'generation_tasks') return
        stop()
        resolve()
      })
    })
  }
}
