import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import { isEqual } from '#schema/is-equal'
import { type CanvasHistoryPatch, readPath, stateValue } from './canvas-history-patch'

const SHOWN_MEDIA = ['data.imageBlobHash', 'data.videoBlobHash', 'data.audioBlobHash']

/**
 * The patch of a picture, video or sound that took another's place in its node. Nothing of it is left once the node shows a third: its size,
 * its settings and what other nodes have taken from it belong to the file.
 */
export function rebaseMediaPatch(patch: CanvasHistoryPatch, document: CanvasDocument, direction: 'undo' | 'redo'): CanvasHistoryPatch {
  const from = direction === 'undo' ? 'after' : 'before'
  const nodes = indexWindows(document.windows)
  const isReplaced = patch.collections.some(({ entities }) =>
    entities.some((entity) => {
      const node = nodes.get(entity.id)
      if (entity.kind !== 'update' || !node) return false
      return entity.changes.some(
        (change) => SHOWN_MEDIA.includes(change.path.join('.')) && !isEqual(readPath({ ...node }, change.path), stateValue(change[from])),
      )
    }),
  )
  return isReplaced ? { collections: [] } : patch
}
