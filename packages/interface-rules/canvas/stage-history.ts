import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { mergeJsonValue } from '#schema/canvas/merge-json-value'
import { isEqual } from '#schema/is-equal'
import { type CanvasHistoryPatch, copyState, fitNodeChanges, readPath, stateValue } from './canvas-history-patch'

/** Each is one value in a patch, of which others may have changed another part. */
const LISTS = ['data.objects', 'data.cameras', 'data.timeline.keyframes']

/** The patch fitted to what others have arranged on the same stages since: only what the step itself did is taken back or made again. */
export function rebaseStagePatch(patch: CanvasHistoryPatch, document: CanvasDocument, direction: 'undo' | 'redo'): CanvasHistoryPatch {
  const [from, to] = direction === 'undo' ? (['after', 'before'] as const) : (['before', 'after'] as const)
  return fitNodeChanges(patch, document, (change, node) => {
    if (node.type !== 'director-stage' || !LISTS.includes(change.path.join('.'))) return change
    const [base, wanted, now] = [stateValue(change[from]), stateValue(change[to]), readPath({ ...node }, change.path)]
    if (isEqual(base, now)) return change
    const next = mergeJsonValue(base, wanted, now)
    return isEqual(next, now) ? undefined : { ...change, [from]: copyState(now), [to]: copyState(next) }
  })
}
