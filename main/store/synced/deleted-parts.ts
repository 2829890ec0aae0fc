import { isRecord, type JsonRecord } from '#schema/record-reading'
import type { SyncEntityType } from '#schema/records/sync-operation'
import type { StoreCore } from '../store-core'

/** Leads through a snapshot: by the names of fields, and in lists by the ids of entries. */
export type PartPath = readonly string[]

export interface DeletedPart {
  path: PartPath
  part: JsonRecord
}

/** Part of every change that deletes nodes, shots, clips or assets: the user may undo it while another device has gone on with them. */
export function noteDeletedParts(
  core: StoreCore,
  entityType: SyncEntityType,
  entityId: string,
  before: JsonRecord,
  after: JsonRecord,
): void {
  const paths = listDeletedPaths(before, after)
  if (paths.length === 0) return
  const { projects, worlds, syncOperations } = core.repositories
  const workspaceId = (entityType === 'project' ? projects.get(entityId) : worlds.getWorldRecord(entityId))?.workspaceId
  const entity = workspaceId && { workspaceId, entityType, entityId }
  const common = entity && syncOperations.getCommonSnapshot(entity)
  if (!common) return
  const parts = paths.flatMap((path) => {
    const part = findPart(common, path)
    return part ? [{ path, part }] : []
  })
  syncOperations.rememberDeletedParts(entity, parts)
}

/** The common snapshot, with what was deleted since an earlier one where both sides have it again. */
export function withRestoredParts(
  common: JsonRecord,
  deleted: readonly DeletedPart[],
  sides: readonly [JsonRecord, JsonRecord],
): JsonRecord {
  return deleted
    .filter(({ path }) => sides.every((side) => findPart(side, path)))
    .toSorted((one, other) => one.path.length - other.path.length)
    .reduce((snapshot, { path, part }) => {
      // It may have come with what it is in.
      return findPart(snapshot, path) ? snapshot : (insertPart(snapshot, path, part, sides[1]) as JsonRecord)
    }, common)
}

function listDeletedPaths(before: JsonRecord, after: JsonRecord): PartPath[] {
  const deleted: PartPath[] = []
  const path: string[] = []
  // Plain loops and one path for all: each edit of a canvas runs through what it has changed.
  const compare = (step: string, value: unknown, other: unknown) => {
    if (value === other || typeof value !== 'object' || typeof other !== 'object') return
    path.push(step)
    if (Array.isArray(value) && Array.isArray(other)) {
      const kept = new Map(other.filter(isEntry).map((entry) => [entry.id, entry]))
      for (const entry of value) {
        if (!isEntry(entry)) continue
        if (kept.has(entry.id)) compare(entry.id, entry, kept.get(entry.id))
        else deleted.push([...path, entry.id])
      }
    } else if (isRecord(value) && isRecord(other)) for (const field in value) compare(field, value[field], other[field])
    path.pop()
  }
  for (const field in before) compare(field, before[field], after[field])
  return deleted
}

function findPart(snapshot: unknown, path: PartPath): JsonRecord | undefined {
  const part = path.reduce<unknown>((place, step) => readStep(place, step), snapshot)
  return isRecord(part) ? part : undefined
}

function readStep(place: unknown, step: string): unknown {
  if (Array.isArray(place)) return place.find((entry) => isEntry(entry) && entry.id === step)
  return isRecord(place) && Object.hasOwn(place, step) ? place[step] : undefined
}

/** Behind the entry that it follows in `order`. */
function insertPart(place: unknown, [step = '', ...rest]: PartPath, part: JsonRecord, order: unknown): unknown {
  const next = readStep(order, step)
  if (isRecord(place)) return { ...place, [step]: insertPart(place[step], rest, part, next) }
  if (!Array.isArray(place)) return place
  if (rest.length > 0) return place.map((entry) => (isEntry(entry) && entry.id === step ? insertPart(entry, rest, part, next) : entry))
  const ids = (Array.isArray(order) ? order : []).filter(isEntry).map(({ id }) => id)
  const earlier = new Set(ids.slice(0, ids.indexOf(step)))
  return place.toSpliced(place.findLastIndex((entry) => isEntry(entry) && earlier.has(entry.id)) + 1, 0, part)
}

const isEntry = (value: unknown): value is JsonRecord & { id: string } => isRecord(value) && typeof value.id === 'string'
