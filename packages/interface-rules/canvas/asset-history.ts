import { mergeJsonValue } from '#schema/canvas/merge-json-value'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { type CanvasHistoryPatch, copyState, fitNodeChanges, readPath, stateValue } from './canvas-history-patch'

export const ASSETS = ['data.script.characters', 'data.script.scenes', 'data.script.props']

/** The patch fitted to how a script's assets stand since: their pictures come by themselves, and no step takes them back. */
export function rebaseAssetPatch(patch: CanvasHistoryPatch, document: CanvasDocument, direction: 'undo' | 'redo'): CanvasHistoryPatch {
  const [from, to] = direction === 'undo' ? (['after', 'before'] as const) : (['before', 'after'] as const)
  return fitNodeChanges(patch, document, (change, node) => {
    if (!ASSETS.includes(change.path.join('.'))) return change
    const now = readPath({ ...node }, change.path)
    if (!Array.isArray(now)) return change
    const next = mergeJsonValue(stateValue(change[from]), stateValue(change[to]), now)
    return { ...change, [from]: copyState(now), [to]: copyState(next) }
  })
}
