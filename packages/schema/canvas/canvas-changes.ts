import { isEqual } from '../is-equal'
import { keepKnownParts } from '../keep-known-parts'
import type { CanvasSaveResult } from '../records/canvas-document'
import type { CanvasDocument, CanvasWindow } from './canvas-document'
import { indexWindows } from './canvas-index'
import { findChanged } from './merge-canvas-documents'
import type { Entity } from './merge-json-value'

/** What makes one version of a document into the next. However large the canvas, an edit of one node is a short message. */
export type CanvasChanges = {
  /** The next version; its lists have only what is new or different. */
  document: CanvasDocument
  /** All ids of each list in which not the same entities stand in the same order any more. */
  ids: { [List in 'windows' | 'connections' | 'groups']?: string[] }
  /** For each of the document's nodes, which fields of its data are left out, since they are what they were. */
  sameFields?: string[][] | undefined
}

/** What has changed in a document since a revision, and the revision that it has now. */
export interface CanvasNews {
  changes: CanvasChanges
  revision: number
}

/** A writer whom another one has preceded gets what is new since its revision, or in place of that the whole document as `snapshot`. */
export type CanvasChangesResult = CanvasSaveResult & { news?: CanvasNews }

export function findCanvasChanges(before: CanvasDocument, after: CanvasDocument): CanvasChanges {
  return {
    document: {
      ...after,
      windows: findChanged(after.windows, before.windows),
      connections: findChanged(after.connections, before.connections),
      groups: findChanged(after.groups, before.groups),
    },
    ids: {
      windows: findOrder(before.windows, after.windows),
      connections: findOrder(before.connections, after.connections),
      groups: findOrder(before.groups, after.groups),
    },
  }
}

/**
 * The same for the way between page and store, without what the changed nodes go on saying: the storyboards and prompts of a thousand
 * clips would travel again, only because a character that they show has a new revision.
 */
export function findShortCanvasChanges(before: CanvasDocument, after: CanvasDocument): CanvasChanges {
  const { document, ids } = findCanvasChanges(before, after)
  const known = indexWindows(before.windows)
  const sameFields = document.windows.map(({ id, data }) => {
    const was = known.get(id)?.data ?? {}
    return Object.keys(data).filter((field) => data[field] !== undefined && isEqual(data[field], was[field]))
  })
  const windows = document.windows.map((window, place) => {
    const same = new Set(sameFields[place])
    return { ...window, data: Object.fromEntries(Object.entries(window.data).filter(([field]) => !same.has(field))) }
  })
  return { document: { ...document, windows }, ids, sameFields }
}

/** Nothing when the changes were made to another document. */
export function applyCanvasChanges(before: CanvasDocument, { document, ids, sameFields }: CanvasChanges): CanvasDocument | undefined {
  const changed = sameFields ? fillInSameFields(document.windows, sameFields, before.windows) : document.windows
  const windows = changed && applyChanged(before.windows, changed, ids.windows)
  const connections = applyChanged(before.connections, document.connections, ids.connections)
  const groups = applyChanged(before.groups, document.groups, ids.groups)
  return windows && connections && groups && { ...document, windows, connections, groups }
}

function fillInSameFields(
  windows: readonly CanvasWindow[],
  sameFields: readonly (readonly string[])[],
  before: readonly CanvasWindow[],
): CanvasWindow[] | undefined {
  const known = indexWindows(before)
  const isKnown = ({ id }: CanvasWindow, place: number) =>
    (sameFields[place] ?? []).every((field) => Object.hasOwn(known.get(id)?.data ?? {}, field))
  if (!windows.every(isKnown)) return undefined
  return windows.map((window, place) => {
    const same = new Set(sameFields[place])
    // All fields stay in their places.
    const was = Object.entries(known.get(window.id)?.data ?? {}).filter(([field]) => same.has(field) || Object.hasOwn(window.data, field))
    return { ...window, data: Object.fromEntries([...was, ...Object.entries(window.data)]) }
  })
}

function findOrder(before: readonly Entity[], after: readonly Entity[]): string[] | undefined {
  const isSame = before.length === after.length && after.every(({ id }, index) => id === before[index]!.id)
  return isSame ? undefined : after.map(({ id }) => id)
}

function applyChanged<T extends Entity>(
  before: readonly T[],
  changed: readonly T[],
  order: readonly string[] | undefined,
): T[] | undefined {
  const known = new Map(before.map((entity) => [entity.id, entity]))
  for (const entity of changed) known.set(entity.id, keepKnownParts(entity, known.get(entity.id)))
  const ids = order ?? before.map(({ id }) => id)
  const after = ids.flatMap((id) => known.get(id) ?? [])
  return after.length === ids.length && (order || known.size === before.length) ? after : undefined
}
