import type { AssistantConversation } from '#schema/records/assistant-conversation'
import type { AgentRuntime } from '../agent-runtime'

// Earlier versions kept conversations in the page's storage. They are handed to the runtime, and none is written any more.

/** One refusal may be a passing failure. */
const MAX_OFFERS = 3
const failedOffers = new Map<string, number>()

export const snapshotKeyPrefix = (scopeKey: string, projectId: string) => `tovan:assistant-conversation:${scopeKey}:${projectId}:`

export const hasAssistantUpgradeJournal = (scopeKey: string, projectId: string) => listSnapshotKeys(scopeKey, projectId).length > 0

/** A snapshot that is damaged or refused stays in storage, but never keeps the conversation from being read. */
export async function readAssistantState(
  runtime: Pick<AgentRuntime, 'recover' | 'state'>,
  projectId: string,
  scopeKey: string,
  isWanted = () => true,
): Promise<AssistantConversation | null> {
  for (const key of listSnapshotKeys(scopeKey, projectId)) {
    if (!isWanted()) return null
    const snapshot = localStorage.getItem(key)
    if (!snapshot) continue
    try {
      await runtime.recover(JSON.parse(snapshot), scopeKey)
      localStorage.removeItem(key)
    } catch (error) {
      failedOffers.set(key, (failedOffers.get(key) ?? 0) + 1)
      console.warn('An earlier conversation could not be taken over.', error)
    }
  }
  return runtime.state(projectId)
}

function listSnapshotKeys(scopeKey: string, projectId: string): string[] {
  const prefix = snapshotKeyPrefix(scopeKey, projectId)
  return Object.keys(localStorage).filter((key) => key.startsWith(prefix) && (failedOffers.get(key) ?? 0) < MAX_OFFERS)
}
