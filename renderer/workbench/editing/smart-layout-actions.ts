import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasDocument, CanvasViewport } from '#schema/canvas/canvas-document'
import { recordedCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { createId } from '#schema/canvas/create-id'
import { createSmartCanvasLayout } from '#interface-rules/layout/smart-layout/create-smart-canvas-layout'
import type { SmartLayoutScope } from '#interface-rules/layout/smart-layout/layout-units'
import type { CanvasEditor } from '../editor/canvas-editor'
import { getSelectedWindowIds } from '../editor/editor-selectors'
import type { EditorState } from '../editor/editor-state'

/** Tidies up the canvas or a selection. The user sees the result before deciding about it. */
export interface SmartLayoutActions {
  /** Asks first. */
  requestSmartLayout: (scope: 'canvas' | 'selection') => void
  confirmSmartLayout: () => void
  keepSmartLayout: () => void
  /** Puts everything back that the layout has moved; what else has happened since stays. */
  discardSmartLayout: () => void
}

/** A layout that the user may still discard. */
export interface PendingSmartLayout {
  transactionId: string
  /** Where the moved nodes and groups were. */
  windows: ReadonlyMap<string, CanvasPoint>
  groups: ReadonlyMap<string, CanvasPoint>
  /** What the user looked at, when the view has moved to show the whole canvas. */
  viewport?: CanvasViewport | undefined
}

export function createSmartLayoutActions(editor: CanvasEditor): SmartLayoutActions {
  const { get, set, documentRef, canvasNavigationRef } = editor

  // Undoing the layout ends the decision, or a later move of the user's would bring it back.
  editor.store.subscribe((state, before) => {
    if (state.pendingSmartLayout && state.document !== before.document && !isSmartLayoutPending(state)) set({ pendingSmartLayout: null })
  })

  // One transaction, so that a layout discarded at once leaves no undo step.
  const save = (document: CanvasDocument, transactionId: string) =>
    editor.saveDocument(document, recordedCanvasHistoryCommit('group.arrange', { transactionId }))

  return {
    requestSmartLayout: (smartLayoutScope) => set({ smartLayoutScope, smartLayoutConfirmOpen: true }),

    confirmSmartLayout() {
      const document = documentRef.current
      const scope = getSmartLayoutScope(get())
      const layout = createSmartCanvasLayout(document, scope)
      const transactionId = createId('history')
      if (layout.changed && !save(layout.document, transactionId)) return
      const pendingSmartLayout = layout.changed
        ? {
            transactionId,
            windows: readPlaces(document.windows, layout.movedWindowIds),
            groups: readPlaces(document.groups, layout.movedGroupIds),
            viewport: scope.kind === 'canvas' ? (canvasNavigationRef.current?.getViewport() ?? document.viewport) : undefined,
          }
        : null
      set({ smartLayoutConfirmOpen: false, pendingSmartLayout })
      // What was on the screen may be anywhere now.
      if (scope.kind === 'canvas') editor.fitCanvasToContent()
    },
    keepSmartLayout: () => set({ pendingSmartLayout: null }),
    discardSmartLayout() {
      const { pendingSmartLayout: pending } = get()
      if (!pending) return
      const document = documentRef.current
      const putBack = <Item extends CanvasPoint & { id: string }>(items: readonly Item[], places: ReadonlyMap<string, CanvasPoint>) =>
        items.map((item) => ({ ...item, ...places.get(item.id) }))
      const windows = putBack(document.windows, pending.windows)
      const groups = putBack(document.groups, pending.groups)
      if (!save({ ...document, windows, groups }, pending.transactionId)) return
      set({ pendingSmartLayout: null })
      if (!pending.viewport) return
      editor.stopViewportTravel()
      canvasNavigationRef.current?.navigateViewport(pending.viewport)
    },
  }
}

function getSmartLayoutScope(state: EditorState): SmartLayoutScope {
  return state.smartLayoutScope === 'canvas' ? { kind: 'canvas' } : { kind: 'selection', windowIds: getSelectedWindowIds(state) }
}

/** Whether there is anything to decide: the user may also have undone the layout. */
export function isSmartLayoutPending({ pendingSmartLayout, document }: EditorState): boolean {
  if (!pendingSmartLayout) return false
  return document.windows.some(({ id, x, y }) => {
    const place = pendingSmartLayout.windows.get(id)
    return place !== undefined && (place.x !== x || place.y !== y)
  })
}

function readPlaces(items: readonly (CanvasPoint & { id: string })[], movedIds: readonly string[]): Map<string, CanvasPoint> {
  const moved = new Set(movedIds)
  return new Map(items.filter(({ id }) => moved.has(id)).map(({ id, x, y }) => [id, { x, y }]))
}
