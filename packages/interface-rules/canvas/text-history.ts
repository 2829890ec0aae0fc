import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { carryChange } from '#schema/carry-change'
import { type CanvasHistoryPatch, copyState, fitNodeChanges, readPath, stateValue } from './canvas-history-patch'

const TEXTS = ['data.text', 'data.prompt']

/** The patch fitted to what others have written in the same texts since: only the words of the step itself go or come back. */
export function rebaseTextPatch(patch: CanvasHistoryPatch, document: CanvasDocument, direction: 'undo' | 'redo'): CanvasHistoryPatch {
  const [from, to] = direction === 'undo' ? (['after', 'before'] as const) : (['before', 'after'] as const)
  return fitNodeChanges(patch, document, (change, node) => {
    if (!TEXTS.includes(change.path.join('.'))) return change
    const [base, wanted, now] = [stateValue(change[from]), stateValue(change[to]) ?? '', readPath({ ...node }, change.path)]
    if (typeof base !== 'string' || typeof wanted !== 'string' || typeof now !== 'string' || base === now) return change
    const next = carryChange(base, wanted, now)
    return next === undefined ? change : { ...change, [from]: copyState(now), [to]: copyState(next) }
  })
}
