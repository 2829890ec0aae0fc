import type { CanvasDocument, CanvasMode, CanvasViewport } from '#schema/canvas/canvas-document'
import { fitCanvasViewportToWindows, isValidCanvasViewport, normalizeCanvasViewport } from '#interface-rules/canvas/canvas-viewport'
import { isEqual } from '#schema/is-equal'
import type { Entity } from '#schema/canvas/merge-json-value'
import { readCanvasDocument } from '#schema/canvas/read-canvas-document'
import type { VersionedCanvasDocument } from '#schema/records/canvas-document'

export type StoredCanvas = VersionedCanvasDocument<CanvasDocument>

/** A stored document as the editor opens it; nothing when there is none or it isn't a canvas. */
export function toVersionedCanvasDocument(
  stored: VersionedCanvasDocument | null | undefined,
  mode: CanvasMode,
  fallbackViewport: CanvasViewport,
  view: { width: number; height: number },
): StoredCanvas | undefined {
  const document = readCanvasDocument(stored?.document, mode)
  if (!stored || !document) return undefined
  const { windows } = document
  const viewport = isValidCanvasViewport(document.viewport)
    ? document.viewport
    : fitCanvasViewportToWindows(windows, view, fallbackViewport)
  return { revision: stored.revision, document: { ...document, viewport: normalizeCanvasViewport(viewport, fallbackViewport) } }
}

/**
 * A document that was just read, with the very objects of the one that is shown wherever both say the same: then only what
 * has changed is drawn again. The shown document itself when nothing has.
 */
export function shareUnchanged(document: CanvasDocument, shown: CanvasDocument): CanvasDocument {
  const shared = {
    ...document,
    windows: shareEntities(document.windows, shown.windows),
    connections: shareEntities(document.connections, shown.connections),
    groups: shareEntities(document.groups, shown.groups),
  }
  return isEqual(shared, shown) ? shown : shared
}

function shareEntities<T extends Entity>(entities: T[], shown: T[]): T[] {
  const shownById = new Map(shown.map((entity) => [entity.id, entity]))
  const shared = entities.map((entity) => {
    const known = shownById.get(entity.id)
    return known && isEqual(known, entity) ? known : entity
  })
  return shared.length === shown.length && shared.every((entity, index) => entity === shown[index]) ? shown : shared
}
