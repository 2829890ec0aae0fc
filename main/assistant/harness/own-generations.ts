import { isGenerationRunning } from '#schema/canvas/generation-state/run-ownership'
import { isEqual } from '#schema/is-equal'
import { type JsonRecord, toRecord } from '#schema/record-reading'
import type { AssistantRun } from '#schema/records/assistant-conversation'
import { fingerprint } from '../../db'
import type { LocalStore } from '../../store'
import { readNodes, readTargets } from '../request-context'

/** Notes which of the selected nodes that the run has just changed are now generating for it. */
export function noteOwnGenerations(store: LocalStore, run: AssistantRun, projectId: string, windowIds: readonly string[]): void {
  for (const node of readNodes(store, projectId, windowIds)) {
    const { [String(node.id)]: _earlier, ...others } = run.generatingTargets ?? {}
    run.generatingTargets = isGenerationRunning(toRecord(node.data)) ? { ...others, [String(node.id)]: markOf(node) } : others
  }
}

/**
 * A generation can end unseen by its run: under the connection before a retry, or in the recovery after a restart.
 * That is nobody's edit, so the selection follows it, unless the node was also renamed or given another prompt or run.
 */
export function followOwnGenerations(store: LocalStore, run: AssistantRun): void {
  const { targetBaseline: baseline, generatingTargets: marks = {} } = run
  if (!baseline) return
  const { projectId } = baseline
  const ownIds = readNodes(store, projectId, Object.keys(marks))
    .filter((node) => marks[String(node.id)] === markOf(node))
    .map(({ id }) => String(id))
  const current = readTargets(store, projectId, ownIds)
  const targets = baseline.targets.map((target) => {
    const now = current.get(target.windowId)
    return now && isEqual(now.references, target.references) ? now : target
  })
  run.targetBaseline = { ...baseline, targets }
  noteOwnGenerations(store, run, projectId, ownIds)
}

function markOf({ title, data }: JsonRecord): string {
  const { generationTaskId, prompt } = toRecord(data)
  return fingerprint({ title, generationTaskId, prompt })
}
