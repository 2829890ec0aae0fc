import { createContext, use, useSyncExternalStore } from 'react'
import { useStore } from 'zustand'
import type { DirectorStageData } from '#schema/production/director-stage/director-stage'
import type { StageSession } from './stage-session'
import type { WorkspaceState } from './workspace-state'

export const StageSessionContext = createContext<StageSession | null>(null)

export function useStageSession(): StageSession {
  const session = use(StageSessionContext)
  if (!session) throw new Error('useStageSession must be used within the director stage workspace.')
  return session
}

/** Only those who show the playhead select it, so that playing draws nothing else anew. */
export const useWorkspaceState = <Value>(select: (state: WorkspaceState) => Value): Value => useStore(useStageSession().store, select)

/** As it is stored, without its keyframes applied. */
export function useStageData(): DirectorStageData {
  const { subscribe, read } = useStageSession().host
  return useSyncExternalStore(subscribe, read)
}
