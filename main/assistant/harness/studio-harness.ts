import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#schema/record-reading'
import type { AssistantConversation, AssistantRun } from '#schema/records/assistant-conversation'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import { hasNeverStarted } from '#schema/records/generation-task'
import { type AssistantJournal, BudgetExhausted, fingerprint } from '../../db'
import { evidencePage, evidenceUri, summarizeTask } from '../../production-tools'
import { type LocalStore, withGenerationOperation } from '../../store'
import { withCause } from '../agent-error'
import type { ToolResult } from '../engine-contract'
import { assertTargetsUnchanged } from '../request-context'
import { ASSISTANT_READ_TOOLS, mediaTools, paidTextTools, repeatableTools, submissionTools } from '../tools/tool-kinds'
import { response } from '../tools/tool-results'
import { affectedTargets } from './affected-targets'
import { isOfChangedWork } from './changed-since'
import { acceptSelection, followSelection } from './known-selection'
import { OperationWrites } from './operation-writes'
import { OrderedTakes } from './ordered-takes'
import { assertRepairScope, noteRepairInputs } from './repair-scope'
import { type Preview, toolCost } from './tool-cost'
import type { OperationPlan, ToolPlan } from './tool-plan'

interface Deps {
  journal: AssistantJournal
  store: LocalStore
  state: AssistantConversation
  /** Saves the conversation, or throws. */
  checkpoint(): void
  /** Throws when the conversation may no longer act. */
  authorize(): void
}

const LONGEST_RESULT = 12_000

export const runDeadline = ({ startedAt, limits }: AssistantRun) => startedAt + limits.minutes * 60_000

/** Stands between the assistant and the tools: a call that changes something is recorded first, kept within the budget, and made once. */
export class StudioHarness {
  readonly journal: AssistantJournal
  readonly state: AssistantConversation
  readonly #deps: Deps
  readonly #store: LocalStore
  /** Follows a call through everything that it awaits and queues. */
  readonly #execution = new AsyncLocalStorage<OperationPlan>()
  readonly #writes: OperationWrites
  readonly #takes = new OrderedTakes()
  #pendingText: { id: string; requestId: string } | undefined
  #preview: Preview | undefined

  constructor(deps: Deps) {
    this.#deps = deps
    this.#store = deps.store
    this.journal = deps.journal
    this.state = deps.state
    this.#writes = new OperationWrites({ ...deps, assertMayAct: (plan) => this.#assertMayGoOn(plan) })
  }

  setPreview(preview: Preview): void {
    this.#preview = preview
  }

  run(): AssistantRun {
    const run = this.#execution.getStore()?.run ?? this.state.run
    if (!run) throw new Error('AGENT_RUN_UNAVAILABLE')
    return run
  }

  assertRunning(): void {
    this.#deps.authorize()
    const run = this.run()
    if (Date.now() <= runDeadline(run)) return
    run.exhausted = 'minutes'
    throw new BudgetExhausted('minutes', run.limits.minutes, 0)
  }

  /** Each repair pass has operations of its own, so that it can submit what has been submitted before. */
  requestId(): string {
    const { requestId, repairPasses } = this.run()
    return repairPasses > 0 ? `${requestId}:repair:${repairPasses}` : requestId
  }

  prepare(tool: string, given: JsonRecord): ToolPlan {
    this.assertRunning()
    const run = this.run()
    if (ASSISTANT_READ_TOOLS.has(tool)) return { tool, args: given, run }
    const isSubmission = submissionTools.has(tool)
    const { operationId, ...withoutId } = given
    const takeId = isSubmission ? operationId : undefined
    const plan = { tool, args: isSubmission ? withoutId : given, run }
    assertRepairScope(this.#store, run, tool, plan.args)
    this.#assertTargets(plan)

    const operations = this.journal.operations(this.requestId())
    if (mediaTools.has(tool) && operations.some((operation) => this.#mayHaveSpentUnseen(operation)))
      throw new Error('AGENT_OPERATION_UNKNOWN')
    const inputHash = fingerprint({ tool, args: plan.args })
    const equal = operations.filter((operation) => operation.inputHash === inputHash)
    const prior = this.#takes.find(run, equal, takeId)
    const isAnother = prior && takeId === undefined && this.#takes.isAnswered(prior) && isOfChangedWork(this.#deps, plan, prior, operations)
    if (prior && !isAnother && !isOutdated(prior, operations) && !this.#mayFetchAgain(prior)) {
      this.#takes.note(run, prior, takeId)
      const repeated = { ...plan, operation: prior }
      return { ...repeated, replay: this.#isUnfinished(prior) ? undefined : this.#replay(repeated) }
    }
    if (run.repairSubmittedShotIds?.includes(String(given.shotId))) throw new Error('AGENT_REPAIR_SCOPE')
    const operation = this.journal.createOperation(this.requestId(), tool, inputHash, plan.args)
    this.#takes.note(run, operation, takeId)
    return { ...plan, operation }
  }

  /** What a call has reserved stays charged to its request, unless it has ordered nothing. */
  async reserveTool({ tool, args, run, operation }: ToolPlan): Promise<void> {
    if (!operation) return
    this.assertRunning()
    const capped = run.limits.cloudCredits === undefined ? undefined : this.#store.settings.getGenerationSettings()
    const cost = await toolCost(tool, args, capped, this.#preview)
    if (!cost) return
    this.assertRunning()
    this.#withinBudget(run, () => this.journal.reserve(run.requestId, operation.id, run.limits, cost.kind, 0, cost.credits, cost.count))
    this.refreshUsage(run)
  }

  dispatch(plan: ToolPlan): void {
    this.#assertMayAct(plan)
    const { run, tool, args, operation } = plan
    if (!operation) return
    if (run.repairPasses > 0) {
      assertRepairScope(this.#store, run, tool, args)
      run.repairSubmittedShotIds = union(run.repairSubmittedShotIds ?? [], [String(args.shotId)])
      this.#deps.checkpoint()
    }
    operation.status = 'dispatched'
    delete operation.resultId
    this.journal.update(operation)
  }

  execute<Result>(plan: ToolPlan, action: () => Result): Result {
    const { run, operation } = plan
    if (!operation) return action()
    const { id, inputHash } = operation
    const group = {
      concurrencyGroup: `${this.journal.conversationId}:${run.requestId}`,
      concurrencyLimit: run.limits.concurrentGenerations,
    }
    return this.#execution.run({ ...plan, operation }, () => withGenerationOperation({ id, inputHash, ordinal: 0, ...group }, action))
  }

  /** Without a result, nobody knows what the call has done. */
  finish({ tool, args, run, operation }: ToolPlan, result?: ToolResult, declined = false): void {
    if (!operation) return
    this.#adoptTasks(run, operation)
    if (declined) operation.status = 'declined'
    else if (result?.isError) operation.status = 'failed'
    else operation.status = result ? 'returned' : 'unknown'
    if (result) operation.resultId = this.journal.put(result)
    this.journal.update(operation)
    if (result && !declined) this.#takes.noteAnswered(operation)
    if (operation.status === 'returned') noteRepairInputs(run, tool, args)
    if (operation.status === 'failed' && mediaTools.has(tool)) this.#releaseUnused(run, operation)
  }

  /** After a call threw. One that never reached its tool may be made again. */
  abandon(plan: ToolPlan, hasReachedTool: boolean): void {
    const { run, operation } = plan
    if (!operation) return
    const isOpen = operation.status === 'dispatched'
    if (hasReachedTool) return isOpen ? this.finish(plan) : undefined
    if (isOpen) this.journal.update(Object.assign(operation, { status: 'prepared' }))
    this.#releaseUnused(run, operation)
  }

  /** Keeps a result as evidence, and answers what the model is given of it. */
  result(tool: string, result: ToolResult): ToolResult {
    const evidenceId = this.journal.put(result)
    const bytes = JSON.stringify(result).length
    this.journal.append('tool.evidence', { tool, evidenceId, bytes })
    if (bytes <= LONGEST_RESULT) return result
    const pointer = {
      evidenceId,
      uri: evidenceUri(this.journal.conversationId, evidenceId),
      resultIsError: result.isError === true,
      overview: evidencePage(result),
      instructions:
        'Full result is saved locally. Read read_studio_evidence by evidenceId and JSON pointer; do not assume omitted content.',
    }
    const [, ...notes] = result.content
    const { content, isError } = response(pointer, result.isError)
    // What an agent should know besides tells how to take a large change back.
    return { isError, content: JSON.stringify(notes).length <= LONGEST_RESULT ? [...content, ...notes] : content }
  }

  /** The model is given the selected nodes, or those of them. From then on it may change what others have made of them. */
  noteSelectionRead(windowIds?: readonly string[]): void {
    acceptSelection(this.#store, this.run(), windowIds)
    this.#deps.checkpoint()
  }

  readEvidence(evidenceId: string, pointer: string, offset: number, limit: number) {
    return { evidenceId, ...evidencePage(this.journal.read(evidenceId), pointer, offset, limit) }
  }

  /** The request's operations. The run learns of their tasks, also of those whose call was cut off before it could report them. */
  collectOperations(): AssistantOperation[] {
    const operations = this.journal.operations(this.requestId())
    for (const operation of operations) this.#adoptTasks(this.run(), operation)
    return operations
  }

  /** Every call that a tool makes of the store comes through here. */
  domain<Result>(method: string, action: () => Result): Result {
    const plan = this.#execution.getStore()
    return plan ? this.#writes.run(plan, method, action) : action()
  }

  reserveText(tokens: number, credits: number): string {
    this.assertRunning()
    const { requestId, limits } = this.run()
    const id = randomUUID()
    this.#withinBudget(this.run(), () => this.journal.reserve(requestId, id, limits, 'text', tokens, credits))
    this.#pendingText = { id, requestId }
    this.refreshUsage()
    return id
  }

  settleText(id: string, tokens: number, credits: number): void {
    this.journal.settle(this.run().requestId, id, tokens, credits)
    this.refreshUsage()
  }

  bindCloudRequest(cloudRequestId: string): void {
    if (!this.#pendingText) throw new Error('AGENT_BUDGET_RESERVATION_REQUIRED')
    this.journal.append('model.submitted', { ...this.#pendingText, cloudRequestId })
  }

  settleCloudRequest(cloudRequestId: string, tokens: number, credits: number): void {
    const reservation = this.journal.modelReservation(cloudRequestId)
    if (reservation) this.journal.settle(reservation.requestId, reservation.id, tokens, credits)
    this.refreshUsage()
  }

  refreshUsage(run = this.run()): void {
    run.usage = this.journal.usage(run.requestId)
    this.#deps.checkpoint()
  }

  checkpointContext(): void {
    this.#deps.checkpoint()
  }

  /** Keeps what a model step is sent. Each step repeats nearly all of the one before, and only what is new takes room. */
  archiveStepInput({ messages, instructions, tools }: { messages: readonly unknown[]; instructions: string; tools: unknown }): string {
    const { journal } = this
    return journal.atomic(() =>
      journal.put({
        messagesId: journal.putList(messages),
        instructionsId: journal.put({ instructions }),
        toolsId: journal.put({ tools }),
      }),
    )
  }

  /** A measurement never fails the work that it measures. */
  recordTiming(type: string, fields: JsonRecord): void {
    try {
      this.journal.append(type, { requestId: this.run().requestId, ...fields })
    } catch {
      // The account has changed, or the store is closed.
    }
  }

  /** It is paid for, so nothing speaks against another try. */
  #mayFetchAgain({ id, tool }: AssistantOperation): boolean {
    const tasks = tool === 'resume_video_generation' ? this.#store.tasks.getGenerationOperationTasks(id) : []
    return tasks.some(({ status }) => status === 'failed')
  }

  /** Whether an equal call has something left to do under the same operation, which creates only the tasks that are missing. */
  #isUnfinished({ id, requestId, tool, status }: AssistantOperation): boolean {
    const tasks = this.#store.tasks.getGenerationOperationTasks(id)
    if (tasks.length > 0) return tasks.some(hasNeverStarted)
    const isOrder = mediaTools.has(tool) || paidTextTools.has(tool)
    // A refusal holds only for as long as its cause. What has changed something may not change it twice.
    if (status === 'failed') return isOrder || !this.journal.domainEvidence(requestId).some(({ operationId }) => operationId === id)
    const wasCutOff = status === 'dispatched' || status === 'unknown'
    // A text that was paid for meanwhile is collected by the same call.
    return status === 'prepared' || (wasCutOff && isOrder && !this.#mayHaveSpentUnseen({ id, tool, status }))
  }

  /** What an equal call of this request is answered with. */
  #replay(plan: OperationPlan): ToolResult {
    const { operation } = plan
    const { id: operationId, status, resultId } = operation
    const tasks = this.#adoptTasks(plan.run, operation)
    if (status === 'declined') throw new Error('AGENT_OPERATION_DECLINED')
    if (tasks.length > 0) {
      const instructions =
        'Ordered before, and not again now. This is how the tasks stand. Only if another take is wanted, submit with a new operationId.'
      const { taskIds } = operation
      // A single order answers its task's id, too.
      const id = taskIds.length === 1 ? taskIds[0] : undefined
      const answer = response({ recovered: true, operationId, id, taskIds, tasks: tasks.map(summarizeTask), instructions })
      if (status === 'returned') this.#takes.noteAnswered(operation)
      else this.finish(plan, answer)
      return answer
    }
    if (resultId && (status === 'returned' || status === 'failed')) return this.journal.read(resultId) as ToolResult
    if (!resultId) throw new Error('AGENT_OPERATION_UNKNOWN')
    const instructions = 'A local change committed before interruption. Inspect current objects; this is not proof the whole tool finished.'
    return response({ operationId, partialLocalResult: this.journal.read(resultId), instructions }, true)
  }

  /** Earlier versions stored no task for a generation that was waited for. All others have one before a provider hears of them. */
  #mayHaveSpentUnseen({ id, tool, status }: Pick<AssistantOperation, 'id' | 'tool' | 'status'>): boolean {
    const isOpen = status === 'unknown' || status === 'dispatched'
    return isOpen && mediaTools.has(tool) && !submissionTools.has(tool) && this.#store.tasks.getGenerationOperationTasks(id).length === 0
  }

  #releaseUnused(run: AssistantRun, { id }: AssistantOperation): void {
    const hasOrdered = this.#store.tasks.getGenerationOperationTasks(id).length > 0
    if (!hasOrdered && this.journal.release(run.requestId, id)) this.refreshUsage(run)
  }

  /** The panel says which limit it was. */
  #withinBudget(run: AssistantRun, spend: () => void): void {
    try {
      spend()
    } catch (error) {
      if (error instanceof BudgetExhausted) run.exhausted = error.limit
      throw error
    }
  }

  #adoptTasks(run: AssistantRun, operation: AssistantOperation) {
    const tasks = this.#store.tasks.getGenerationOperationTasks(operation.id)
    const taskIds = tasks.map(({ id }) => id)
    const replaced = operation.taskIds.filter((id) => !taskIds.includes(id))
    operation.taskIds = taskIds
    run.taskIds = union(
      run.taskIds.filter((id) => !replaced.includes(id)),
      taskIds,
    )
    return tasks
  }

  #assertMayAct(plan: ToolPlan): void {
    this.assertRunning()
    if (plan.operation) this.#assertTargets(plan)
  }

  /** Within a tool, which answers only the message. */
  #assertMayGoOn(plan: ToolPlan): void {
    try {
      this.#assertMayAct(plan)
    } catch (error) {
      throw withCause(error)
    }
  }

  #assertTargets({ run, tool, args }: ToolPlan): void {
    followSelection(this.#store, run)
    assertTargetsUnchanged(this.#store, this.state.projectId, affectedTargets(run.targetBaseline, tool, args))
  }
}

/** Whether a call that is free to repeat could now come out otherwise than it did. */
function isOutdated(prior: AssistantOperation, operations: readonly AssistantOperation[]): boolean {
  if (!repeatableTools.has(prior.tool) || prior.status === 'prepared' || prior.status === 'declined') return false
  const later = operations.slice(operations.indexOf(prior) + 1)
  return prior.status !== 'returned' || later.some(({ status }) => status !== 'prepared' && status !== 'declined')
}

const union = (known: readonly string[], added: readonly string[]) => [...new Set([...known, ...added])]
