import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#schema/record-reading'
import type { AssistantConversation, AssistantRun } from '#schema/records/assistant-conversation'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import { hasNeverStarted } from '#schema/records/generation-task'
import { type AssistantJournal, fingerprint } from '../../db'
import { evidencePage, evidenceUri } from '../../production-tools'
import { type LocalStore, withGenerationOperation } from '../../store'
import type { ToolResult } from '../engine-contract'
import { assertTargetsUnchanged } from '../request-context'
import { ASSISTANT_READ_TOOLS, mediaTools, repeatableTools, submissionTools } from '../tools/tool-kinds'
import { response } from '../tools/tool-results'
import { affectedTargets } from './affected-targets'
import { OperationWrites } from './operation-writes'
import { followOwnGenerations } from './own-generations'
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
  #pendingText: { id: string; requestId: string } | undefined
  #preview: Preview | undefined

  constructor(deps: Deps) {
    this.#deps = deps
    this.#store = deps.store
    this.journal = deps.journal
    this.state = deps.state
    this.#writes = new OperationWrites({ ...deps, assertMayAct: (plan) => this.#assertMayAct(plan) })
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
    if (Date.now() > runDeadline(this.run())) throw new Error('AGENT_BUDGET_EXHAUSTED')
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
    const { operationId: _ownId, ...withoutOwnId } = given
    const plan = { tool, args: submissionTools.has(tool) ? withoutOwnId : given, run }
    assertRepairScope(this.#store, run, tool, plan.args)
    this.#assertTargets(plan)

    const operations = this.journal.operations(this.requestId())
    if (mediaTools.has(tool) && operations.some((operation) => this.#mayHaveSpentUnseen(operation)))
      throw new Error('AGENT_OPERATION_UNKNOWN')
    const inputHash = fingerprint({ tool, args: plan.args })
    const prior = operations.findLast((operation) => operation.inputHash === inputHash)
    if (prior && !isOutdated(prior, operations)) {
      // Under the same operation only the missing tasks are created, and nothing is reserved twice.
      const lacksTasks = this.#store.tasks.getGenerationOperationTasks(prior.id).some(hasNeverStarted)
      return { ...plan, operation: prior, replay: lacksTasks ? undefined : this.#replay({ ...plan, operation: prior }) }
    }
    if (run.repairSubmittedShotIds?.includes(String(given.shotId))) throw new Error('AGENT_REPAIR_SCOPE')
    return { ...plan, operation: this.journal.createOperation(this.requestId(), tool, inputHash, plan.args) }
  }

  /** What a call has reserved stays charged to its request, however it ends. */
  async reserveTool({ tool, args, run, operation }: ToolPlan): Promise<void> {
    if (!operation) return
    this.assertRunning()
    const cost = await toolCost(tool, args, run.limits.cloudCredits !== undefined, this.#preview)
    if (!cost) return
    this.assertRunning()
    this.journal.reserve(run.requestId, operation.id, run.limits, cost.kind, 0, cost.credits, cost.count)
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
    if (operation.status === 'returned') noteRepairInputs(run, tool, args)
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
    return response(pointer, result.isError)
  }

  readEvidence(evidenceId: string, pointer: string, offset: number, limit: number) {
    return { evidenceId, ...evidencePage(this.journal.read(evidenceId), pointer, offset, limit) }
  }

  executionState() {
    this.#deps.authorize()
    const operations = this.collectOperations()
    const run = this.run()
    return {
      run,
      operations,
      localChanges: this.journal.domainEvidence(this.requestId()),
      unresolvedAndDeclined: this.journal.boundaries(),
      tasks: run.taskIds.flatMap((id) => this.#store.tasks.getGenerationTask(id) ?? []),
      skillReads: this.journal.skillReads(),
      evidencePolicy:
        'Task metadata is not a creative review. Frames only prove the sampled timestamps. Do not claim full motion, audio or lip-sync verification without corresponding observation.',
    }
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
    this.journal.reserve(requestId, id, limits, 'text', tokens, credits)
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

  /** What an equal call of this request has left to answer with; nothing when it never reached its tool. */
  #replay(plan: OperationPlan): ToolResult | undefined {
    const { operation } = plan
    const { id: operationId, status, resultId } = operation
    const tasks = this.#adoptTasks(plan.run, operation)
    if (status === 'declined') throw new Error('AGENT_OPERATION_DECLINED')
    if (resultId && (status === 'returned' || status === 'failed')) return this.journal.read(resultId) as ToolResult
    if (tasks.length > 0) {
      const instructions =
        'Existing submissions only. Inspect these tasks; do not submit replacements unless the user starts a new request or an authorized repair pass.'
      const recovered = response({ recovered: true, operationId, tasks, instructions })
      this.finish(plan, recovered)
      return recovered
    }
    if (status === 'prepared') return undefined
    if (!resultId) throw new Error('AGENT_OPERATION_UNKNOWN')
    const instructions = 'A local change committed before interruption. Inspect current objects; this is not proof the whole tool finished.'
    return response({ operationId, partialLocalResult: this.journal.read(resultId), instructions }, true)
  }

  #mayHaveSpentUnseen({ id, tool, status }: AssistantOperation): boolean {
    const isOpen = mediaTools.has(tool) && (status === 'unknown' || status === 'dispatched')
    return isOpen && this.#store.tasks.getGenerationOperationTasks(id).length === 0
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
    this.#assertTargets(plan)
  }

  #assertTargets({ run, tool, args }: ToolPlan): void {
    followOwnGenerations(this.#store, run)
    assertTargetsUnchanged(this.#store, this.state.projectId, affectedTargets(run.targetBaseline, tool, args))
  }
}

/** Whether a call that is free to repeat could now come out otherwise than it did. */
function isOutdated(prior: AssistantOperation, operations: readonly AssistantOperation[]): boolean {
  if (!repeatableTools.has(prior.tool)) return false
  const later = operations.slice(operations.indexOf(prior) + 1)
  return (
    prior.status === 'failed' || (prior.status === 'returned' && later.some(({ status }) => status !== 'prepared' && status !== 'declined'))
  )
}

const union = (known: readonly string[], added: readonly string[]) => [...new Set([...known, ...added])]
