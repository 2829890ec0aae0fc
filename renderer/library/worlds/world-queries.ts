/*
 * Reads worlds, generation states, workspaces and drafts from the store through cached queries.
 * Their keys are the ones that the cache functions write to and invalidate, so a change made there
 * reaches the components using these hooks.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import type { DraftFilter } from '#schema/records/draft-asset'
import { listStoredDraftAssets } from './stored-draft-assets'
import { getStoredWorld, listStoredWorldAssetGenerationStates, listStoredWorkspaces, listStoredWorlds } from './stored-worlds'
import { worldQueryKeys } from './world-query-keys'

type WorldId = string | null | undefined

export function useWorldsQuery() {
  return useQuery({ queryKey: worldQueryKeys.list, queryFn: () => listStoredWorlds() })
}

/** The data is null for a world that isn't there. Nothing is read without an id. */
export function useWorldQuery(worldId: WorldId) {
  return useQuery({
    queryKey: worldQueryKeys.detail(worldId ?? ''),
    queryFn: worldId ? () => getStoredWorld(worldId) : skipToken,
  })
}

/**
 * Without a world the query is skipped and waits under a key of its own, apart from the keys of
 * real worlds.
 */
export function useWorldAssetGenerationStatesQuery(worldId: WorldId) {
  return useQuery({
    queryKey: worldId ? worldQueryKeys.generationStates(worldId) : worldQueryKeys.noGenerationStates,
    queryFn: worldId ? () => listStoredWorldAssetGenerationStates(worldId) : skipToken,
  })
}

export function useWorkspacesQuery() {
  return useQuery({ queryKey: worldQueryKeys.workspaces, queryFn: () => listStoredWorkspaces() })
}

export function useDraftAssetsQuery(filter: DraftFilter, enabled = true) {
  // The filter is part of the key, so each filter has its own cached result.
  return useQuery({ queryKey: worldQueryKeys.draftAssets(filter), queryFn: () => listStoredDraftAssets(filter), enabled })
}
