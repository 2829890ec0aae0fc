import { useEffect } from 'react'
import type { LocalProject } from '#schema/records/project'
import { hasAssistantUpgradeJournal, readAssistantState } from './conversation-snapshots'

/** Takes over the earlier conversations of all projects, also of those that are never opened again. */
export function ConversationUpgrade({ accountKey, projects }: { accountKey: string; projects: readonly LocalProject[] }) {
  useEffect(() => {
    const runtime = window.tovan?.agentRuntime
    let isWanted = true
    for (const { id } of projects) {
      // The project's own dock reports a conversation that can't be read.
      if (runtime && hasAssistantUpgradeJournal(accountKey, id)) readAssistantState(runtime, id, accountKey, () => isWanted).catch(() => {})
    }
    return () => {
      isWanted = false
    }
  }, [accountKey, projects])
  return null
}
