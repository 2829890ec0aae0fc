import { CLOUD_TASK_RECOVERY_REQUIRED } from '#schema/records/generation-task'
import type { LocalStore } from '../../store'

/**
 * How many generations the end of the program would cut off, whatever account they belong to. Those of other accounts that only
 * wait for their account to fetch its result from the cloud lose nothing.
 */
export function countActiveGenerations(store: Pick<LocalStore, 'db' | 'tasks'>): number {
  const waiting = store.tasks.listGenerationTasks({ status: 'queued', limit: 200 })
  const active = store.db
    .prepare<[string], string>(`SELECT id FROM local_generation_tasks WHERE status = 'running' OR (status = 'queued' AND error IS NOT ?)`)
    .pluck()
    .all(CLOUD_TASK_RECOVERY_REQUIRED)
  return new Set([...waiting.map(({ id }) => id), ...active]).size
}
