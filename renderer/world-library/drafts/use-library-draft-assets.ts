import { useMemo } from 'react'
import { useDraftAssetsQuery } from '../../library/worlds/world-queries'

/** The drafts of a world, followed by those of a project that belong to no world. */
export function useLibraryDraftAssets(worldId: string | null, projectId: string | null | undefined) {
  const ofWorld = useDraftAssetsQuery({ worldId, status: 'draft' }, Boolean(worldId))
  const ofProject = useDraftAssetsQuery({ projectId: projectId ?? null, worldId: null, status: 'draft' }, Boolean(projectId))
  const data = useMemo(() => [...(ofWorld.data ?? []), ...(ofProject.data ?? [])], [ofWorld.data, ofProject.data])
  return { data, isLoading: ofWorld.isLoading || ofProject.isLoading }
}
