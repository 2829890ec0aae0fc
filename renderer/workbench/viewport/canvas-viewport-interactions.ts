import type { DragEvent } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasWindow } from '#schema/canvas/canvas-document'

/** Moves the viewport, and takes what is dropped on the canvas. */
export interface CanvasViewportInteractions {
  /** About the middle of the canvas. */
  setZoom: (zoom: number) => void
  fitCanvasToContent: () => void
  /** Once the node and its panel are laid out. */
  focusWindow: (windowId: string) => void

  handleCanvasDragOver: (event: DragEvent<HTMLElement>) => void
  handleCanvasDrop: (event: DragEvent<HTMLElement>, position?: CanvasPoint) => void
  handleWorldAssetDropOnWindow: (event: DragEvent<HTMLElement>, target: CanvasWindow) => void
}
