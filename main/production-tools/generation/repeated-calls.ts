import type { ProductionToolName } from '#schema/records/production-tools'
import { fingerprint } from '../../db'
import { generationOperation, type LocalStore } from '../../store'

/** Those that are at work, and those whose callers had gone before they were done. Each conversation has a guard of its own around the store, but not around these. */
const callsByStore = new WeakMap<LocalStore['repositories'], Map<string, Promise<unknown>>>()

/** Tells calls apart that ask for different things, or for different users. The assistant gives each of its calls an identity of its own. */
export const callKey = (store: LocalStore, call: object): string =>
  fingerprint({ ...call, userId: store.getAccessContext().userId, operationId: generationOperation()?.id })

/** For what costs money each time: callers that ask for the same at the same time share one answer. */
export const buyOnce = <Request extends object, Result>(
  store: LocalStore,
  tool: ProductionToolName,
  request: Request,
  callerHasGone: AbortSignal,
  work: (request: Request) => Promise<Result>,
): Promise<Result> => collectOnce(store, callKey(store, { tool, request }), callerHasGone, () => work(request))

/**
 * A model often takes longer than its client waits. The same call then gets the outcome, and buys nothing. Once that has been
 * handed over, the same call buys anew.
 */
export async function collectOnce<Result>(
  store: LocalStore,
  key: string,
  callerHasGone: AbortSignal,
  work: () => Promise<Result>,
): Promise<Result> {
  const calls = callsByStore.get(store.repositories) ?? new Map<string, Promise<unknown>>()
  callsByStore.set(store.repositories, calls)
  const call = (calls.get(key) as Promise<Result> | undefined) ?? work()
  calls.set(key, call)
  let isDone = true
  try {
    const result = await call
    isDone = !callerHasGone.aborted
    // What was noted to find the work again after a restart has served its purpose.
    if (isDone) store.settings.noteAgentDraft(key, undefined)
    return result
  } finally {
    if (isDone && calls.get(key) === call) calls.delete(key)
  }
}
