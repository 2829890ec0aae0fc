/*
 * Draws one connection as a curve between two anchors, with a wider role for the pointer than the
 * visible line: a separate hit path selects it, and a button at its middle deletes it. Only being
 * pointed at is kept here; selection, relation and dimming come from the owner. The running light
 * goes through a portal into another element, so it can be layered apart from the curve.
 */
import { memo, useState } from 'react'
import { createPortal } from 'react-dom'
import { Scissors } from 'lucide-react'
import { ConnectionFlow } from './connection-flow'
import { getConnectionGeometry } from './connection-geometry'

export interface ConnectionEdgeProps {
  id: string
  /** The anchors of its nodes, as plain numbers: only connections that moved are drawn anew. */
  startX: number
  startY: number
  endX: number
  endY: number
  isActive: boolean
  isRelated: boolean
  isDimmed: boolean
  isDeletable: boolean
  /** Where the running light is drawn. */
  lights: Element | null
  /**
   * Decides only about a light that is due to hovering; active and related connections have theirs
   * regardless.
   */
  flowAnimationsEnabled: boolean
  edgeInteractionsEnabled: boolean
  deleteLabel: string
  onSelect: (id: string) => void
  onDelete: (id: string) => void
}

/**
 * The control is centred on the curve: with the middle at x 500 it starts at 484.
 */
const DELETE_SIZE = 32

/**
 * memo compares props one by one, so onSelect and onDelete must stay the same functions for
 * unmoved connections to be skipped.
 */
export const ConnectionEdge = memo(function ConnectionEdge(props: ConnectionEdgeProps) {
  const { id, isActive, isRelated, lights } = props
  const [isPointedAt, setPointedAt] = useState(false)
  const geometry = getConnectionGeometry({ x: props.startX, y: props.startY }, { x: props.endX, y: props.endY })
  const isInteractive = props.edgeInteractionsEnabled || isActive
  // isPointedAt may outlast the permission to interact, so it counts only together with it. The
  // delete button sits in the same group, so moving onto it doesn't end the hover.
  const isHovered = isInteractive && isPointedAt
  const isEmphasised = isActive || isRelated || isHovered
  const classes = ['connection-path', isActive && 'is-active', isEmphasised && 'is-related']
  const { path, midPoint } = geometry
  const groupClass = props.isDimmed ? 'connection-group is-production-scope-dimmed' : 'connection-group'

  return (
    <g
      className={groupClass}
      data-connection-id={id}
      onPointerEnter={isInteractive ? () => setPointedAt(true) : undefined}
      onPointerLeave={() => setPointedAt(false)}
    >
      {isInteractive && (
        <path
          className="connection-hit-path"
          d={path}
          onPointerDown={(event) => {
            event.preventDefault()
            event.stopPropagation()
            props.onSelect(id)
          }}
        />
      )}
      <path className={classes.filter(Boolean).join(' ')} d={path} />
      {lights &&
        isEmphasised &&
        (props.flowAnimationsEnabled || isActive || isRelated) &&
        createPortal(
          <g className={groupClass}>
            <ConnectionFlow id={id} geometry={geometry} />
          </g>,
          lights,
        )}
      {props.isDeletable && (isActive || isHovered) && (
        <foreignObject
          className="connection-delete-control is-visible"
          x={midPoint.x - DELETE_SIZE / 2}
          y={midPoint.y - DELETE_SIZE / 2}
          width={DELETE_SIZE}
          height={DELETE_SIZE}
        >
          <button
            type="button"
            title={props.deleteLabel}
            aria-label={props.deleteLabel}
            onPointerDown={(event) => event.stopPropagation()}
            onClick={(event) => {
              // Keeps the click from handlers further up, as the pointerdown before it.
              event.stopPropagation()
              props.onDelete(id)
            }}
          >
            <Scissors />
          </button>
        </foreignObject>
      )}
    </g>
  )
})
