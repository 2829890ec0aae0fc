import { randomUUID } from 'node:crypto'
import { failureMessage } from '#schema/generation/generation-error'
import { type PromptRunCancellation, TEXT_RESULT_PROVIDERS, type VideoPromptOptimizationResult } from '#schema/generation/results'
import type { PromptRunSearch, VideoPromptOptimizationRequest } from '#schema/generation/text-requests'
import { isOneOf, isRecord, toText, toTexts } from '#schema/record-reading'
import {
  type GenerationOutcome,
  interruptionOfPrompt,
  type LocalGenerationTask,
  PROMPT_GENERATION_INTERRUPTED,
} from '#schema/records/generation-task'
import { fitsPromptSource } from '#schema/scripts/prompt-sources/prompt-source'
import type { LocalStore } from '../store'
import { GenerationRunRegistry } from './generation-run-registry'
import { listPromptSubjects, type PromptSubject, tellPromptSubject } from './prompt-subject'
import { toStoredJson, toTaskInput } from './stored-json'

type Work = () => Promise<VideoPromptOptimizationResult>

interface Order extends VideoPromptOptimizationRequest {
  subject: PromptSubject | undefined
}

const CONCURRENCY = 4

const CANCELED = '[PROMPT_GENERATION_CANCELED] Prompt generation was canceled.'
const ACCOUNT_CHANGED =
  '[PROMPT_GENERATION_ACCOUNT_CHANGED] The account changed before prompt generation started. Sign in to the original account and generate again.'
const RESULT_MISSING = '[PROMPT_GENERATION_RESULT_MISSING] The saved prompt result is unavailable. Generate again to start a new request.'

/**
 * Prompt runs are stored as tasks: a run id reaches the model once, and is answered from its task ever after. A new run for a shot whose
 * prompt is being made, or was made for nobody, gets that one.
 */
export class PromptGenerationRuns {
  readonly #store: Pick<LocalStore, 'tasks' | 'getAccessContext'>
  readonly #runs = new GenerationRunRegistry<VideoPromptOptimizationResult>()
  readonly #waiting: (() => void)[] = []
  /** By task id, the shots whose prompts are being made, or were made for nobody. */
  readonly #subjects = new Map<string, PromptSubject>()
  /** The accounts whose stored tasks are among them. */
  readonly #haveRead = new Set<string | null>()
  #activeCount = 0

  constructor(store: Pick<LocalStore, 'tasks' | 'getAccessContext'>) {
    this.#store = store
  }

  async run(request: VideoPromptOptimizationRequest, work: Work): Promise<VideoPromptOptimizationResult> {
    const runId = toText(request.runId) || randomUUID()
    const taskId = promptTaskId(runId)
    const task = this.#store.tasks.getGenerationTask(taskId)
    if (!task) {
      if (request.resume) throw new Error(PROMPT_GENERATION_INTERRUPTED)
      return this.#start(taskId, { ...request, runId, subject: tellPromptSubject(request) }, work)
    }
    if (task.kind !== 'prompt') throw new Error('Invalid prompt generation task.')
    if (task.status === 'completed') return readPromptResult(task)
    const isActive = this.#runs.isActive(taskId)
    // Whoever asks for it again wants the answer after all, and it may be paid for.
    if (task.cancelRequested && (task.result || isActive)) {
      this.#store.tasks.withdrawGenerationTaskCancel(taskId)
      if (task.result) return readPromptResult(task)
    } else if (task.status === 'failed' || task.status === 'canceled') throw new Error(task.error ?? CANCELED)
    else if (!isActive) {
      const interruption = interruptionOfPrompt(task)
      this.#store.tasks.failGenerationTask(taskId, interruption)
      throw new Error(interruption)
    }
    return this.#runs.run(taskId, undefined, work)
  }

  /** By shot id, the runs that would answer an order for its prompt. */
  find(search: PromptRunSearch): Record<string, string> {
    const found = listPromptSubjects(search).map((subject) => [subject.shotId, this.#findRunFor(subject)])
    return Object.fromEntries(found.filter(([, runId]) => runId))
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

  #start(taskId: string, order: Order, work: Work): Promise<VideoPromptOptimizationResult> {
    const { subject } = order
    const known = subject && this.#findRunFor(subject)
    // A prompt is never made from its stored request, which would keep a copy of the whole script for each shot.
    const input = toTaskInput({ ...order, sourceScript: undefined, sourceText: undefined })
    const receipt = this.#store.tasks.createGenerationTask(taskId, 'prompt', input)
    const fetch = (earlier: string) => this.run({ prompt: '', resume: true, runId: earlier }, work)
    // An agent's operation that is repeated has the task of the first time.
    if (receipt.id !== taskId) return fetch(toText(receipt.input.runId))
    if (subject) this.#subjects.set(taskId, subject)
    const answer = known && fetch(known)
    return this.#runs.run(taskId, undefined, () =>
      answer ? this.#settle(receipt, () => answer) : this.#inTurn(() => this.#settle(receipt, () => this.#send(receipt, work))),
    )
  }

  /** What the user has cancelled can be taken by anybody, and what an agent has ordered also while the agent waits for it. */
  #findRunFor(subject: PromptSubject): string | undefined {
    this.#readStopped()
    for (const [taskId, made] of this.#subjects) {
      if (subject.shotId !== made.shotId || !fitsPromptSource(subject, made)) continue
      const task = this.#store.tasks.getGenerationTask(taskId)
      const isLeft = task?.status === 'canceled' && task.result !== null
      const isTakeable = isLeft || (this.#runs.isActive(taskId) && (task?.cancelRequested || made.words))
      if (task && isTakeable) return toText(task.input.runId)
    }
    return undefined
  }

  /** Those that were cancelled and answered all the same before the program started. */
  #readStopped(): void {
    const { userId } = this.#store.getAccessContext()
    if (this.#haveRead.has(userId)) return
    this.#haveRead.add(userId)
    for (const { id, input, result } of this.#store.tasks.listGenerationTasks({ kind: 'prompt', status: 'canceled', limit: 200 }))
      if (result && isRecord(input.subject)) this.#subjects.set(id, input.subject as PromptSubject)
  }

  #send({ id, actorId }: LocalGenerationTask, work: Work): Promise<VideoPromptOptimizationResult> {
    const { tasks } = this.#store
    const task = tasks.getGenerationTask(id)
    if (!task || actorId !== this.#store.getAccessContext().userId) throw new Error(ACCOUNT_CHANGED)
    if (task.status === 'canceled' || task.cancelRequested) throw new Error(CANCELED)
    tasks.markGenerationTaskRunning(id)
    return work()
  }

  async #settle(receipt: LocalGenerationTask, work: Work): Promise<VideoPromptOptimizationResult> {
    const settle = (outcome: GenerationOutcome) => {
      const status = this.#store.tasks.settleGenerationTaskForExecution(receipt.id, receipt, outcome)
      if (status !== 'canceled') this.#subjects.delete(receipt.id)
    }
    try {
      const result = await work()
      // It is paid for also when it was cancelled meanwhile, and whoever waits may still find a use for it.
      settle({ result: toStoredJson(result) })
      return result
    } catch (error) {
      settle({ error: failureMessage(error) })
      throw error
    }
  }

  async #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#activeCount < CONCURRENCY) this.#activeCount++
    else await new Promise<void>((granted) => this.#waiting.push(granted))
    try {
      return await work()
    } finally {
      const grant = this.#waiting.shift()
      if (grant) grant()
      else this.#activeCount--
    }
  }
}

const promptTaskId = (runId: string) => `prompt_task_${runId}`

function readPromptResult({ result }: LocalGenerationTask): VideoPromptOptimizationResult {
  const { prompt, model, optimizedAt, provider } = result ?? {}
  const hasTexts = typeof prompt === 'string' && typeof model === 'string' && typeof optimizedAt === 'string'
  if (!hasTexts || !isOneOf(TEXT_RESULT_PROVIDERS, provider)) throw new Error(RESULT_MISSING)
  return { ...result, prompt, model, optimizedAt, provider }
}
