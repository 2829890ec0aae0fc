import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { StoreCore } from '../store-core'

const PRODUCTION_REFERENCE = /^((show|episode|shot|productionShot)Id|active(Show|Episode|Shot)Id|(active_)?(show|episode|shot)_id)$/

/** A document that comes from elsewhere never points at the shows, episodes and shots of another project. */
export function withoutForeignProductionReferences<Value>(value: Value, isKnown: (id: string) => boolean): Value
export function withoutForeignProductionReferences(value: unknown, isKnown: (id: string) => boolean): unknown {
  if (Array.isArray(value)) return value.map((item: unknown) => withoutForeignProductionReferences(item, isKnown))
  if (!isRecord(value)) return value
  const isForeign = (key: string, item: unknown) =>
    PRODUCTION_REFERENCE.test(key) && typeof item === 'string' && !isKnown(item) && !namesScriptShot(key, value)
  const kept = Object.entries(value).filter(([key, item]) => !isForeign(key, item))
  return Object.fromEntries(kept.map(([key, item]) => [key, withoutForeignProductionReferences(item, isKnown)]))
}

/** Beside its script node, a shot is one of that storyboard. */
const namesScriptShot = (key: string, record: JsonRecord) => key === 'shotId' && 'scriptWindowId' in record

/** The shows, episodes and shots that a project has. */
export function listProductionIds({ repositories: { shots } }: StoreCore, projectId: string): Set<string> {
  const episodes = shots.listEpisodes({ projectId })
  const rows = [...shots.listShows({ projectId }), ...episodes, ...episodes.flatMap(({ id }) => shots.listShots(id))]
  return new Set(rows.map(({ id }) => id))
}
