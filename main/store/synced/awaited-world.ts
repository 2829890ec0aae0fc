import { type JsonRecord, toList, toRecord } from '#schema/record-reading'

/** What of a project hangs on a world that is deleted or hasn't arrived yet: rows can't name a world that was never here. */
export interface AwaitedWorld {
  worldId: string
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
