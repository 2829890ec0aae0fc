import { skipToken, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { isListedMediaVersion } from '#interface-rules/image-editing/media-history'
import { localStore } from '../../library/local-store'

/** Newest first, and in step with the store. */
export function useMediaVersions(projectId: string, windowId: string) {
  const store = localStore()
  const query = useQuery({
    queryKey: ['canvas-media-versions', projectId, windowId],
    queryFn: store ? async () => (await store.listCanvasMediaVersions(projectId, windowId)).filter(isListedMediaVersion) : skipToken,
    staleTime: 0,
    retry: false,
  })
  const { refetch, error } = query
  useEffect(
    () =>
      store?.onDidChange((change) => {
        if (change.scope === 'media_versions' && change.projectId === projectId && change.entityId === windowId) void refetch()
      }),
    [store, projectId, windowId, refetch],
  )
  useEffect(() => {
    if (error) console.error('[TovanStudio][canvas] media versions failed to load', error)
  }, [error])

  const problem = !store ? 'restartRequired' : error ? 'loadFailed' : query.data?.length === 0 ? 'empty' : undefined
  return { versions: query.data ?? [], problem, reload: async () => store && refetch() } as const
}
