import { useEffect } from 'react'
import { useCanvasEditor } from '../workbench/editor/editor-context'

/** Each moving light is a layer, and a node that passes over many of them has them put together anew for every frame. */
export function useStillProgressWhileDragging() {
  const { store, containerRef } = useCanvasEditor()
  useEffect(
    () =>
      store.subscribe(({ activeWindowGesture, draggingGroupId, looseSelectionDragging }) => {
        containerRef.current?.toggleAttribute(
          'data-dragging-nodes',
          Boolean(activeWindowGesture || draggingGroupId || looseSelectionDragging),
        )
      }),
    [store, containerRef],
  )
}
