import type { DragEvent, PointerEvent } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasWindow } from '#schema/canvas/canvas-document'

/** Moves the viewport, and answers the pointer on the canvas itself. */
export interface CanvasViewportInteractions {
  /** About the middle of the canvas. */
  setZoom: (zoom: number) => void
  fitCanvasToContent: () => void
  /** Once the node and its panel are laid out. */
  focusWindow: (windowId: string) => void
  bringToFront: (windowId: string) => void

  deselectCanvas: () => void
  /** Selects the group instead when the nodes are exactly its members, unless told not to. */
  selectWindowsByIds: (windowIds: readonly string[], options?: { selectMatchingGroup?: boolean }) => void
  handleBlankPointerDown: (event: PointerEvent<HTMLDivElement>) => void
  handlePointerMove: (event: PointerEvent<HTMLDivElement>) => void

  handleCanvasDragOver: (event: DragEvent<HTMLElement>) => void
  handleCanvasDrop: (event: DragEvent<HTMLElement>, position?: CanvasPoint) => void
  handleWorldAssetDropOnWindow: (event: DragEvent<HTMLElement>, target: CanvasWindow) => void
}
