import { isEqual } from '#schema/is-equal'
import { type JsonRecord, toList, toRecord } from '#schema/record-reading'

type Rows = Map<unknown, JsonRecord>

/** From the top: each kind of row with the column that names its owner, which it is deleted with. */
const LEVELS = [
  { name: 'shows', owner: '' },
  { name: 'episodes', owner: 'show_id' },
  { name: 'shots', owner: 'episode_id' },
] as const

/**
 * The rows of deleted shows, episodes and shots stay, marked as such. Where `other` has gone on with one, the marks are taken from
 * `snapshot` again, also from what was deleted along with it. `keptNodes` are the deleted nodes that stay on the canvas.
 */
export function reviveProduction(base: JsonRecord, snapshot: JsonRecord, other: JsonRecord, keptNodes: ReadonlySet<unknown>): JsonRecord {
  const production = toRecord(snapshot.production)
  const [before, after] = [base, other].map(({ production }) => toRecord(production)) as [JsonRecord, JsonRecord]
  const continued = findContinued(before, after, keptNodes)
  const revived = new Map<unknown, unknown>()
  const changes: JsonRecord = {}
  for (const { name, owner } of LEVELS) {
    const common = indexRows(before[name])
    changes[name] = toList(production[name]).map((item) => {
      const row = toRecord(item)
      const known = common.get(row.id)
      const isWanted = continued.has(row.id) || (revived.has(row[owner]) && revived.get(row[owner]) === row.deleted_at)
      // Without a common version both may have derived it from the same script.
      const wasThere = !known || known.deleted_at === null
      if (row.deleted_at === null || !wasThere || !isWanted) return row
      revived.set(row.id, row.deleted_at)
      // What was written there before the deletion went with it.
      return { ...(known ?? row), deleted_at: null }
    })
  }
  if (revived.size === 0) return snapshot
  const scriptShotLinks = toList(production.scriptShotLinks).map((item) => {
    const link = toRecord(item)
    return revived.has(link.shot_id) ? { ...link, deleted_at: null } : link
  })
  return { ...snapshot, production: { ...production, ...changes, scriptShotLinks } }
}

/** The ids of what was added or edited, and of what that belongs to. */
function findContinued(before: JsonRecord, after: JsonRecord, keptNodes: ReadonlySet<unknown>): Set<unknown> {
  const continued = new Set<unknown>()
  for (const { name, owner } of LEVELS.toReversed()) {
    const common = indexRows(before[name])
    for (const row of indexRows(after[name]).values()) {
      const isEdited = !isEqual(contentOf(row), contentOf(common.get(row.id))) || keptNodes.has(row.source_script_window_id)
      if (row.deleted_at !== null || !(isEdited || continued.has(row.id))) continue
      continued.add(row.id)
      if (owner && row[owner] !== null) continued.add(row[owner])
    }
  }
  return continued
}

const indexRows = (rows: unknown): Rows => new Map(toList(rows).map((row) => [toRecord(row).id, toRecord(row)]))

/** The number of a shot changes with those before it. */
const contentOf = (row: JsonRecord = {}) => ({ ...row, shot_index: null, updated_at: null, revision: null })
