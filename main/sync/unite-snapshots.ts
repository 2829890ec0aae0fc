import { mergeJsonRecord } from '#schema/canvas/merge-json-value'
import { hasLastingChange } from '#schema/canvas/transient-fields'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import { keepReplacedWork, withOneResult } from './keep-replaced-work'
import { reviveProduction } from './revive-production'
import { settleSnapshot } from './settle-snapshot'

/** What tells the entries of a list apart that have no id of their own. */
const KEYS: Record<string, string[]> = {
  assetBlobs: ['hash'],
  generationStates: ['entityType', 'entityId'],
  revisionSnapshots: ['entityKind', 'entityId', 'entityRevision', 'assetRole'],
  scriptShotLinks: ['episode_id', 'source_script_window_id', 'source_script_shot_id'],
}

/** Where an entry names others, which it comes and goes with. */
const OWNERS: Record<string, [fields: string[], lists: string[]]> = {
  connections: [['fromWindowId', 'toWindowId'], ['windows']],
  assetImageVersions: [['entityId'], ['characters', 'scenes', 'props']],
  revisionSnapshots: [['entityId'], ['characters', 'scenes', 'props']],
  characterAssets: [['parentId'], ['characters']],
  sceneAssets: [['parentId'], ['scenes']],
  propAssets: [['parentId'], ['props']],
  shots: [['episode_id'], ['episodes']],
  scriptShotLinks: [['shot_id'], ['shots']],
}

/** The parts of a snapshot that are made of lists. */
const PARTS = ['canvas', 'production', 'bundle']

/**
 * What two devices made of the same project or world while they were apart. Each keeps its additions, deletions and edits; where
 * both changed the same field, `ours` counts. What one deleted and the other went on with stays. Without a common snapshot all
 * that either has stays.
 */
export function uniteSnapshots(base: JsonRecord | undefined, theirs: JsonRecord, ours: JsonRecord): JsonRecord {
  const sides = [base ?? {}, theirs, ours].map((snapshot) => mapLists(snapshot, identify)) as [JsonRecord, JsonRecord, JsonRecord]
  const find = (part: string, name: string) => sides.map((side) => new Map(listIn(side, part, name).map((entry) => [entry.id, entry])))
  const findContinued = (part: string, name: string) => {
    const [, left, right] = find(part, name)
    const isContinued = (entry: JsonRecord) => {
      const [one, other] = [left?.get(entry.id), right?.get(entry.id)]
      return !(one && other) && hasLastingChange(entry, one ?? other ?? entry)
    }
    return listIn(sides[0], part, name).flatMap((entry) => (isContinued(entry) ? entry.id : []))
  }
  const common = mapLists(sides[0], (list, name, part) => {
    const [fields, owners] = OWNERS[name] ?? [[], []]
    const continued = new Set(findContinued(part, name))
    const continuedOwners = new Set(owners.flatMap((owner) => findContinued(part, owner)))
    return list.filter((entry) => !continued.has(entry.id) && !fields.some((field) => continuedOwners.has(entry[field])))
  })
  const keptNodes = new Set(findContinued('canvas', 'windows'))
  const left = withOneResult(sides[0], reviveProduction(sides[0], sides[1], sides[2], keptNodes), sides[2])
  const right = reviveProduction(sides[0], sides[2], sides[1], keptNodes)
  const united = mapLists(mergeJsonRecord(common, left, right), (list, name, part, all) => {
    const [fields, owners] = OWNERS[name] ?? [[], []]
    const ids = new Set(owners.flatMap((owner) => toList(all[owner])).map((owner) => toRecord(owner).id))
    const found = find(part, name)
    return list
      .filter((entry) => fields.every((field) => ids.has(entry[field])))
      .map((entry) => ({ ...entry, ...raiseRevision(found.map((entries) => entries.get(entry.id)?.revision)) }))
  })
  const stored = mapLists(united, (list, name) => (KEYS[name] ? list.map(({ id: _id, ...entry }) => entry) : list))
  return settleSnapshot(keepReplacedWork(sides[0], [theirs, ours], stored), ours)
}

/** What both have changed is neither of the two revisions. */
function raiseRevision([common, left, right]: unknown[]): { revision: number } | undefined {
  if (typeof left !== 'number' || typeof right !== 'number') return undefined
  return left !== common && right !== common ? { revision: Math.max(left, right) + 1 } : undefined
}

function identify(list: JsonRecord[], name: string): JsonRecord[] {
  const fields = KEYS[name]
  return fields ? list.map((entry) => ({ ...entry, id: JSON.stringify(fields.map((field) => entry[field])) })) : list
}

type Change = (list: JsonRecord[], name: string, part: string, all: JsonRecord) => JsonRecord[]

/** Changes the lists of records in a snapshot and its parts. */
function mapLists(snapshot: JsonRecord, change: Change): JsonRecord {
  const mapPart = (all: JsonRecord, part: string) =>
    Object.fromEntries(
      Object.entries(all).map(([name, value]) => [
        name,
        Array.isArray(value) && value.every(isRecord) ? change(value, name, part, all) : value,
      ]),
    )
  const parts = PARTS.flatMap((part) => (isRecord(snapshot[part]) ? [[part, mapPart(snapshot[part], part)] as const] : []))
  return { ...mapPart(snapshot, ''), ...Object.fromEntries(parts) }
}

function listIn(snapshot: JsonRecord, part: string, name: string): JsonRecord[] {
  return toList((part ? toRecord(snapshot[part]) : snapshot)[name]).filter(isRecord)
}
