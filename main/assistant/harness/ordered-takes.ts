import type { AssistantRun } from '#schema/records/assistant-conversation'
import type { AssistantOperation } from '#schema/records/assistant-journal'
import { fingerprint } from '../../db'

/**
 * Tells a repeated order from a deliberate second take, which names a new `operationId`. Only a model that has heard of the first
 * take can want another: after a restart a model makes up new ids, and would buy everything again.
 */
export class OrderedTakes {
  readonly #answered = new Set<string>()

  noteAnswered({ id }: AssistantOperation): void {
    this.#answered.add(id)
  }

  /** Whether a model that makes the same call again knows what became of it. */
  isAnswered({ id }: AssistantOperation): boolean {
    return this.#answered.has(id)
  }

  /** The operation that a call means. `equal` are those of its request with the same arguments, in their order. */
  find(run: AssistantRun, equal: readonly AssistantOperation[], takeId: unknown): AssistantOperation | undefined {
    const latest = equal.at(-1)
    if (!latest || takeId === undefined) return latest
    const known = equal.find(({ id }) => id === run.takes?.[keyOf(latest, takeId)])
    return known ?? (this.#answered.has(latest.id) ? undefined : latest)
  }

  /** Kept with the run, so that a retry finds each take again. */
  note(run: AssistantRun, operation: AssistantOperation, takeId: unknown): void {
    if (takeId !== undefined) run.takes = { ...run.takes, [keyOf(operation, takeId)]: operation.id }
  }
}

const keyOf = ({ inputHash }: AssistantOperation, takeId: unknown) => fingerprint([inputHash, takeId])
