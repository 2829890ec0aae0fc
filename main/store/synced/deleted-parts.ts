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
  const paths = [...listDeletedPaths(before, after)]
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
  const isRestored = ({ path }: DeletedPart) => !findPart(common, path) && sides.every((side) => findPart(side, path))
  return deleted
    .filter(isRestored)
    .toSorted((one, other) => one.path.length - other.path.length)
    .reduce((snapshot, { path, part }) => insertPart(snapshot, path, part, sides[1]) as JsonRecord, common)
}

function* listDeletedPaths(before: unknown, after: unknown, path: PartPath = []): Generator<PartPath> {
  if (before === after || typeof before !== 'object' || typeof after !== 'object') return
  if (Array.isArray(before) && Array.isArray(after)) {
    const kept = new Map(after.filter(isEntry).map((entry) => [entry.id, entry]))
    for (const entry of before.filter(isEntry)) {
      if (kept.has(entry.id)) yield* listDeletedPaths(entry, kept.get(entry.id), [...path, entry.id])
      else yield [...path, entry.id]
    }
  } else if (isRecord(before) && isRecord(after)) {
    for (const field in before) yield* listDeletedPaths(before[field], after[field], [...path, field])
  }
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
