/*
 * Takes a call from the queue to its recorded result. The scheduler and the call's place in its
 * model step decide when it starts; then one receipt is updated as the plan, the destination
 * check, the permission, the budget and the tool have their turn. A replayed plan answers before
 * the later gates. A refusal comes back as a result, while most thrown errors go on to the caller
 * once the plan and the receipt are closed.
 */
import { randomUUID } from 'node:crypto'
import { type JsonRecord, toRecord, toTexts } from '#schema/record-reading'
import type { AssistantOperationReceipt } from '#schema/records/assistant-conversation'
import { ASSISTANT_MESSAGE_MAX_CHARS } from '#schema/records/assistant-limits'
import { fingerprint } from '../../db'
import { findTakenDestination, type ProductionServices } from '../../production-tools'
import { agentErrorCode, withCause } from '../agent-error'
import { interruptedOperation } from '../conversation/restored-state'
import type { PermissionQuestion, ToolResult } from '../engine-contract'
import type { StudioHarness } from '../harness/studio-harness'
import type { ToolPlan } from '../harness/tool-plan'
import { noteGuideRead } from '../skills/loaded-guidance'
import { describeSubjects } from './call-subjects'
import type { StepCall } from './model-step'
import type { StudioToolDiscovery } from './tool-discovery'
import { PermissionRules } from './permission-rules'
import { isParallelRead } from './tool-kinds'
import { operationReferences, refusal, resultReferences, unpack } from './tool-results'
import { AssistantToolScheduler } from './tool-scheduler'

interface Deps {
  services: ProductionServices
  harness: StudioHarness
  discovery: StudioToolDiscovery
  callTool(name: string, args: JsonRecord): Promise<ToolResult>
  checkAccess(): void
  /** Throws once the turn has ended, or the account or its right to the assistant has gone. */
  assertMayCall(): void
  requestPermission(question: PermissionQuestion): Promise<boolean>
  record: (receipt: AssistantOperationReceipt) => void
}

/**
 * The call's own references come first, so the result's are the ones cut: 60 from the arguments
 * and 10 from the result leave 4 of the latter.
 */
const MAX_REFERENCES = 64

/** The way of a call with valid arguments: its turn, its receipt, the user's permission, the budget, the tool, its evidence. */
export class CheckedCalls {
  readonly #deps: Deps
  readonly #scheduler = new AssistantToolScheduler()
  /**
   * By the fingerprint of tool and arguments, and only until the read settles. The same read made
   * later goes to the tool again.
   */
  readonly #readsInFlight = new Map<string, Promise<ToolResult>>()
  readonly #permission: PermissionRules

  constructor(deps: Deps) {
    this.#deps = deps
    this.#permission = new PermissionRules(deps.services.localStore, deps.harness.state.projectId)
  }

  /**
   * The step's turn is taken inside the scheduler's, since it has to look at how earlier calls
   * ended at the moment this one starts. If it refuses, #run never begins and no receipt is
   * recorded.
   */
  call(tool: string, args: JsonRecord, turn: StepCall): Promise<ToolResult> {
    const queuedAt = Date.now()
    return this.#scheduler.run(isParallelRead(tool, args), () => turn.run(() => this.#run(tool, args, queuedAt)))
  }

  async #run(tool: string, args: JsonRecord, queuedAt: number): Promise<ToolResult> {
    const { harness, record } = this.#deps
    this.#deps.assertMayCall()
    const startedAt = Date.now()
    const references = operationReferences(args)
    const receipt: AssistantOperationReceipt = { id: randomUUID(), tool, status: 'pending', startedAt, dispatched: false, references }
    // The one receipt is changed in place and recorded whole, so a field set directly, such as
    // operationId, goes out with the next note.
    const note = (change: Partial<AssistantOperationReceipt>) => record(Object.assign(receipt, change))
    note({})
    let plan: ToolPlan | undefined
    let dispatchedAt: number | undefined
    try {
      const prepared = (plan = harness.prepare(tool, args))
      receipt.operationId = plan.operation?.id
      // The saved result answers again, without a question to the user, a reservation or a run of
      // the tool. The catch below leaves such a plan alone, too.
      if (plan.replay) {
        note(outcome(receipt, plan, plan.replay))
        return harness.result(tool, plan.replay)
      }
      // Comes before the permission, so that the user isn't asked about a call that is refused
      // anyway.
      const obstacle = await findTakenDestination(this.#deps.services.localStore, args)
      if (obstacle) {
        harness.finish(plan, refusal(obstacle))
        note({ status: 'failed', finishedAt: Date.now() })
        return refusal(obstacle)
      }
      if (!(await this.#isPermitted(tool, args))) {
        harness.finish(plan, refusal('User declined this operation.'), true)
        note({ status: 'declined', finishedAt: Date.now() })
        return refusal('User declined this operation. Continue without it.')
      }
      // Reserved only after the user has agreed, so a declined call takes nothing from the budget.
      // If this throws, dispatchedAt is still unset and the plan is abandoned as never dispatched.
      await harness.reserveTool(plan)
      harness.dispatch(plan)
      note({ dispatched: true })
      dispatchedAt = Date.now()
      const result = await harness.execute(prepared, () => this.#callShared(tool, args))
      // Access may have gone while the tool ran. Its result is then withheld, and the call ends in
      // the catch as one that was dispatched.
      this.#deps.checkAccess()
      if (tool === 'read_production_guide' && !result.isError) noteGuideRead(harness, this.#deps.discovery, unpack(result))
      // Whoever looks up how a change is taken back is about to do it.
      if (tool === 'get_episode' && !result.isError) this.#deps.discovery.activate(toTexts([toRecord(unpack(result).undo).tool]))
      // The new project counts as the conversation's own from here on, so filling it raises no
      // question about another project.
      if (tool === 'create_project' && !result.isError) this.#permission.allow([String(unpack(result).id)])
      harness.finish(plan, result)
      // Follows harness.finish, as the plan's operation is read here. An unknown status is spread
      // last and so replaces the one from outcome.
      note({ ...outcome(receipt, plan, result), ...(plan.operation?.status === 'unknown' && { status: 'unknown' }) })
      const output = harness.result(tool, result)
      if (JSON.stringify(output).length > ASSISTANT_MESSAGE_MAX_CHARS) throw new Error('AGENT_TOOL_RESULT_TOO_LARGE')
      return output
    } catch (error) {
      const dispatched = dispatchedAt !== undefined
      if (plan && !plan.replay) harness.abandon(plan, dispatched)
      note({ ...interruptedOperation({ ...receipt, dispatched }), finishedAt: Date.now() })
      // An agent behind the gateway hears no thrown reason, and these tell what can still be done.
      if (/^AGENT_(?:BUDGET_|CONTEXT_CHANGED)/.test(agentErrorCode(error) ?? '')) return refusal((withCause(error) as Error).message)
      // The rejection leaves the call's entry in ModelStep marked as failed, which is how it
      // began.
      throw error
    } finally {
      const now = Date.now()
      // Queued at 1000, started at 1200, dispatched at 1500 and over at 4000 gives 200, 2500 and
      // 3000. Without a dispatch, dispatchMs stays undefined.
      const times = { queueMs: startedAt - queuedAt, dispatchMs: dispatchedAt && now - dispatchedAt, milliseconds: now - queuedAt }
      harness.recordTiming('tool.completed', { tool, ...times, status: receipt.status })
    }
  }

  async #isPermitted(tool: string, args: JsonRecord): Promise<boolean> {
    const others = this.#permission.otherProjects(tool, args)
    if (others.length === 0 && !this.#permission.mustAsk(tool, args)) return true
    const subjects = describeSubjects(this.#deps.services.localStore, args, others)
    const leavingClips = this.#permission.leavingClips(tool, args)
    const isAllowed = await this.#deps.requestPermission({ title: tool, details: JSON.stringify(args, null, 2), subjects, leavingClips })
    // A stop refuses the question too, and that is no answer of the user's.
    this.#deps.assertMayCall()
    // Only the other projects are remembered. A call that must ask for its own sake asks again the
    // next time.
    if (isAllowed) this.#permission.allow(others)
    return isAllowed
  }

  async #callShared(tool: string, args: JsonRecord): Promise<ToolResult> {
    if (!isParallelRead(tool, args)) return this.#deps.callTool(tool, args)
    const key = fingerprint([tool, args])
    // Whoever joins a read in flight shares its failure as well, but has already made its own
    // reservation and keeps its own receipt.
    const shared = this.#readsInFlight.get(key) ?? this.#deps.callTool(tool, args).finally(() => this.#readsInFlight.delete(key))
    this.#readsInFlight.set(key, shared)
    // A copy for each caller, so that one who alters its result doesn't alter the others'.
    return structuredClone(await shared)
  }
}

function outcome(receipt: AssistantOperationReceipt, plan: ToolPlan, result: ToolResult): Partial<AssistantOperationReceipt> {
  return {
    status: result.isError ? 'failed' : 'returned',
    finishedAt: Date.now(),
    evidenceId: plan.operation?.resultId,
    references: [...receipt.references, ...resultReferences(result)].slice(0, MAX_REFERENCES),
  }
}
