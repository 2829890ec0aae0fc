/*
 * Reads the covers of a project through the query cache and fills the wait with covers that are
 * already there. The lookups of createKnownCovers search that same cache, and useProjectCovers
 * turns to the one for projects.
 */
import { type QueryClient, useQuery } from '@tanstack/react-query'
import type { LocalProject } from '#schema/records/project'
import type { CollectionCoverMedia } from '#schema/canvas/cover-media'
import { COVER_FRESH_MS, readCoverInTurn } from '../../library/collections/cover-reading'
import { createLatestCachedQueryLookup } from '../../library/latest-cached-query'
import { storeRequest } from '../../library/local-store'
import { coverQueryKeys } from '../../library/query-cache'
import type { WorldPreviewSummary } from '../../library/worlds/world-preview'

const getProjectCover = storeRequest('getProjectCover')

/** The covers of an earlier visit. A changed project or world shows them until its new ones are read. */
export function createKnownCovers(cache: QueryClient) {
  return {
    ofProject: createLatestCachedQueryLookup<CollectionCoverMedia[]>(cache, coverQueryKeys.projects),
    ofWorld: createLatestCachedQueryLookup<WorldPreviewSummary | null>(cache, coverQueryKeys.worlds),
  }
}

export type KnownCovers = ReturnType<typeof createKnownCovers>

/** Undefined until they are known. */
export function useProjectCovers({ id, updatedAt }: LocalProject, known: KnownCovers): CollectionCoverMedia[] | undefined {
  // The key contains updatedAt, so a changed project is a new query and its older covers only
  // stand in.
  const { data, isError } = useQuery({
    queryKey: [...coverQueryKeys.projects, id, updatedAt],
    queryFn: ({ signal }) => readCoverInTurn(signal, () => getProjectCover(id)),
    staleTime: COVER_FRESH_MS,
    placeholderData: (previous) => previous ?? known.ofProject(id),
  })
  // A failed read without data gives an empty list: undefined would look like a read still going
  // on.
  return data ?? (isError ? [] : undefined)
}
