import { useQuery } from '@tanstack/react-query'
import type { AssistantConversation } from '#schema/records/assistant-conversation'
import { DEFAULT_ASSISTANT_SKILLS } from '#schema/records/assistant-skills'
import { enginesQuery, useAssistantScope, useConversation } from '../dock/assistant-queries'
import { useAssistantDockState } from '../dock/dock-state'
import { findRouteProblem, resolveRouteChoice } from '../engines/route-choice'

export type AssistantSettings = ReturnType<typeof useAssistantSettings>

/** With what the next request is made. A conversation keeps its skills, and its route until the user chooses another. */
export function useAssistantSettings() {
  const discovery = useQuery(enginesQuery(useAssistantScope().scopeKey))
  const engines = discovery.data ?? []
  const current = useConversation(selectSettings)
  const drafts = useAssistantDockState(({ route, skills }) => ({ route, skills }))
  const route = resolveRouteChoice(drafts.route, current, engines)
  return {
    engines,
    route,
    skills: current ? current.skills : drafts.skills,
    skillsLocked: Boolean(current),
    isLoading: discovery.isPending || current === undefined,
    isScanning: discovery.isFetching,
    routeProblem: discovery.isPending ? undefined : discovery.data ? findRouteProblem(route, engines) : 'AGENT_NOT_AVAILABLE',
    rescan: () => void discovery.refetch(),
  }
}

function selectSettings(state: AssistantConversation | null) {
  if (!state) return null
  const { engine, editable, source = 'local_byok', cloudModelId = '', skills = DEFAULT_ASSISTANT_SKILLS } = state
  return { engine, editable, source, cloudModelId, skills }
}
