/*
 * Draws one node at its place on the canvas and turns pointer and keyboard events on it into calls
 * to its owner. Position, size, selection and the state of the connection come in as props; the
 * component itself keeps just hover, focus and a short-lived flag for a connection that has just
 * ended. Dragging and resizing go through useWindowGesture, the ports through useConnectionPorts
 * and the refusal text through useConnectionHint. While a connection is drawn that neither leaves
 * this node nor ends at it, a release or Enter completes it here; otherwise Enter selects the node
 * first and activates it once it is selected.
 */
import { type ComponentProps, type KeyboardEvent, type MouseEvent, type PointerEvent, type ReactNode, useRef, useState } from 'react'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { CanvasPoint } from './canvas-point'
import './canvas-window-frame.css'
import { type ConnectionDirection, ConnectionPorts } from './connection-ports'
import type { ResizeConstraint } from './constrain-resize-size'
import { isInteractiveControl } from './is-interactive-control'
import { ResizeHandle } from './resize-handle'
import { isZoneOverNode } from './uncover-below-zones'
import { useConnectionHint } from './use-connection-hint'
import { useConnectionPorts } from './use-connection-ports'
import { useWindowGesture } from './use-window-gesture'
import type { WindowGestureKind } from './window-gesture'

/** What the connection that is being drawn may do with the node under the pointer. */
export type ConnectionTargetState = 'allowed' | 'invalid' | 'system-only'

export interface CanvasWindowFrameProps extends Omit<ComponentProps<'section'>, 'onSelect'> {
  window: CanvasWindow
  /** Used instead of the node's own. */
  displayZIndex?: number | undefined
  selected?: boolean | undefined
  /**
   * A function and not a number, so that handlers read the zoom at the moment of the event.
   */
  getZoom: () => number
  frameTitle?: ReactNode
  labels?: { connectInput: string; connectOutput: string } | undefined
  onSelect: (id: string) => void
  onBringToFront: (id: string) => void
  onMove: (id: string, position: CanvasPoint) => void
  onResize: (id: string, size: CanvasSize, position: CanvasPoint) => void
  resizeConstraint?: ResizeConstraint | undefined
  onActivate?: ((id: string) => void) | undefined
  onStartConnection: (id: string, direction: ConnectionDirection) => void
  onCompleteConnection: (id: string) => void
  onGestureStart?: ((id: string, kind: WindowGestureKind) => void) | undefined
  onGestureEnd?: ((id: string, kind: WindowGestureKind) => void) | undefined
  /**
   * May be told false without a true before it: entering skips zones that lie over the node,
   * leaving does not.
   */
  onHoverChange?: ((id: string, isHovered: boolean) => void) | undefined
  renderControls?: boolean | undefined
  /**
   * Follows renderControls when left out, so hiding the controls hides the ports as well.
   */
  renderConnectionControls?: boolean | undefined
  canConnectInput?: boolean | undefined
  canConnectOutput?: boolean | undefined
  isConnecting?: boolean | undefined
  /** The connection that is being drawn leaves this node, or ends at it. */
  isConnectingFrom?: boolean | undefined
  isConnectingTo?: boolean | undefined
  connectionTargetState?: ConnectionTargetState | undefined
  connectionTargetMessage?: string | undefined
}

const DEFAULT_LABELS = { connectInput: 'Connect into this node', connectOutput: 'Start connection from this node' }
/**
 * Defaults live outside the component so that each render gets the same objects.
 */
const FREE: ResizeConstraint = { mode: 'free' }

/** A node's place on the canvas, with everything around its card that the pointer can take hold of. */
export function CanvasWindowFrame({
  window: node,
  displayZIndex,
  selected = false,
  getZoom,
  frameTitle,
  children,
  labels = DEFAULT_LABELS,
  onSelect,
  onBringToFront,
  onMove,
  onResize,
  resizeConstraint = FREE,
  onActivate,
  onStartConnection,
  onCompleteConnection,
  onGestureStart,
  onGestureEnd,
  onHoverChange,
  renderControls = true,
  renderConnectionControls = renderControls,
  canConnectInput = true,
  canConnectOutput = true,
  isConnecting = false,
  isConnectingFrom = false,
  isConnectingTo = false,
  connectionTargetState,
  connectionTargetMessage,
  className,
  style,
  ...rest
}: CanvasWindowFrameProps) {
  const { id } = node
  const { gesture, kind } = useWindowGesture({ window: node, resizeConstraint, getZoom, onMove, onResize, onGestureStart, onGestureEnd })
  const ports = useConnectionPorts()
  const [isHovered, setHovered] = useState(false)
  /** Only while a connection is drawn. */
  const [isFocused, setFocused] = useState(false)
  // A ref, because the click can follow the release before a new render, and its handler must
  // already see the change.
  const hasJustConnected = useRef(false)
  const canTakeConnection = isConnecting && !isConnectingFrom && !isConnectingTo
  const isTarget = canTakeConnection && (isHovered || isFocused)
  // A message given without a state counts as a refusal too; only 'allowed' silences it.
  const refusal = connectionTargetState === 'allowed' ? undefined : connectionTargetMessage
  const { hint, showRefusal } = useConnectionHint({ isConnecting, isTarget, refusal })
  // Hover is worth following when ports are shown, a connection looks for its target, or the owner
  // asked to hear of it.
  const followsHover = renderConnectionControls || isConnecting || onHoverChange !== undefined

  function select() {
    onSelect(id)
    onBringToFront(id)
  }

  // Selects by itself, since content may have kept the pointerdown from the section. In an
  // ordinary drag both run, so onSelect and onBringToFront must bear being called twice for one
  // press.
  function startGesture(next: WindowGestureKind, event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
    select()
    gesture.start(next, event.nativeEvent)
  }

  function enter(event: PointerEvent<HTMLElement>) {
    // The section's own handlers replace those spread from rest, so the caller's is called by
    // hand, here and in the handlers below.
    rest.onPointerEnter?.(event)
    if (!followsHover || isZoneOverNode(event)) return
    if (renderConnectionControls) ports.follow(event, node, getZoom())
    if (renderConnectionControls || isConnecting) setHovered(true)
    onHoverChange?.(id, true)
  }

  function leave(event: PointerEvent<HTMLElement>) {
    rest.onPointerLeave?.(event)
    // Cleared before the check below: if the ports were hidden while the pointer was inside, an
    // old hover would otherwise show them again later.
    setHovered(false)
    if (!followsHover) return
    // isHovered is still the value of the last render here, so the call above doesn't hide that
    // the node was hovered.
    if (renderConnectionControls && !isConnecting && isHovered) ports.springBack(event, node)
    onHoverChange?.(id, false)
  }

  /** Comes before the content, where players keep the pointer for themselves. */
  function release(event: PointerEvent<HTMLElement>) {
    if (!canTakeConnection) return
    // Stopped in the capture phase, the event doesn't reach the content's own pointerup handlers.
    event.stopPropagation()
    hasJustConnected.current = true
    // The click of this release, if there is one, comes before any timer.
    setTimeout(() => (hasJustConnected.current = false))
    showRefusal()
    // Called for a refused target as well; the frame only shows the reason and leaves the decision
    // to the owner.
    onCompleteConnection(id)
  }

  function activate(event: MouseEvent<HTMLElement>) {
    rest.onDoubleClick?.(event)
    // A double click on a control in the content belongs to that control and doesn't activate the
    // node.
    if (isInteractiveControl(event.target)) return
    event.preventDefault()
    event.stopPropagation()
    select()
    onActivate?.(id)
  }

  function press(event: KeyboardEvent<HTMLElement>) {
    rest.onKeyDown?.(event)
    // A held key must not complete or activate again and again, and Enter in a field or button
    // inside the node keeps its own meaning.
    if (event.key !== 'Enter' || event.repeat || event.target !== event.currentTarget) return
    event.preventDefault()
    if (canTakeConnection) {
      showRefusal()
      onCompleteConnection(id)
    } else if (selected) onActivate?.(id)
    else select()
  }

  const classes = [
    'canvas-node',
    selected && 'is-selected',
    kind === 'drag' && 'is-dragging',
    kind === 'resize' && 'is-resizing',
    isTarget && 'is-connection-target',
    isTarget && connectionTargetState && `is-connection-target-${connectionTargetState}`,
    className,
  ]
  // Order matters: rest comes first so that the frame's attributes win, and the caller's style
  // comes before the place and size. A node at x 200, y 0 gets translate(200px, 0px) whatever
  // transform the caller passed.
  return (
    <section
      {...rest}
      data-canvas-window=""
      data-node-id={id}
      className={classes.filter(Boolean).join(' ')}
      style={{
        ...style,
        transform: `translate(${node.x}px, ${node.y}px)`,
        width: node.width,
        height: node.height,
        zIndex: displayZIndex ?? node.zIndex,
      }}
      onPointerDown={(event) => {
        rest.onPointerDown?.(event)
        select()
      }}
      onPointerEnter={enter}
      onPointerMove={(event) => {
        rest.onPointerMove?.(event)
        if (renderConnectionControls) ports.follow(event, node, getZoom())
      }}
      onPointerLeave={leave}
      onPointerUpCapture={release}
      // The click that ends a connection is not one for the content.
      onClickCapture={(event) => hasJustConnected.current && event.stopPropagation()}
      onDoubleClick={activate}
      onKeyDown={press}
      onFocus={(event) => {
        rest.onFocus?.(event)
        // React's focus events bubble, so focus on a control inside the node makes it a target
        // too. A leftover true after the connection does no harm, as isTarget also asks for
        // canTakeConnection.
        if (isConnecting) setFocused(true)
      }}
      onBlur={(event) => {
        rest.onBlur?.(event)
        setFocused(false)
      }}
    >
      {frameTitle != null && <div className="canvas-node-title">{frameTitle}</div>}
      <div
        className="canvas-node-surface"
        onMouseDown={(event) => {
          // A press on a control starts no drag, so buttons and fields in the content stay usable.
          if (!isInteractiveControl(event.target)) startGesture('drag', event)
        }}
      >
        <div className="canvas-node-content" data-window-content="">
          {children}
        </div>
        {renderControls && resizeConstraint.mode !== 'none' && (
          <ResizeHandle corner="bottom-right" onStart={(event) => startGesture('resize', event)} />
        )}
      </div>
      {renderConnectionControls && (
        <ConnectionPorts
          windowId={id}
          labels={labels}
          canConnectInput={canConnectInput}
          canConnectOutput={canConnectOutput}
          isConnecting={isConnecting}
          isConnectingFrom={isConnectingFrom}
          isConnectingTo={isConnectingTo}
          hoveredSide={isHovered ? ports.activeSide : undefined}
          reboundingSide={ports.reboundingSide}
          onStartConnection={onStartConnection}
        />
      )}
      {hint && (
        <div className="connection-rejection-hint" role="status" aria-live="polite">
          {hint}
        </div>
      )}
    </section>
  )
}
