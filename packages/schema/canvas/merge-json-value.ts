import { isRecord, type JsonRecord } from '../record-reading'
import { isEqual } from '../is-equal'

/** Something with an identity: a node, a connection, a group, and inside node data a clip or a shot. */
export type Entity = { id: string }

/** What says something only together. Where both sides have changed one of its first `parts`, it is all as one of them has it. */
interface Whole {
  parts: readonly string[]
  others?: readonly string[]
  /** Says 'user' where it is the user's own, which nothing automatic replaces. */
  source?: string
}

const PROMPT_OF_NODE: Whole = {
  parts: ['prompt', 'promptSource'],
  others: ['promptContext', 'promptMentionReferences', 'promptMentionReferenceWindowIds'],
  source: 'promptSource',
}

const WHOLES: readonly Whole[] = [
  // The beginning of one side and the end of the other could leave nothing of a clip.
  { parts: ['trimStart', 'trimEnd'] },
  // The text of a model would pass as the user's.
  PROMPT_OF_NODE,
  {
    parts: ['finalPrompt', 'finalPromptSource'],
    others: ['finalPromptStatus', 'finalPromptWrittenFrom', 'finalPromptError', 'finalPromptMentionRefs', 'finalPromptPrevious'],
    source: 'finalPromptSource',
  },
]

/**
 * Merges what two sides made of the same JSON value. Objects merge key by key, lists of entities entity by entity;
 * where both sides changed the same thing, the remote side wins. Nothing stands for a key that is absent.
 */
export function mergeJsonValue(base: unknown, local: unknown, remote: unknown): unknown {
  if (isEqual(local, base)) return remote
  if (isEqual(remote, base)) return local
  // Both sides may have started the list.
  const baseList = base === undefined ? [] : base
  if (isEntityList(baseList) && isEntityList(local) && isEntityList(remote)) return mergeNestedEntities(baseList, local, remote)
  if (isSameButNumbers(remote, base)) return local
  if (!isRecord(local) || !isRecord(remote)) return remote
  const baseRecord = isRecord(base) ? base : {}
  const keys = new Set([remote, local, baseRecord].flatMap(Object.keys))
  const makers = findMakers(baseRecord, local, remote)
  const merged = [...keys].map((key) => {
    const maker = makers.get(key)
    return [key, maker ? read(maker, key) : mergeJsonValue(read(baseRecord, key), read(local, key), read(remote, key))] as const
  })
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined))
}

/** Whoever adds or deletes a row of a storyboard numbers the later ones anew, also where clips play them. */
export function isSameButNumbers(rows: unknown, others: unknown): boolean {
  const withoutNumber = (row: unknown) => (isRecord(row) ? { ...row, sourceShotIndex: undefined } : row)
  return Array.isArray(rows) && Array.isArray(others) && isEqual(rows.map(withoutNumber), others.map(withoutNumber))
}

/** For the fields of what both sides have changed and that is no two halves of one, the side that counts. */
function findMakers(base: JsonRecord, local: JsonRecord, remote: JsonRecord): Map<string, JsonRecord> {
  const makers = new Map<string, JsonRecord>()
  for (const { parts, others = [], source } of WHOLES) {
    const sides = [remote, local]
    if (!sides.every((side) => parts.some((key) => !isEqual(read(side, key), read(base, key))))) continue
    const maker = sides.find((side) => source && read(side, source) === 'user') ?? remote
    for (const key of [...parts, ...others]) makers.set(key, maker)
  }
  return makers
}

/** The prompt of a node's data with all that belongs to it. */
export const readNodePrompt = (data: JsonRecord): JsonRecord =>
  Object.fromEntries([...PROMPT_OF_NODE.parts, ...PROMPT_OF_NODE.others!].map((key) => [key, read(data, key)]))

export function mergeJsonRecord(base: JsonRecord, local: JsonRecord, remote: JsonRecord): JsonRecord {
  return mergeJsonValue(base, local, remote) as JsonRecord
}

/** A value that one side changed takes that side's value, one that both changed the remote side's. */
export function mergeValue<T>(base: T, local: T, remote: T): T {
  return isEqual(remote, base) ? local : remote
}

/**
 * Whatever one side deleted is gone, whatever one side added stays. Remote entities come first, in their order, then the
 * ones that only the local side has.
 */
export function mergeEntityCollection<T extends Entity>(
  base: readonly T[],
  local: readonly T[],
  remote: readonly T[],
  mergeChanged: (base: T, local: T, remote: T) => T,
): T[] {
  const [inBase, inLocal, inRemote] = [base, local, remote].map((list) => new Map(list.map((entity) => [entity.id, entity]))) as [
    Map<string, T>,
    Map<string, T>,
    Map<string, T>,
  ]
  const merged: T[] = []
  for (const [id, remoteEntity] of inRemote) {
    const baseEntity = inBase.get(id)
    const localEntity = inLocal.get(id)
    if (!baseEntity) merged.push(localEntity && isEqual(localEntity, remoteEntity) ? localEntity : remoteEntity)
    else if (localEntity) merged.push(mergeEntity(baseEntity, localEntity, remoteEntity, mergeChanged))
  }
  for (const [id, localEntity] of inLocal) if (!inRemote.has(id) && !inBase.has(id)) merged.push(localEntity)
  return merged
}

function mergeEntity<T extends Entity>(base: T, local: T, remote: T, mergeChanged: (base: T, local: T, remote: T) => T): T {
  if (isEqual(local, base)) return remote
  if (isEqual(remote, base)) return local
  return mergeChanged(base, local, remote)
}

/** Here the order matters, as that of clips: the side that rearranged them decides it, the remote one if both did. */
function mergeNestedEntities(base: readonly Entity[], local: readonly Entity[], remote: readonly Entity[]): Entity[] {
  const merged = new Map(mergeEntityCollection(base, local, remote, mergeNestedEntity).map((entity) => [entity.id, entity]))
  const shared = new Set(base.map(({ id }) => id).filter((id) => merged.has(id)))
  const order = (list: readonly Entity[]) => list.map(({ id }) => id).filter((id) => shared.has(id))
  const isMoved = (list: readonly Entity[]) => !isEqual(order(list), order(base))
  const [primary, secondary] = isMoved(local) && !isMoved(remote) ? [local, remote] : [remote, local]
  return placeAdditions(
    primary.map(({ id }) => id).filter((id) => merged.has(id)),
    secondary.map(({ id }) => id).filter((id) => merged.has(id)),
  ).map((id) => merged.get(id)!)
}

function mergeNestedEntity(base: Entity, local: Entity, remote: Entity): Entity {
  return mergeJsonValue(base, local, remote) as Entity
}

/** The ids that only the second list has stand before the shared id that follows them there, or at the end. */
export function placeAdditions(ids: readonly string[], others: readonly string[]): string[] {
  const placed = new Set(ids)
  const before = new Map<string, string[]>()
  let held: string[] = []
  for (const id of others) {
    if (!placed.has(id)) held.push(id)
    else if (held.length > 0) {
      before.set(id, held)
      held = []
    }
  }
  return [...ids.flatMap((id) => [...(before.get(id) ?? []), id]), ...held]
}

/** A list in which an id repeats has no entities that could be told apart. */
function isEntityList(value: unknown): value is Entity[] {
  return (
    Array.isArray(value) &&
    value.every((item) => isRecord(item) && typeof item.id === 'string') &&
    new Set(value.map((item: Entity) => item.id)).size === value.length
  )
}

function read(record: JsonRecord, key: string): unknown {
  return Object.hasOwn(record, key) ? record[key] : undefined
}
