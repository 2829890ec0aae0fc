import { keepKnownParts } from '../keep-known-parts'
import type { CanvasSaveResult } from '../records/canvas-document'
import type { CanvasDocument } from './canvas-document'
import { findChanged } from './merge-canvas-documents'
import type { Entity } from './merge-json-value'

/** What makes one version of a document into the next. However large the canvas, an edit of one node is a short message. */
export type CanvasChanges = {
  /** The next version; its lists have only what is new or different. */
  document: CanvasDocument
  /** All ids of each list in which not the same entities stand in the same order any more. */
  ids: { [List in 'windows' | 'connections' | 'groups']?: string[] }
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

/** Nothing when the changes were made to another document. */
export function applyCanvasChanges(before: CanvasDocument, { document, ids }: CanvasChanges): CanvasDocument | undefined {
  const windows = applyChanged(before.windows, document.windows, ids.windows)
  const connections = applyChanged(before.connections, document.connections, ids.connections)
  const groups = applyChanged(before.groups, document.groups, ids.groups)
  return windows && connections && groups && { ...document, windows, connections, groups }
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
