/*
 * Draws the frame around a loose selection in two layers: one at level 0 that holds the ground and
 * takes the drag press, and one at `visualZIndex` with the outline. The same bounds place both, so
 * they cannot drift apart.
 */
import type { PointerEvent } from 'react'
import type { CanvasBox } from '#schema/canvas/canvas-bounds'
import { classNames } from '../../foundation/controls'
import './canvas-groups.css'
import { placeGroupLayer } from './place-group-layer'

export interface CanvasLooseSelectionFrameProps {
  bounds: CanvasBox
  dragging: boolean
  /** Of the outline. */
  visualZIndex: number
  /**
   * Gets no id, as a loose selection has none.
   */
  onStartDrag: (event: PointerEvent) => void
}

/** Frames several selected nodes. It follows them at once, as it comes and goes with the selection. */
export function CanvasLooseSelectionFrame({ bounds, dragging, visualZIndex, onStartDrag }: CanvasLooseSelectionFrameProps) {
  // Marked as active throughout, as the frame stands for the selection itself.
  const classes = classNames('canvas-group-layer canvas-heavy-layer is-loose-selection is-active', dragging && 'is-dragging')
  return (
    <>
      <div
        data-canvas-loose-selection=""
        className={classNames(classes, 'canvas-group-frame')}
        style={placeGroupLayer(bounds, 0)}
        onPointerDown={onStartDrag}
      >
        <div className="canvas-group-backdrop" />
      </div>
      <div className={classNames(classes, 'canvas-group-visual')} style={placeGroupLayer(bounds, visualZIndex)}>
        <div className="canvas-group-outline" />
      </div>
    </>
  )
}
