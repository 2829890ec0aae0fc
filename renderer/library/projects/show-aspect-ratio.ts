import { useQuery } from '@tanstack/react-query'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import { readShowVideoAspectRatio } from '#schema/production/show-format'
import { type LocalStore, localStore } from '../local-store'

/** The format of the show that a project makes in its world. Before its first one, that of the project before; null while none is settled. */
async function readProjectShowAspectRatio(
  store: Pick<LocalStore, 'listShows' | 'getFormerFormat'>,
  projectId: string,
  worldId: string | null,
): Promise<VideoAspectRatioId | null> {
  const [show, another] = await store.listShows({ projectId, ...(worldId && { worldId }) })
  if (!show) return store.getFormerFormat(projectId)
  return another ? null : readShowVideoAspectRatio(show.format)
}

export function useProjectShowAspectRatio(projectId: string, worldId: string | null): VideoAspectRatioId | undefined {
  const { data } = useQuery({
    queryKey: ['local-store', 'production', 'show-aspect-ratio', projectId, worldId],
    async queryFn() {
      const store = localStore()
      return store ? readProjectShowAspectRatio(store, projectId, worldId) : null
    },
  })
  return data ?? undefined
}
