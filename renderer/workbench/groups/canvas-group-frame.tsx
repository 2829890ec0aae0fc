/*
 * Draws one group as a stack of separately placed layers: a bottom layer that takes the drag
 * press, an outline, and, when called for, a raised ground and an output port. The layers are
 * siblings and not nested, so each gets its own level from `placeGroupLayer`. Presses go out
 * through `onStartDrag` and `onStartConnection`; hovering is the only state kept here.
 */
import { memo, type PointerEvent, useState } from 'react'
import type { CanvasGroup } from '#schema/canvas/canvas-document'
import { classNames } from '../../foundation/controls'
import './canvas-groups.css'
import { placeGroupLayer } from './place-group-layer'

export interface CanvasGroupFrameProps {
  group: CanvasGroup
  /** The selected one. */
  active: boolean
  dragging: boolean
  /** Of the raised group: its ground then lies above the other nodes, at this level. */
  raisedBackdropZIndex?: number | undefined
  /** Of the outline. */
  visualZIndex: number
  /** Compositions can be fed from the group. */
  connectable: boolean
  productionScopeDimmed?: boolean
  isConnectingSource: boolean
  connectOutputLabel: string
  /**
   * Takes the id, so that one function can serve every group and `memo` is not defeated by a new
   * closure on each render.
   */
  onStartDrag: (groupId: string, event: PointerEvent) => void
  onStartConnection: (groupId: string) => void
}

/** A group's frame in the world layer, in several layers: the ground lies below the nodes, the outline above them. */
export const CanvasGroupFrame = memo(function CanvasGroupFrame(props: CanvasGroupFrameProps) {
  const { group, active, dragging, raisedBackdropZIndex, visualZIndex, connectable, isConnectingSource } = props
  const [isHovered, setHovered] = useState(false)
  // Tested against undefined, so that a level of 0 still counts as raised. The ground is then
  // drawn in a layer of its own instead of in the bottom one.
  const isRaised = raisedBackdropZIndex !== undefined
  const color = group.backgroundColor ?? 'gray'
  // Shared by the frame and the port's zone, which lies outside the frame. Without it on both, the
  // port of an unselected group would vanish as the pointer crossed over to it.
  const hover = { onPointerEnter: () => setHovered(true), onPointerLeave: () => setHovered(false) }
  const classes = classNames(
    'canvas-group-layer canvas-heavy-layer',
    (active || dragging) && 'is-active',
    dragging && 'is-dragging',
    props.productionScopeDimmed && 'is-production-scope-dimmed',
  )

  return (
    <>
      <div
        data-canvas-group={group.id}
        data-color={color}
        className={classNames(classes, 'canvas-group-frame')}
        style={placeGroupLayer(group, 0)}
        {...hover}
        onPointerDown={(event) => props.onStartDrag(group.id, event)}
      >
        {!isRaised && <div className="canvas-group-backdrop" />}
      </div>
      {isRaised && (
        <div
          data-color={color}
          className={classNames(classes, 'canvas-group-visual is-active')}
          style={placeGroupLayer(group, raisedBackdropZIndex)}
        >
          <div className="canvas-group-backdrop" />
        </div>
      )}
      <div data-color={color} className={classNames(classes, 'canvas-group-visual')} style={placeGroupLayer(group, visualZIndex)}>
        <div className="canvas-group-outline" />
        <div className="canvas-group-selection" />
        <CanvasGroupCornerDots />
      </div>
      {connectable && (
        <div
          className={classNames(classes, 'canvas-group-output')}
          style={placeGroupLayer(outputZoneOf(group), visualZIndex + 1)}
          {...hover}
        >
          <button
            type="button"
            tabIndex={-1}
            data-connection-output=""
            title={props.connectOutputLabel}
            aria-label={props.connectOutputLabel}
            className={classNames(
              'canvas-connection-port',
              (isHovered || active || isConnectingSource) && 'is-visible',
              isConnectingSource && 'is-connecting',
            )}
            onPointerDown={(event) => {
              // The press must not reach handlers further out, which could take it for the start
              // of another gesture.
              event.preventDefault()
              event.stopPropagation()
              props.onStartConnection(group.id)
            }}
            // A release on empty canvas gives the connection up.
            onPointerUp={(event) => event.stopPropagation()}
          />
        </div>
      )}
    </>
  )
})

/** Beside the middle of the right edge. */
function outputZoneOf({ x, y, width, height }: CanvasGroup) {
  // A group at x 100, y 200 that is 400 wide and 300 high gets a zone at x 500, y 306 (200 + 150 -
  // 44), which ends at 394 and so is centred on 350.
  return { x: x + width, y: y + height / 2 - 44, width: 44, height: 88 }
}

const CORNERS = ['top-left', 'top-right', 'bottom-right', 'bottom-left']

function CanvasGroupCornerDots() {
  return CORNERS.map((corner) => <span key={corner} className={`canvas-group-corner is-${corner}`} />)
}
