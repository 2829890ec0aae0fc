import { isEqual } from '#schema/is-equal'
import type { AssistantRun } from '#schema/records/assistant-conversation'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import type { AssistantJournal } from '../../db'
import type { LocalStore } from '../../store'
import { listUnchangedTargets, readTargets } from '../request-context'
import { followSelection, noteDecisions } from './known-selection'
import { journalMutation, localMutations } from './store-mutations'
import type { OperationPlan } from './tool-plan'

interface Deps {
  journal: AssistantJournal
  store: LocalStore
  checkpoint(): void
  /** Throws when the turn has ended, or somebody else has changed a selected node that the call touches. */
  assertMayAct(plan: OperationPlan): void
}

/** What an operation changes in the store is checked first, and committed together with its record. */
export class OperationWrites {
  readonly #deps: Deps
  #isChanging = false

  constructor(deps: Deps) {
    this.#deps = deps
  }

  run<Result>(plan: OperationPlan, method: string, action: () => Result): Result {
    // With `write` a tool makes several changes one: they are checked once, and undone together.
    if (method !== 'write' && !localMutations.has(method)) return action()
    const { journal } = this.#deps
    const journaled = () =>
      journal.atomic(() => {
        const answer = action()
        if (method !== 'write') journalMutation(journal, plan.operation, method, answer)
        return answer
      })
    return this.#isChanging ? journaled() : this.#change(plan, journaled)
  }

  #change<Result>(plan: OperationPlan, action: () => Result): Result {
    const { run, operation } = plan
    if (!this.#hasWorkUnderWay(operation)) this.#deps.assertMayAct(plan)
    const [{ targetBaseline, targetDecisions }, { resultId }] = [run, operation]
    this.#isChanging = true
    try {
      return this.#deps.journal.atomic(() => this.#keepingBaseline(run, action))
    } catch (error) {
      Object.assign(run, { targetBaseline, targetDecisions })
      operation.resultId = resultId
      throw error
    } finally {
      this.#isChanging = false
    }
  }

  /** The selection follows the assistant's own change. A node that somebody else has changed stays known as changed. */
  #keepingBaseline<Result>(run: AssistantRun, action: () => Result): Result {
    followSelection(this.#deps.store, run)
    const baseline = run.targetBaseline
    if (!baseline) return action()
    const { projectId } = baseline
    const unchangedIds = listUnchangedTargets(this.#deps.store, projectId, baseline.targets).map(({ windowId }) => windowId)
    const answer = action()
    const current = readTargets(this.#deps.store, projectId, unchangedIds)
    const targets = baseline.targets.map((target) => current.get(target.windowId) ?? target)
    const changedIds = targets.filter((target, index) => !isEqual(target, baseline.targets[index])).map(({ windowId }) => windowId)
    if (changedIds.length > 0) {
      run.targetBaseline = { ...baseline, targets }
      noteDecisions(this.#deps.store, run, changedIds)
      this.#deps.checkpoint()
    }
    return answer
  }

  /** A generation or an export that has begun must be able to tell its node how it ended, whatever has become of the turn. */
  #hasWorkUnderWay({ id, tool, resultId }: AssistantOperation): boolean {
    if (tool === 'export_composition' && resultId) return true
    return this.#deps.store.tasks.getGenerationOperationTasks(id).length > 0
  }
}
