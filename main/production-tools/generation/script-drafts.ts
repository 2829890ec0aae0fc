import type { ScriptGenerationResult } from '#schema/generation/results'
import { fingerprint } from '../../db'
import type { LocalStore } from '../../store'

/** Those being written, and those whose caller had gone before they were ready. */
const draftsByStore = new WeakMap<LocalStore, Map<string, Promise<ScriptGenerationResult>>>()

/**
 * A draft often takes longer than its client waits. The same call then gets it, and buys no other. Once it has been handed over,
 * the same call has a new one written.
 */
export async function collectScriptDraft(
  store: LocalStore,
  request: object,
  callerHasGone: AbortSignal,
  write: () => Promise<ScriptGenerationResult>,
): Promise<ScriptGenerationResult> {
  const drafts = draftsByStore.get(store) ?? new Map<string, Promise<ScriptGenerationResult>>()
  draftsByStore.set(store, drafts)
  const key = fingerprint({ request, userId: store.getAccessContext().userId })
  const draft = drafts.get(key) ?? write()
  drafts.set(key, draft)
  let isDone = true
  try {
    const result = await draft
    isDone = !callerHasGone.aborted
    return result
  } finally {
    if (isDone && drafts.get(key) === draft) drafts.delete(key)
  }
}
