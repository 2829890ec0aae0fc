import { type QueryClient, useQuery } from '@tanstack/react-query'
import type { LocalProject } from '#schema/records/project'
import type { WorldSummary } from '#schema/records/world'
import { JobLane } from '../../foundation/media/job-lane'
import type { CollectionCoverMedia } from '../../library/collections/cover-media'
import { createLatestCachedQueryLookup } from '../../library/latest-cached-query'
import { getStoredProjectCanvasDocument } from '../../library/projects/stored-canvas-documents'
import { coverQueryKeys } from '../../library/query-cache'
import { getStoredWorld } from '../../library/worlds/stored-worlds'
import { getWorldPreviewSummary, type WorldPreviewSummary } from '../../library/worlds/world-preview'
import { getProjectPreviewImages } from './project-preview-images'

const FRESH_MS = 30_000
const COVER_COUNT = 4

/** A cover takes a whole canvas or world to read. Only cards on the page ask for theirs, and they wait for their turn. */
const reading = new JobLane(3)

/** What a card that has scrolled away asked for is dropped when its turn comes. */
function readInTurn<Result>(signal: AbortSignal, read: () => Promise<Result>): Promise<Result> {
  return reading.run(async () => {
    signal.throwIfAborted()
    return read()
  })
}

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
  const { data, isError } = useQuery({
    queryKey: [...coverQueryKeys.projects, id, updatedAt],
    queryFn: ({ signal }) => readInTurn(signal, async () => getProjectPreviewImages(await getStoredProjectCanvasDocument({ id }))),
    staleTime: FRESH_MS,
    placeholderData: (previous) => previous ?? known.ofProject(id),
  })
  return data ?? (isError ? [] : undefined)
}

/** Undefined until it is known, null when the world can't be read. */
export function useWorldPreview({ id, updatedAt }: WorldSummary, known: KnownCovers): WorldPreviewSummary | null | undefined {
  const { data, isError } = useQuery({
    queryKey: [...coverQueryKeys.worlds, id, updatedAt, COVER_COUNT],
    queryFn: ({ signal }) =>
      readInTurn(signal, async () => {
        const bundle = await getStoredWorld(id)
        return bundle && getWorldPreviewSummary(bundle, COVER_COUNT)
      }),
    staleTime: FRESH_MS,
    placeholderData: (previous) => previous ?? known.ofWorld(id),
  })
  return data ?? (isError ? null : data)
}
