import type { ShowRecord } from '#schema/production/shots/shot'
import { createShowFormat } from '#schema/production/show-format'
import { createUniqueNumberedName } from '../../foundation/controls'
import type { LocalStore } from '../local-store'

export interface DefaultShowRequest {
  projectId: string
  projectName: string
  worldId: string
  /** Of the videos of a new show. */
  aspectRatioId?: Parameters<typeof createShowFormat>[0]
}

/** The world's show that is named like the project, or else its oldest. */
export function selectDefaultProjectShow(
  shows: readonly ShowRecord[],
  { worldId, projectName }: Pick<DefaultShowRequest, 'worldId' | 'projectName'>,
): ShowRecord | undefined {
  const ofWorld = shows.filter((show) => show.worldId === worldId)
  const isOlder = (one: ShowRecord, other: ShowRecord) =>
    one.createdAt === other.createdAt ? one.id < other.id : one.createdAt < other.createdAt
  return ofWorld.find(({ title }) => title === projectName) ?? ofWorld.toSorted((one, other) => (isOlder(one, other) ? -1 : 1))[0]
}

/** The show that gets the episodes of a project in this world. */
export async function ensureDefaultProjectShow(
  store: Pick<LocalStore, 'listShows' | 'createShow'>,
  request: DefaultShowRequest,
): Promise<ShowRecord> {
  const { projectId, projectName, worldId, aspectRatioId } = request
  const shows = await store.listShows({ projectId })
  const known = selectDefaultProjectShow(shows, request)
  if (known) return known
  const titles = shows.map(({ title }) => title)
  const title = createUniqueNumberedName(projectName, titles)
  try {
    return await store.createShow({ projectId, worldId, title, format: createShowFormat(aspectRatioId), status: 'draft' })
  } catch (error) {
    // Two requests at once choose the same title, and the store refuses the later one.
    const created = selectDefaultProjectShow(await store.listShows({ projectId }), request)
    if (created) return created
    throw error
  }
}
