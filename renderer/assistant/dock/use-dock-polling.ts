/*
 * Polls whether the assistant may be used and, while it may, the conversation of the project. The
 * results go into the dock's store through effects, and the conversation is also returned to the
 * caller.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { accessQuery, conversationQuery, useAssistantScope } from './assistant-queries'
import { CLOSED, useDock } from './dock-state'

const ACCESS_POLL_MS = 15_000
const RUNNING_POLL_MS = 500
const IDLE_POLL_MS = 2000

/** Keeps the access and the project's conversation fresh. */
export function useDockPolling(): AssistantConversation | null | undefined {
  const dock = useDock()
  const scope = useAssistantScope()
  const access = useQuery({
    ...accessQuery(scope.scopeKey),
    enabled: window.tovan !== undefined,
    refetchInterval: ACCESS_POLL_MS,
    refetchIntervalInBackground: true,
  })
  // A failed refetch leaves the earlier data in place, so the error has to be checked as well.
  const allowed = access.data?.allowed === true && !access.isError
  const isUnavailable = access.isError || access.data?.reason === 'unavailable'
  useEffect(() => {
    // During an outage a visible dock stays visible though it is not allowed; after a plain
    // refusal it is hidden and CLOSED is applied.
    const visible = allowed || (isUnavailable && dock.getState().visible)
    dock.setState({ allowed, visible, ...(!visible && CLOSED) })
  }, [dock, allowed, isUnavailable])
  // Whoever comes back to the project is checked anew.
  useEffect(() => () => dock.setState({ allowed: false, visible: false }), [dock])

  const { data: state } = useQuery({
    ...conversationQuery(scope),
    enabled: allowed,
    refetchInterval: (query) => (query.state.data?.status === 'running' ? RUNNING_POLL_MS : IDLE_POLL_MS),
  })
  const turnStart = state?.startedAt
  useEffect(() => {
    // A changed start time means a new turn, so following resumes even if it was paused during the
    // last one.
    if (turnStart !== undefined) dock.setState({ following: true })
  }, [dock, turnStart])
  return state
}
