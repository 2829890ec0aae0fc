import { tellProviderStatus } from '#schema/canvas/generation-run/index'
import { UNCONFIRMED_CLOUD_CODES } from '#schema/canvas/generation-state/cloud-task-recovery'
import { isCloudTask, readTaskStanding } from '#schema/canvas/generation-state/index'
import { normalizeGenerationError } from '#schema/generation/generation-error'
import type { GenerationProgressEvent, ProgressListener } from '#schema/generation/progress'
import { type JsonRecord, readString } from '#schema/record-reading'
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
        let order: JsonRecord = {}
        try {
          return await generation.generate((event) => {
            order = noteProgress(order, event)
            if (event.taskId) report(event.taskId, event.providerStatus === 'failed')
            show(event)
          }, taskId)
        } catch (cause) {
          // By that text a sweep knows to fetch the result.
          throw isCutOff(order, cause) ? new Error(CLOUD_TASK_RECOVERY_REQUIRED, { cause }) : cause
        }
      }),
  }
}

/** What a run has told of its task, as its node would have it. */
export const noteProgress = (known: JsonRecord, event: GenerationProgressEvent): JsonRecord => ({
  generationTaskId: event.taskId ?? known.generationTaskId,
  generationProvider: event.provider ?? known.generationProvider,
  generationProviderStatus: tellProviderStatus(event, readString(known, 'generationProviderStatus')),
  generationStage: event.stage,
})

/** A paid result may exist that only the network, a sign-out or the workspace folder kept from arriving. */
export function isCutOff(order: JsonRecord, cause: unknown): boolean {
  const { code, retryable } = normalizeGenerationError(cause)
  // A key that was refused may have been replaced since the order.
  const mayPass = isCloudTask(order) ? UNCONFIRMED_CLOUD_CODES.has(code) : retryable || code === 'PROVIDER_AUTH_FAILED'
  const standing = readTaskStanding({ ...order, status: 'failed', generationErrorCode: code })
  return mayPass && standing === 'taken' && order.generationStage !== 'complete'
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
