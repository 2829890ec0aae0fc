import { type QueryClient, queryOptions, useQuery } from '@tanstack/react-query'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { useAuth } from '../../library/account/account-context'
import { useEditorState } from '../../workbench/editor/editor-context'
import { agentRuntime } from '../agent-runtime'
import { readAssistantState } from './conversation-snapshots'

/** Whose conversation it is. `scopeKey` is the user's id, or "anonymous". */
export interface AssistantScope {
  projectId: string
  scopeKey: string
}

export function useAssistantScope(): AssistantScope {
  const { state } = useAuth()
  return {
    projectId: useEditorState(({ project }) => project.id),
    scopeKey: state.status === 'authenticated' ? state.user.id : 'anonymous',
  }
}

export const accessQuery = (scopeKey: string) =>
  queryOptions({ queryKey: ['assistant-access', scopeKey], queryFn: () => agentRuntime().access(false), gcTime: 0 })

export const conversationQuery = ({ scopeKey, projectId }: AssistantScope) =>
  queryOptions({
    queryKey: ['assistant-runtime', scopeKey, projectId],
    queryFn: ({ signal }) => readAssistantState(agentRuntime(), projectId, scopeKey, () => !signal.aborted),
    gcTime: 0,
  })

export const enginesQuery = (scopeKey: string) =>
  queryOptions({ queryKey: ['assistant-engines', scopeKey], queryFn: () => agentRuntime().discover() })

export const skillsQuery = queryOptions({ queryKey: ['assistant-skills'], queryFn: () => agentRuntime().skills() })

export const mentionsQuery = ({ scopeKey, projectId }: AssistantScope) =>
  queryOptions({ queryKey: ['assistant-mentions', scopeKey, projectId], queryFn: () => agentRuntime().mentions(projectId) })

/** A part of the conversation that the dock keeps fresh. It renders again only when that part changes. */
export function useConversation<Value>(select: (state: AssistantConversation | null) => Value): Value | undefined {
  return useQuery({ ...conversationQuery(useAssistantScope()), enabled: false, select }).data
}

/** A poll that is under way would bring the older state back. */
export async function showConversation(cache: QueryClient, scope: AssistantScope, state: AssistantConversation | null): Promise<void> {
  const { queryKey } = conversationQuery(scope)
  await cache.cancelQueries({ queryKey })
  cache.setQueryData(queryKey, state)
}

/** Asks past the runtime's own cache. */
export async function refreshAccess(cache: QueryClient, scopeKey: string): Promise<void> {
  cache.setQueryData(accessQuery(scopeKey).queryKey, await agentRuntime().access(true))
}
