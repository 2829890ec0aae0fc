import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { carryChange } from '#schema/carry-change'
import { type CanvasHistoryPatch, copyState, type PropertyChange, readPath, stateValue } from './canvas-history-patch'

const TEXTS = ['data.text', 'data.prompt']

/** The patch fitted to what others have written in the same texts since: only the words of the step itself go or come back. */
export function rebaseTextPatch(patch: CanvasHistoryPatch, document: CanvasDocument, direction: 'undo' | 'redo'): CanvasHistoryPatch {
  const [from, to] = direction === 'undo' ? (['after', 'before'] as const) : (['before', 'after'] as const)
  const nodes = indexWindows(document.windows)
  const rebase = (change: PropertyChange, node: Record<string, unknown>): PropertyChange => {
    const [base, wanted, now] = [stateValue(change[from]), stateValue(change[to]) ?? '', readPath(node, change.path)]
    if (typeof base !== 'string' || typeof wanted !== 'string' || typeof now !== 'string' || base === now) return change
    const next = carryChange(base, wanted, now)
    return next === undefined ? change : { ...change, [from]: copyState(now), [to]: copyState(next) }
  }
  const collections = patch.collections.map(({ collection, entities }) => ({
    collection,
    entities: entities.map((entity) => {
      const node = entity.kind === 'update' ? nodes.get(entity.id) : undefined
      if (entity.kind !== 'update' || !node) return entity
      return {
        ...entity,
        changes: entity.changes.map((change) => (TEXTS.includes(change.path.join('.')) ? rebase(change, { ...node }) : change)),
      }
    }),
  }))
  return { collections }
}
