import { randomUUID } from 'node:crypto'
import { failureMessage } from '#schema/generation/generation-error'
import { type PromptRunCancellation, TEXT_RESULT_PROVIDERS, type VideoPromptOptimizationResult } from '#schema/generation/results'
import type { VideoPromptOptimizationRequest } from '#schema/generation/text-requests'
import { isOneOf, toText, toTexts } from '#schema/record-reading'
import { interruptionOfPrompt, type LocalGenerationTask, PROMPT_GENERATION_INTERRUPTED } from '#schema/records/generation-task'
import type { LocalStore } from '../store'
import { GenerationRunRegistry } from './generation-run-registry'
import { toStoredJson, toTaskInput } from './stored-json'

type Work = (isWanted: () => boolean) => Promise<VideoPromptOptimizationResult>

const CONCURRENCY = 4

const CANCELED = '[PROMPT_GENERATION_CANCELED] Prompt generation was canceled.'
const ACCOUNT_CHANGED =
  '[PROMPT_GENERATION_ACCOUNT_CHANGED] The account changed before prompt generation started. Sign in to the original account and generate again.'
const RESULT_MISSING = '[PROMPT_GENERATION_RESULT_MISSING] The saved prompt result is unavailable. Generate again to start a new request.'

/** Prompt runs are stored as tasks: a run id reaches the model once, and is answered from its task ever after. */
export class PromptGenerationRuns {
  readonly #store: Pick<LocalStore, 'tasks' | 'getAccessContext'>
  readonly #runs = new GenerationRunRegistry<VideoPromptOptimizationResult>()
  readonly #waiting: (() => void)[] = []
  #activeCount = 0

  constructor(store: Pick<LocalStore, 'tasks' | 'getAccessContext'>) {
    this.#store = store
  }

  async run(request: VideoPromptOptimizationRequest, work: Work): Promise<VideoPromptOptimizationResult> {
    const runId = toText(request.runId) || randomUUID()
    const taskId = promptTaskId(runId)
    const task = this.#store.tasks.getGenerationTask(taskId)
    if (task) {
      if (task.kind !== 'prompt') throw new Error('Invalid prompt generation task.')
      if (task.status === 'completed') return readPromptResult(task)
      // Whoever asks for it again wants the answer after all, and it may be paid for.
      if (task.cancelRequested && this.#runs.isActive(taskId)) this.#store.tasks.withdrawGenerationTaskCancel(taskId)
      else if (task.status === 'failed' || task.status === 'canceled') throw new Error(task.error ?? CANCELED)
      else if (!this.#runs.isActive(taskId)) {
        const interruption = interruptionOfPrompt(task)
        this.#store.tasks.failGenerationTask(taskId, interruption)
        throw new Error(interruption)
      }
    } else if (request.resume) throw new Error(PROMPT_GENERATION_INTERRUPTED)
    return this.#runs.run(taskId, undefined, () => this.#execute(taskId, { ...request, runId }, work))
  }

  knows(runId: string): boolean {
    return this.#store.tasks.getGenerationTask(promptTaskId(toText(runId))) !== null
  }

  cancel(runIds: readonly string[]): PromptRunCancellation {
    const counts = { canceledBeforeSubmission: 0, stoppedWaiting: 0 }
    for (const taskId of toTexts(runIds).map(promptTaskId)) {
      const status = this.#store.tasks.getGenerationTask(taskId)?.status
      if (status !== 'queued' && status !== 'running') continue
      counts[status === 'queued' ? 'canceledBeforeSubmission' : 'stoppedWaiting']++
      this.#store.tasks.requestGenerationTaskCancel(taskId)
    }
    return counts
  }

  async #execute(taskId: string, request: VideoPromptOptimizationRequest, work: Work): Promise<VideoPromptOptimizationResult> {
    const { tasks } = this.#store
    // A prompt is never made from its stored request, which would keep a copy of the whole script for each shot.
    const input = toTaskInput({ ...request, sourceScript: undefined, sourceText: undefined })
    const receipt = tasks.createGenerationTask(taskId, 'prompt', input)
    await this.#acquireSlot()
    try {
      const task = tasks.getGenerationTask(taskId)
      if (!task || receipt.actorId !== this.#store.getAccessContext().userId) throw new Error(ACCOUNT_CHANGED)
      if (task.status === 'canceled' || task.cancelRequested) throw new Error(CANCELED)
      tasks.markGenerationTaskRunning(taskId)
      const result = await work(() => isOpen(tasks.getGenerationTask(taskId)))
      // It is paid for also when it was cancelled meanwhile, and whoever waits may still find a use for it.
      tasks.settleGenerationTaskForExecution(taskId, receipt, { result: toStoredJson(result) })
      return result
    } catch (error) {
      tasks.settleGenerationTaskForExecution(taskId, receipt, { error: failureMessage(error) })
      throw error
    } finally {
      this.#releaseSlot()
    }
  }

  async #acquireSlot(): Promise<void> {
    if (this.#activeCount < CONCURRENCY) this.#activeCount++
    else await new Promise<void>((granted) => this.#waiting.push(granted))
  }

  #releaseSlot(): void {
    const grant = this.#waiting.shift()
    if (grant) grant()
    else this.#activeCount--
  }
}

/** After a change of the account the task is out of sight, and still takes its answer. */
const isOpen = (task: LocalGenerationTask | null) => !task || (task.status === 'running' && !task.cancelRequested)

const promptTaskId = (runId: string) => `prompt_task_${runId}`

function readPromptResult({ result }: LocalGenerationTask): VideoPromptOptimizationResult {
  const { prompt, model, optimizedAt, provider } = result ?? {}
  const hasTexts = typeof prompt === 'string' && typeof model === 'string' && typeof optimizedAt === 'string'
  if (!hasTexts || !isOneOf(TEXT_RESULT_PROVIDERS, provider)) throw new Error(RESULT_MISSING)
  return { ...result, prompt, model, optimizedAt, provider }
}
