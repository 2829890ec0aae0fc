import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#schema/record-reading'
import {
  CLOUD_TASK_RECOVERY_REQUIRED,
  type GenerationOutcome,
  type GenerationTaskFilter,
  type LocalGenerationTask,
} from '#schema/records/generation-task'
import {
  currentDesktopExecutionScope,
  type DesktopExecutionScope,
  generationOperation,
  type LocalStore,
  outsideDesktopExecutionScope,
  withDesktopExecutionScope,
} from '../../store'
import { failureMessage } from '#schema/generation/technical-message'

/** Tells the queue the provider's own id of the task, and whether the provider has given it up for good. */
export type ReportProviderTask = (providerTaskId: string, hasFailed?: boolean) => void

export interface GenerationSubmission {
  kind: 'image' | 'video'
  input: JsonRecord
  /** Those with the same follow one another, each with what the one before has made. */
  turn?: string | undefined
  /** It waits for what was ordered before. */
  onlyFetches?: boolean | undefined
  execute(report: ReportProviderTask, taskId: string): Promise<JsonRecord>
  /** Before `execute`. Neither is called when a repeated operation finds the task of its first time. */
  onQueued?(taskId: string): void
}

export interface TaskRecovery {
  /** Follows a task that was cut off. It orders nothing but what still belongs to it: the enhancement of a small video. */
  recover(task: LocalGenerationTask, report: ReportProviderTask): Promise<JsonRecord>
  /** At every sweep that finds the workspace folder writable. */
  tidy(): void
}

interface QueuedGenerationEntry {
  /** As it was when it was queued: it says whose the task is, whichever account is active when it ends. */
  receipt: LocalGenerationTask
  execute: GenerationSubmission['execute']
  group?: string
  limit?: number
  turn?: string | undefined
  onlyFetches?: boolean | undefined
}

const RECOVERY_PAUSE_MS = 60_000
/**
 * The agent may have ended its turn, and then nobody asks for the task. The pause doubles up to the longest while nothing else is cut off:
 * a disk may stay full, and each try loads whole videos.
 */
const UNASKED_RECOVERY_PAUSE_MS = 5 * RECOVERY_PAUSE_MS
const LONGEST_UNASKED_PAUSE_MS = 6 * 60 * RECOVERY_PAUSE_MS
const DROPPED = '[GENERATION_INTERRUPTED] The active account changed before this task started. Nothing was submitted.'

/** The one queue of the images and videos that agents ask for. Each is a stored task; only the order of starting lives here. */
export class McpGenerationTaskManager {
  readonly #store: LocalStore
  readonly #maxConcurrency: number
  readonly #recovery: TaskRecovery | undefined
  readonly #queue: QueuedGenerationEntry[] = []
  readonly #running = new Set<QueuedGenerationEntry>()
  /** When a task may be recovered next, whatever becomes of the computer's clock; never while it is being recovered. */
  readonly #recoveryAttempts = new Map<string, number>()
  #nextSweep: NodeJS.Timeout | undefined
  #unaskedPauseMs = UNASKED_RECOVERY_PAUSE_MS

  constructor(store: LocalStore, maxConcurrency = 7, recovery?: TaskRecovery) {
    this.#store = store
    this.#maxConcurrency = maxConcurrency
    this.#recovery = recovery
  }

  submitBatch(submissions: readonly GenerationSubmission[]): LocalGenerationTask[] {
    this.#scheduleDrain()
    const scope = currentDesktopExecutionScope(this.#store.getAccessContext().userId)
    const { concurrencyGroup: group, concurrencyLimit: limit } = generationOperation() ?? {}
    // The task runs for its submitter, not for whichever task happened to make room for it.
    const asSubmitter = AsyncLocalStorage.snapshot()
    return submissions.map((submission, position) => {
      const id = `generation_task_${randomUUID()}`
      const receipt = this.#store.tasks.createGenerationTask(id, submission.kind, {
        ...submission.input,
        remoteCommandId: scope?.remoteCommandId,
      })
      if (receipt.id !== id) return receipt
      const own = scope && { ...scope, remoteCreditCap: scope.remoteCreditCaps?.[position] ?? scope.remoteCreditCap }
      const execute = (report: ReportProviderTask) => asSubmitter(() => inScope(own, () => submission.execute(report, id)))
      const { turn, onlyFetches } = submission
      this.#queue.push({ receipt, execute, group, limit, turn, onlyFetches })
      submission.onQueued?.(id)
      return receipt
    })
  }

  get(taskId: string): LocalGenerationTask | null {
    return this.getMany([taskId])[0] ?? null
  }

  /** Those that exist, in the order asked. */
  getMany(taskIds: readonly string[]): LocalGenerationTask[] {
    this.recoverInterruptedTasks()
    return taskIds.flatMap((id) => this.#store.tasks.getGenerationTask(id) ?? [])
  }

  list(filter?: GenerationTaskFilter): LocalGenerationTask[] {
    this.recoverInterruptedTasks()
    return this.#store.tasks.listGenerationTasks(filter)
  }

  /** A task that has started runs on at its provider, and ends as canceled. */
  cancel(taskId: string): LocalGenerationTask {
    return this.#store.tasks.requestGenerationTaskCancel(taskId)
  }

  /** Never fails: what cannot be done now is tried by a later sweep. */
  recoverInterruptedTasks(): void {
    const recovery = this.#recovery
    if (!recovery) return
    outsideDesktopExecutionScope(() => {
      try {
        this.#store.assertWorkspaceWritable()
      } catch {
        return
      }
      try {
        const { userId } = this.#store.getAccessContext()
        for (const task of this.#store.tasks.listInterruptedGenerationTasks()) this.#queueRecovery(task, userId, recovery)
        recovery.tidy()
      } catch (error) {
        console.warn('[MCP recovery] The sweep was put off.', error)
      }
    })
  }

  #queueRecovery(task: LocalGenerationTask, ownerId: string | null, recovery: TaskRecovery): void {
    const isOwn = task.actorId === ownerId && (task.billingOwnerId ?? ownerId) === ownerId
    if (!isOwn || (this.#recoveryAttempts.get(task.id) ?? 0) > performance.now()) return
    this.#recoveryAttempts.set(task.id, performance.now() + RECOVERY_PAUSE_MS)
    const receipt = this.#store.tasks.queueGenerationTaskRecovery(task.id)
    if (receipt.status !== 'queued' || receipt.cancelRequested) return
    this.#recoveryAttempts.set(task.id, Infinity)
    const scope = { ownerId, workspaceId: task.workspaceId }
    const execute = (report: ReportProviderTask) => withDesktopExecutionScope(scope, () => recovery.recover(task, report))
    this.#queue.push({ receipt, execute, onlyFetches: true })
    this.#scheduleDrain()
  }

  #scheduleDrain(): void {
    outsideDesktopExecutionScope(() => queueMicrotask(() => this.#drain()))
  }

  #drain(): void {
    const hasRoom = ({ group, limit = this.#maxConcurrency, turn, onlyFetches }: QueuedGenerationEntry) => {
      const running = [...this.#running]
      if (turn !== undefined && running.some((other) => other.turn === turn)) return false
      // A service that doesn't answer for an hour holds up neither what others have made nor what is still to be ordered.
      if (onlyFetches) return true
      const orders = running.filter((other) => !other.onlyFetches)
      return orders.length < this.#maxConcurrency && (group === undefined || orders.filter((other) => other.group === group).length < limit)
    }
    for (;;) {
      const index = this.#queue.findIndex(hasRoom)
      const [entry] = index < 0 ? [] : this.#queue.splice(index, 1)
      if (!entry) return
      this.#running.add(entry)
      void this.#run(entry)
        .catch((error) => console.error('[MCP] The outcome of a generation could not be recorded.', error))
        .finally(() => {
          this.#running.delete(entry)
          this.#drain()
        })
    }
  }

  async #run({ receipt, execute }: QueuedGenerationEntry): Promise<void> {
    const { tasks } = this.#store
    const { id } = receipt
    const isRecovery = this.#recoveryAttempts.has(id)
    const task = this.#store.getAccessContext().userId === receipt.actorId ? tasks.getGenerationTask(id) : null
    if (task?.status !== 'queued') {
      this.#recoveryAttempts.delete(id)
      // One that was being recovered waits for its account to come back.
      if (!task && !isRecovery) tasks.settleGenerationTaskForExecution(id, receipt, { error: DROPPED })
      return
    }
    tasks.markGenerationTaskRunning(id)
    let known = task.providerTaskId
    let hasProviderFailed = false
    const report: ReportProviderTask = (providerTaskId, hasFailed = false) => {
      hasProviderFailed ||= hasFailed
      if (!providerTaskId || providerTaskId === known || !tasks.getGenerationTask(id)) return
      known = tasks.setGenerationTaskProviderTaskId(id, providerTaskId).providerTaskId
    }
    let outcome: GenerationOutcome
    try {
      outcome = { result: await execute(report, id) }
    } catch (error) {
      const message = failureMessage(error)
      outcome = { error: hasProviderFailed && !/\[[A-Z][A-Z0-9_]+\]/.test(message) ? `[PROVIDER_TASK_FAILED] ${message}` : message }
    }
    if (isRecovery) this.#recoveryAttempts.set(id, performance.now() + RECOVERY_PAUSE_MS)
    tasks.settleGenerationTaskForExecution(id, receipt, outcome)
    if (!('error' in outcome) || outcome.error !== CLOUD_TASK_RECOVERY_REQUIRED) return
    if (!isRecovery) this.#unaskedPauseMs = UNASKED_RECOVERY_PAUSE_MS
    this.#sweepLater()
  }

  #sweepLater(): void {
    clearTimeout(this.#nextSweep)
    this.#nextSweep = setTimeout(() => {
      this.#unaskedPauseMs = Math.min(2 * this.#unaskedPauseMs, LONGEST_UNASKED_PAUSE_MS)
      this.recoverInterruptedTasks()
    }, this.#unaskedPauseMs).unref()
  }
}

function inScope<Result>(scope: DesktopExecutionScope | undefined, work: () => Result): Result {
  return scope ? withDesktopExecutionScope(scope, work) : work()
}
