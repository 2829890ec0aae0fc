import { applyCanvasChanges, type CanvasChanges, findCanvasChanges } from '#schema/canvas/canvas-changes'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { isRecord, type JsonRecord } from '#schema/record-reading'
import { runAtOnce } from '#schema/run-at-once'
import { parseJson } from '../json-column'

const LISTS = ['windows', 'connections', 'groups'] as const

const LENGTH_PER_STEP = 1_000_000

type List = (typeof LISTS)[number]

interface PartPlace {
  /** Empty for all that is in no list. */
  list: List | ''
  /** Empty for the order of the list. */
  entityId: string
}

/** A piece of a canvas document that can be replaced alone. */
export interface ChangedPart extends PartPlace {
  text: string
}

/** Null for one that can't be read. */
export interface ReadPart extends PartPlace {
  value: unknown
}

export const readPart = ({ list, entityId, text }: ChangedPart): ReadPart => ({ list, entityId, value: parseJson(text) })

/** What makes one document into the other. Undefined unless every entity of both can be told by its id, and when it is longer. */
export function findChangedParts(before: JsonRecord, after: JsonRecord, maxLength: number): ChangedPart[] | undefined {
  return runAtOnce(findPartsInSteps(before, after, maxLength))
}

/** The same with time for other work wherever it yields. */
export function* findPartsInSteps(before: JsonRecord, after: JsonRecord, maxLength: number): Generator<void, ChangedPart[] | undefined> {
  if (!hasNamedEntities(before) || !hasNamedEntities(after)) return undefined
  const { document, ids } = findCanvasChanges(before, after)
  const parts: ChangedPart[] = []
  let [length, stepEnd] = [0, LENGTH_PER_STEP]
  const add = (list: ChangedPart['list'], entityId: string, value: unknown) => {
    const text = JSON.stringify(value)
    length += text.length
    parts.push({ list, entityId, text })
  }
  // The empty lists hold their places among the other fields.
  add('', '', { ...document, windows: [], connections: [], groups: [] })
  for (const list of LISTS) {
    if (ids[list]) add(list, '', ids[list])
    for (const entity of document[list]) {
      if (length > maxLength) return undefined
      if (length > stepEnd) {
        stepEnd = length + LENGTH_PER_STEP
        yield
      }
      add(list, entity.id, entity)
    }
  }
  return length > maxLength ? undefined : parts
}

/** Takes the last version of each part. Undefined when the parts can't be read or belong to another document. */
export function applyChangedParts(before: JsonRecord, parts: readonly ReadPart[]): JsonRecord | undefined {
  if (parts.length === 0) return before
  const changes = joinChangedParts(parts)
  return changes && hasNamedEntities(before) ? applyCanvasChanges(before, changes) : undefined
}

/** Undefined when one can't be read. */
export function joinChangedParts(parts: readonly ReadPart[]): CanvasChanges | undefined {
  const find = (list: ReadPart['list']) => parts.find((part) => part.list === list && part.entityId === '')?.value
  const entities = (list: List) => parts.flatMap((part) => (part.list === list && part.entityId !== '' ? [part.value] : []))
  const fields = find('')
  if (!isRecord(fields) || parts.some(({ value }) => value === null)) return undefined
  const document = { ...fields, windows: entities('windows'), connections: entities('connections'), groups: entities('groups') }
  const ids = { windows: find('windows'), connections: find('connections'), groups: find('groups') }
  return { document, ids } as CanvasChanges
}

function hasNamedEntities(document: JsonRecord): document is CanvasDocument {
  return LISTS.every((list) => {
    const entities = document[list]
    if (!Array.isArray(entities)) return false
    const ids = new Set(entities.map((entity: unknown) => (isRecord(entity) && typeof entity.id === 'string' ? entity.id : '')))
    return ids.size === entities.length && !ids.has('')
  })
}
