/*
 * Clears ids from the editor's state once the nodes, groups or connections they point to are no
 * longer in the document. A store subscription compares the document's lists before and after each
 * change, and a patch goes back to the store only if something was lost.
 */
import type { CanvasEditor } from './canvas-editor'
import { type EditorState, NO_CONNECTION_DRAFT } from './editor-state'

/** The editor never names what has left the document, whether by deletion, undo or another writer. */
export function followRemovals({ store, set }: Pick<CanvasEditor, 'store' | 'set'>) {
  store.subscribe((state, { document: before }) => {
    const { windows, groups, connections } = state.document
    // Lists are compared by identity, so a mere viewport move costs no search. It also ends the
    // recursion: the `set` below calls this listener again, but with the same document.
    if (windows === before.windows && groups === before.groups && connections === before.connections) return
    const patch = forgetMissing(state)
    if (Object.keys(patch).length > 0) set(patch)
  })
}

const WINDOW_FIELDS = ['selectedWindowId', 'editingTextWindowId', 'expandedTextWindowId'] as const

function forgetMissing(state: EditorState): Partial<EditorState> {
  const { windows, groups, connections } = state.document
  const patch: Partial<EditorState> = {}
  for (const field of WINDOW_FIELDS) if (isGone(state[field], windows)) patch[field] = null
  if (isGone(state.selectedGroupId, groups)) patch.selectedGroupId = null
  if (isGone(state.selectedConnectionId, connections)) patch.selectedConnectionId = null
  if (isGone(state.mediaPreview?.windowId, windows)) patch.mediaPreview = null
  if (state.selectedWindowIds.length > 0) {
    const present = new Set(windows.map(({ id }) => id))
    const kept = state.selectedWindowIds.filter((id) => present.has(id))
    // With a, b and c selected and b removed, a and c stay selected. If nothing is missing, the
    // old array is kept.
    if (kept.length < state.selectedWindowIds.length) patch.selectedWindowIds = kept
  }
  // A lost anchor resets the whole draft, its two points included.
  const hasLostAnchor =
    isGone(state.connectingFromWindowId ?? state.connectingToWindowId, windows) || isGone(state.connectingFromGroupId, groups)
  return hasLostAnchor ? { ...patch, ...NO_CONNECTION_DRAFT } : patch
}

/**
 * An id that is null or undefined names nothing and so is not gone.
 */
const isGone = (id: string | null | undefined, things: readonly { id: string }[]) => Boolean(id) && !things.some((thing) => thing.id === id)
