import { type JsonRecord, toList, toRecord } from '#schema/record-reading'

/** What of a project hangs on worlds that are deleted or haven't arrived yet: rows can't name a world that was never here. */
export interface AwaitedWorld {
  /** The one that is the project's. Null when that is here, and only rows wait for another. */
  worldId: string | null
  shows: JsonRecord[]
  /** Only which show each belongs to. */
  episodes: JsonRecord[]
  /** Only which world and node each belongs to. */
  draftAssets: JsonRecord[]
}

export function readAwaitedWorld(worldId: string, production: unknown): AwaitedWorld {
  const { shows, episodes, draftAssets } = toRecord(production)
  const rows = (list: unknown) => toList(list).map(toRecord)
  return {
    worldId,
    shows: rows(shows),
    episodes: rows(episodes).map(({ id, show_id }) => ({ id, show_id })),
    draftAssets: rows(draftAssets).map(({ id, world_id, source_node_id }) => ({ id, world_id, source_node_id })),
  }
}

/** What goes on waiting once that world is here; the same when nothing waited for it, and undefined when nothing is left. */
export function withoutWorld(awaited: AwaitedWorld, worldId: string): AwaitedWorld | undefined {
  const { shows, episodes, draftAssets } = awaited
  const isOfOther = (row: JsonRecord) => row.world_id !== worldId
  const left = { shows: shows.filter(isOfOther), draftAssets: draftAssets.filter(isOfOther) }
  const isAwaited = awaited.worldId === worldId || left.shows.length < shows.length || left.draftAssets.length < draftAssets.length
  if (!isAwaited) return awaited
  const next = awaited.worldId === worldId ? null : awaited.worldId
  if (next === null && left.shows.length + left.draftAssets.length === 0) return undefined
  return { ...left, worldId: next, episodes: episodes.filter(({ show_id }) => left.shows.some(({ id }) => id === show_id)) }
}

/** A project that is edited before its world is here must not lose it in the cloud. */
export function withAwaitedWorld(production: Record<string, JsonRecord[]>, awaited: AwaitedWorld): Record<string, JsonRecord[]> {
  const fill = (rows: JsonRecord[] = [], known: JsonRecord[] = []) =>
    rows.map((row) => {
      const missing = Object.entries(known.find(({ id }) => id === row.id) ?? {}).filter(([column]) => row[column] === null)
      return { ...row, ...Object.fromEntries(missing) }
    })
  const { shows = [], episodes, draftAssets } = production
  return {
    ...production,
    shows: [...shows, ...awaited.shows.filter(({ id }) => !shows.some((show) => show.id === id))],
    episodes: fill(episodes, awaited.episodes),
    draftAssets: fill(draftAssets, awaited.draftAssets),
  }
}
