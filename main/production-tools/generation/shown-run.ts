import { CLOUD_TRANSPORT_CODES } from '#schema/canvas/generation-state/cloud-task-recovery'
import { normalizeGenerationError } from '#schema/generation/generation-error'
import type { ProgressListener } from '#schema/generation/progress'
import { CLOUD_TASK_RECOVERY_REQUIRED, type LocalGenerationTask } from '#schema/records/generation-task'
import { failureMessage } from '#schema/generation/technical-message'
import type { LocalStore } from '../../store'
import type { NodeTarget } from '../canvas/project-canvas'
import { type NodeRun, showFailure, showProgress, showResult } from '../canvas/task-node'
import { toPlainJson } from '../lookups'
import type { ProductionServices } from '../production-services'
import type { GenerationSubmission } from './task-manager'

/** One generation, and the node that follows it. */
export interface ShownGeneration {
  kind: 'image' | 'video'
  /** What its task records. */
  input: object
  target: NodeTarget | undefined
  turn?: string | undefined
  onlyFetches?: boolean
  queue(target: NodeTarget, taskId: string): void
  generate(onProgress: ProgressListener, taskId: string): Promise<object>
}

/** The exports of this process, which have no stored task. A node that names any other was left behind by an earlier one. */
export const liveAgentWork = new Set<string>()

/** Set when a node could not be written: the next sweep mends it from its task. */
export const abandonedNodes = { mayExist: false }

/** Answers the stored tasks, in the same order. */
export function enqueue(
  { localStore, generationTasks }: ProductionServices,
  generations: readonly ShownGeneration[],
): LocalGenerationTask[] {
  localStore.assertWorkspaceWritable()
  return generationTasks.submitBatch(generations.map((generation) => toSubmission(localStore, generation)))
}

function toSubmission(store: LocalStore, generation: ShownGeneration): GenerationSubmission {
  const { kind, target, turn, onlyFetches } = generation
  return {
    kind,
    turn,
    onlyFetches,
    input: toPlainJson(generation.input),
    onQueued: (taskId) => target && onCanvas(() => generation.queue(target, taskId)),
    execute: (report, taskId) =>
      followOnNode(store, target && { ...target, kind, taskId }, async (show) => {
        let isCollectable = false
        try {
          return await generation.generate((event) => {
            if (event.taskId) {
              report(event.taskId, event.providerStatus === 'failed')
              isCollectable = event.provider === 'cloud' && event.providerStatus !== 'failed'
            }
            show(event)
          }, taskId)
        } catch (cause) {
          // The cloud may have a paid result that only the network kept from arriving. By that text a sweep knows to fetch it.
          const isCutOff = isCollectable && CLOUD_TRANSPORT_CODES.has(normalizeGenerationError(cause).code)
          throw isCutOff ? new Error(CLOUD_TASK_RECOVERY_REQUIRED, { cause }) : cause
        }
      }),
  }
}

export async function followOnNode(store: LocalStore, run: NodeRun | undefined, generate: (show: ProgressListener) => Promise<object>) {
  const show = (write: (run: NodeRun) => void) => run && onCanvas(() => write(run))
  try {
    show((run) => showProgress(store, run))
    const result = toPlainJson(await generate((event) => show((run) => showProgress(store, run, event))))
    show((run) => showResult(store, run, result))
    return result
  } catch (error) {
    show((run) => showFailure(store, run, failureMessage(error)))
    throw error
  }
}

/** A canvas that cannot be written must not turn what was paid for into a failure, which an agent would order again. */
export function onCanvas(write: () => void): void {
  try {
    write()
  } catch (error) {
    abandonedNodes.mayExist = true
    console.warn('[MCP recovery] Canvas update deferred; original task receipt retained.', error)
  }
}
