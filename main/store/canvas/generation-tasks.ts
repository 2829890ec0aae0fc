import type { JsonRecord } from '#schema/record-reading'
import {
  type GenerationOutcome,
  type GenerationOwnership,
  type GenerationTaskFilter,
  type GenerationTaskKind,
  type GenerationTaskStatus,
  hasNeverStarted,
  type LocalGenerationTask,
} from '#schema/records/generation-task'
import { type GenerationTaskRepository, type OperationTask, toOwnerKey } from '../../db'
import { generationOperation } from './generation-operation'
import type { StoreCore } from '../store-core'
import { readPicturedAsset } from './pictured-assets'

export const OPERATION_CONFLICT =
  '[AGENT_OPERATION_CONFLICT] This operationId was used with other arguments, and nothing was ordered now. Use a new one only if a new take is wanted.'

/** The receipts of all generations: who asked for what, who pays, and how it ended. They are kept whatever the workspace folder says. */
export class GenerationTasks {
  readonly #core: StoreCore
  readonly #tasks: GenerationTaskRepository

  constructor(core: StoreCore) {
    this.#core = core
    this.#tasks = core.repositories.generationTasks
  }

  /** Within an operation that is repeated, the task that it created the first time, unless that one never started. */
  createGenerationTask(taskId: string, kind: GenerationTaskKind, input: JsonRecord): LocalGenerationTask {
    const operation = generationOperation()
    const step = operation && { operationId: operation.id, inputHash: operation.inputHash, ordinal: operation.ordinal++ }
    const [recorded] = step ? this.#listOperationTasks(step.operationId, step.ordinal) : []
    const earlier = step && recorded && this.#requireOperationTask(recorded, step.inputHash)
    if (earlier && !hasNeverStarted(earlier)) return earlier
    const workspaceId = typeof input.workspaceId === 'string' ? input.workspaceId : undefined
    const ownership = this.#core.resolveGenerationOwnership(workspaceId, input.generationMode === 'cloud' ? 'cloud_account' : 'local_byok')
    return this.#change(taskId, () => {
      const task = this.#tasks.create(taskId, kind, input, ownership)
      if (step) this.#tasks.addOperationTask({ ...step, taskId, ownerKey: this.#ownerKey })
      return task
    })
  }

  /** The tasks that an operation has created, in their order. With a hash, only for the same input. */
  getGenerationOperationTasks(operationId: string, inputHash?: string): LocalGenerationTask[] {
    const recorded = this.#listOperationTasks(operationId)
    if (inputHash !== undefined && recorded.some((task) => task.inputHash !== inputHash)) throw new Error(OPERATION_CONFLICT)
    return recorded.map((task) => this.#requireOperationTask(task, task.inputHash))
  }

  getGenerationTask(taskId: string): LocalGenerationTask | null {
    return this.#tasks.get(taskId)
  }

  getCompletedGenerationTaskOfRun(kind: GenerationTaskKind, runId: string): LocalGenerationTask | null {
    return this.#tasks.getCompletedByRunId(kind, runId)
  }

  getUnsentGenerationTaskOfRun(runId: string): LocalGenerationTask | null {
    return this.#tasks.getUnsentByRunId(runId)
  }

  getSentGenerationTaskOfRun(runId: string): LocalGenerationTask | null {
    return this.#tasks.getSentByRunId(runId)
  }

  getSubmittedGenerationTaskOfRun(runId: string): LocalGenerationTask | null {
    return this.#tasks.getSubmittedByRunId(runId)
  }

  getGenerationTaskOfPicture(blobHash: string): LocalGenerationTask | null {
    return this.#tasks.getByPicture(blobHash)
  }

  listGenerationTasks(filter?: GenerationTaskFilter): LocalGenerationTask[] {
    return this.#tasks.list(filter)
  }

  listOpenGenerationTasks(): LocalGenerationTask[] {
    return this.#tasks.listOpenTasks()
  }

  /** With `isSent` false no provider has heard of it yet. */
  markGenerationTaskRunning(taskId: string, isSent = true): LocalGenerationTask {
    return this.#change(taskId, () => this.#tasks.markRunning(taskId, isSent))
  }

  setGenerationTaskProviderTaskId(taskId: string, providerTaskId: string): LocalGenerationTask {
    return this.#change(taskId, () => this.#tasks.setProviderTaskId(taskId, providerTaskId))
  }

  failGenerationTask(taskId: string, message: string): LocalGenerationTask {
    return this.#change(taskId, () => this.#tasks.fail(taskId, message))
  }

  /** A task that is running ends when its work does. */
  requestGenerationTaskCancel(taskId: string): LocalGenerationTask {
    return this.#change(taskId, () => this.#tasks.requestCancel(taskId))
  }

  /** Only for one whose work goes on, or has left a result: what else has ended stays cancelled. */
  withdrawGenerationTaskCancel(taskId: string): LocalGenerationTask {
    return this.#change(taskId, () => this.#tasks.withdrawCancel(taskId))
  }

  /** For work that may finish after the account has changed. The task as it was created says whose it is. */
  settleGenerationTaskForExecution(taskId: string, receipt: GenerationOwnership, outcome: GenerationOutcome): GenerationTaskStatus {
    return this.#change(taskId, () => this.#tasks.settleForExecution(taskId, receipt, outcome))
  }

  /** What a service goes on making for an agent, or has made, although the program was closed. */
  listInterruptedGenerationTasks(): LocalGenerationTask[] {
    return this.#tasks.listInterruptedTasks()
  }

  queueGenerationTaskRecovery(taskId: string): LocalGenerationTask {
    return this.#change(taskId, () => this.#tasks.queueRecovery(taskId))
  }

  #change<Result>(taskId: string, write: () => Result): Result {
    return this.#core.write(() => {
      const result = write()
      this.#core.emitChange('generation_tasks', { entityId: taskId })
      const asset = readPicturedAsset(this.#tasks.get(taskId))
      if (asset) this.#core.emitChange('picture_runs', { worldId: asset.worldId, entityId: asset.entityId })
      return result
    }, 'none')
  }

  #listOperationTasks(operationId: string, ordinal: number | null = null): OperationTask[] {
    return this.#tasks.listOperationTasks(this.#ownerKey, operationId, ordinal)
  }

  #requireOperationTask({ taskId, inputHash }: OperationTask, expectedHash: string): LocalGenerationTask {
    if (inputHash !== expectedHash) throw new Error(OPERATION_CONFLICT)
    const task = this.#tasks.get(taskId)
    if (!task) throw new Error('AGENT_OPERATION_UNAVAILABLE')
    return task
  }

  get #ownerKey(): string {
    return toOwnerKey(this.#core.getAccessContext().userId)
  }
}
