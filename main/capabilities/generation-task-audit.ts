import { randomUUID } from 'node:crypto'
import { failureMessage, isCanceledBeforeSubmission } from '#schema/generation/generation-error'
import type { GenerationRun } from '#schema/generation/media-requests'
import type { GenerationProgressEvent } from '#schema/generation/progress'
import type { GeneratedImageAsset, GeneratedVideoAsset } from '#schema/generation/results'
import { toText } from '#schema/record-reading'
import type { GenerationOutcome, LocalGenerationTask } from '#schema/records/generation-task'
import { isMediaTaskId } from '../provider-keys'
import type { LocalStore } from '../store'
import { SETTLED_RUN_RETENTION_MS } from './generation-run-registry'
import { toStoredJson, toTaskInput } from './stored-json'

interface Results {
  image: GeneratedImageAsset
  video: GeneratedVideoAsset
}

interface AuditedRun {
  /** The task as it was created. It says whose it is after the account has changed. */
  receipt: LocalGenerationTask
  /** How many requests wait for the run. */
  requests: number
  providerTaskId?: string
  isSent: boolean
  ended: boolean
}

/** Records the interface's image and video requests as tasks, one for each run however often it is asked for. */
export class DesktopGenerationTaskAudit {
  readonly #tasks: LocalStore['tasks']
  readonly #blobs: LocalStore['blobs']
  readonly #runs = new Map<string, AuditedRun>()

  constructor(store: Pick<LocalStore, 'tasks' | 'blobs'>) {
    this.#tasks = store.tasks
    this.#blobs = store.blobs
  }

  /** What a run has answered, as long as its file is there. */
  findResult<Kind extends keyof Results>(kind: Kind, runId: string): Results[Kind] | null {
    const result = this.#tasks.getCompletedGenerationTaskOfRun(kind, runId)?.result
    return result && this.#blobs.getAssetFile(toText(result.blobHash)) ? (result as unknown as Results[Kind]) : null
  }

  /** What an image provider that answers at once reports as its task leads to nothing. */
  findResumableTaskId(runId: string): string | null {
    const task = this.#tasks.getSubmittedGenerationTaskOfRun(runId)
    if (!task) return null
    return task.kind === 'video' || task.input.generationMode === 'cloud' || isMediaTaskId(task.providerTaskId) ? task.providerTaskId : null
  }

  /** Whether a run is known to have ended before any provider heard of it. */
  wasNeverSent(runId: string): boolean {
    return this.#tasks.getUnsentGenerationTaskOfRun(runId) !== null
  }

  /** Whether a run was ordered, and may have been paid for. */
  wasSent(runId: string): boolean {
    return this.#tasks.getSentGenerationTaskOfRun(runId) !== null
  }

  async run<Result extends object>(
    kind: 'image' | 'video',
    request: GenerationRun,
    work: (record: (event: GenerationProgressEvent) => void) => Promise<Result>,
  ): Promise<Result> {
    const key = `${kind}:${toText(request.runId) || randomUUID()}`
    const run = this.#runs.get(key) ?? this.#start(kind, request)
    this.#runs.set(key, run)
    run.requests++
    try {
      const result = await work(({ stage, taskId }) => {
        // Every adapter tells that it submits before it does.
        if (stage !== 'uploading_references') this.#recordSending(run)
        this.#setProviderTaskId(run, toText(taskId))
      })
      this.#end(key, run, { result: toStoredJson(result) })
      return result
    } catch (error) {
      // A repeated request can be refused while the run that it meant to join goes on.
      if (run.requests === 1) this.#end(key, run, { error: failureMessage(error) }, isCanceledBeforeSubmission(error))
      throw error
    } finally {
      run.requests--
    }
  }

  #start(kind: 'image' | 'video', request: GenerationRun): AuditedRun {
    const receipt = this.#tasks.createGenerationTask(`generation_task_${randomUUID()}`, kind, {
      ...toTaskInput(request),
      surface: 'desktop_ui',
    })
    this.#tasks.markGenerationTaskRunning(receipt.id, false)
    return { receipt, requests: 0, isSent: false, ended: false }
  }

  #recordSending(run: AuditedRun): void {
    if (run.isSent || !this.#isAccessible(run)) return
    this.#tasks.markGenerationTaskRunning(run.receipt.id)
    run.isSent = true
  }

  #setProviderTaskId(run: AuditedRun, providerTaskId: string): void {
    if (providerTaskId === '' || providerTaskId === run.providerTaskId || !this.#isAccessible(run)) return
    this.#tasks.setGenerationTaskProviderTaskId(run.receipt.id, providerTaskId)
    run.providerTaskId = providerTaskId
  }

  #end(key: string, run: AuditedRun, outcome: GenerationOutcome, canceled = false): void {
    if (run.ended) return
    run.ended = true
    // As in the registry of runs: after a failure the same run id starts anew, and that is another task.
    if ('result' in outcome || canceled) setTimeout(() => this.#runs.delete(key), SETTLED_RUN_RETENTION_MS).unref()
    else this.#runs.delete(key)
    try {
      if (canceled && this.#isAccessible(run)) this.#tasks.requestGenerationTaskCancel(run.receipt.id)
      this.#tasks.settleGenerationTaskForExecution(run.receipt.id, run.receipt, outcome)
    } catch (error) {
      // The caller still gets what was paid for.
      console.error('[generation] The task could not be settled.', error)
    }
  }

  #isAccessible({ receipt }: AuditedRun): boolean {
    return this.#tasks.getGenerationTask(receipt.id) !== null
  }
}
