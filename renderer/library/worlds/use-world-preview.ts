/*
 * Loads a world's preview through a cached query that takes its turn among the cover readings. The
 * key holds the time of the last change, so a changed world is read anew.
 */
import { useQuery } from '@tanstack/react-query'
import type { WorldSummary } from '#schema/records/world'
import { COVER_FRESH_MS, readCoverInTurn } from '../collections/cover-reading'
import { coverQueryKeys } from '../query-cache'
import { getStoredWorld } from './stored-worlds'
import { getWorldPreviewSummary, type WorldPreviewSummary } from './world-preview'

const COVER_COUNT = 4

/** Undefined until it is known, null when the world can't be read. What `findKnown` tells is shown meanwhile. */
export function useWorldPreview(
  { id, updatedAt }: WorldSummary,
  findKnown?: (worldId: string) => WorldPreviewSummary | null | undefined,
): WorldPreviewSummary | null | undefined {
  const { data, isError } = useQuery({
    queryKey: [...coverQueryKeys.worlds, id, updatedAt, COVER_COUNT],
    queryFn: ({ signal }) =>
      readCoverInTurn(signal, async () => {
        const bundle = await getStoredWorld(id)
        return bundle && getWorldPreviewSummary(bundle, COVER_COUNT)
      }),
    staleTime: COVER_FRESH_MS,
    // The preview under the previous key comes first, and the caller's own knowledge fills in when
    // there is none.
    placeholderData: (previous) => previous ?? findKnown?.(id),
  })
  // Data from an earlier success outlasts a failed refetch.
  return data ?? (isError ? null : data)
}
