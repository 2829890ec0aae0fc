import { isUnconfirmedCloudFailure } from '#schema/canvas/generation-state/cloud-task-recovery'
import type { ScriptGenerationResult } from '#schema/generation/results'
import { failureMessage } from '#schema/generation/technical-message'
import type { ScriptGenerationRequest } from '#schema/generation/text-requests'
import { fingerprint } from '../../db'
import type { LocalStore } from '../../store'
import type { ProductionServices } from '../production-services'

type DraftServices = Pick<ProductionServices, 'localStore' | 'capabilityService'>

/** Those being written, and those whose caller had gone before they were ready. */
const draftsByStore = new WeakMap<LocalStore, Map<string, Promise<ScriptGenerationResult>>>()

/**
 * A draft often takes longer than its client waits. The same call then gets it, and buys no other. Once it has been handed over,
 * the same call has a new one written.
 */
export async function collectScriptDraft(
  services: DraftServices,
  request: ScriptGenerationRequest,
  callerHasGone: AbortSignal,
): Promise<ScriptGenerationResult> {
  const { localStore: store } = services
  const drafts = draftsByStore.get(store) ?? new Map<string, Promise<ScriptGenerationResult>>()
  draftsByStore.set(store, drafts)
  const key = fingerprint({ request, userId: store.getAccessContext().userId })
  const draft = drafts.get(key) ?? writeDraft(services, key, request)
  drafts.set(key, draft)
  let isDone = true
  try {
    const result = await draft
    isDone = !callerHasGone.aborted
    if (isDone) store.settings.noteAgentDraft(key, undefined)
    return result
  } finally {
    if (isDone && drafts.get(key) === draft) drafts.delete(key)
  }
}

/** The cloud goes on writing when the program or the network ends, so its task is followed and no other ordered. */
async function writeDraft({ localStore: { settings }, capabilityService }: DraftServices, key: string, request: ScriptGenerationRequest) {
  const cloudTaskId = settings.findAgentDraft(key)
  const order: ScriptGenerationRequest = cloudTaskId ? { ...request, generationMode: 'cloud', cloudTaskId } : request
  try {
    return await capabilityService.generateScript(order, ({ taskId }) => taskId && settings.noteAgentDraft(key, taskId))
  } catch (error) {
    if (!isUnconfirmedCloudFailure(failureMessage(error))) settings.noteAgentDraft(key, undefined)
    throw error
  }
}
