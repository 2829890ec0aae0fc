/*
 * Renders the canvas's layers and connects them to a CanvasNavigator, which moves them outside
 * React's rendering. Wheel and pointer events go to the navigator, which draws the moves and calls
 * onViewportChange for a finished gesture; the owner's new viewport comes back as a prop and is
 * compared in reconcile. The layout effects run in the order in which they stand: the layers are
 * mounted and the owner's props set before reconcile uses them. In pan mode a primary press is
 * caught before the content sees it, and in other modes presses reach the nodes.
 */
import {
  type DragEventHandler,
  type MouseEventHandler,
  type PointerEvent,
  type PointerEventHandler,
  type ReactNode,
  type Ref,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import { getCanvasGridStyle } from './canvas-grid'
import { type CanvasNavigation, CanvasNavigator } from './canvas-navigator'
import { followWheel } from './follow-wheel'
import './infinite-canvas.css'
import { isInteractiveControl } from './is-interactive-control'
import { createReachMovedContent } from './reach-moved-content'
import { uncoverBelowZones } from './uncover-below-zones'
import { ViewportLayers, worldTransform } from './viewport-layers'
import { isInBlockingLayer, WHEEL_SURFACE } from './wheel-routing'

export interface InfiniteCanvasProps {
  /** Receives the surface's root, which the owner measures. */
  containerRef: RefObject<HTMLDivElement | null>
  /** The stored viewport. */
  viewport: CanvasViewport
  navigationRef?: Ref<CanvasNavigation>
  /** Called once for each finished gesture. */
  onViewportChange: (viewport: CanvasViewport) => void
  onNavigationActiveChange?: (isActive: boolean) => void
  /** Not called while the pointer drags the canvas. */
  onPointerMove: PointerEventHandler<HTMLDivElement>
  onContextMenu?: MouseEventHandler<HTMLDivElement>
  onDoubleClick?: MouseEventHandler<HTMLDivElement>
  onDragOver?: DragEventHandler<HTMLDivElement>
  onDrop?: DragEventHandler<HTMLDivElement>
  onCanvasDeselect?: () => void
  /** A primary press beside all nodes, outside pan mode. */
  onBlankPointerDown?: PointerEventHandler<HTMLDivElement>
  onBlankPointerUp?: PointerEventHandler<HTMLDivElement>
  /** In "pan" mode the primary button drags the canvas, wherever it is pressed. */
  interactionMode?: string
  /** Panels elsewhere on the page that carry the same id pass their wheel on to the canvas. */
  wheelSurfaceId?: string
  /** The plain wheel zooms. */
  wheelGesturesInverted?: boolean
  /** Moves that come from outside are animated. */
  focusTransitioning?: boolean
  /** The heavy layers are hidden for a moment. */
  focusTransitionSettling?: boolean
  /** Laid out in world units. */
  children?: ReactNode
}

export function InfiniteCanvas(props: InfiniteCanvasProps) {
  const { containerRef, viewport, interactionMode = 'pan', wheelSurfaceId, wheelGesturesInverted = false } = props
  const { focusTransitioning = false, focusTransitionSettling = false, onViewportChange, onNavigationActiveChange } = props
  // The count has no meaning of its own. A new value renders again and runs reconcile even if the
  // owner's viewport has stayed the same.
  const [requests, requestRender] = useReducer((count: number) => count + 1, 0)
  const owner = { focusTransitioning, onViewportChange, onNavigationActiveChange, requestRender }
  // Made once and kept for the component's life. The constructor sees only the first owner; later
  // ones arrive through setOwner.
  const [navigator] = useState(() => new CanvasNavigator(viewport, owner))
  const [reachMovedContent] = useState(() => createReachMovedContent(navigator))
  // Kept from the first render, so that React finds the same styles each time and doesn't write an
  // older viewport over what the navigator has drawn since.
  const [firstStyles] = useState(() => ({ grid: getCanvasGridStyle(viewport), world: { transform: worldTransform(viewport) } }))
  const { x, y, zoom } = viewport
  const gridRef = useRef<HTMLDivElement>(null)
  const worldRef = useRef<HTMLDivElement>(null)
  const lensRef = useRef<HTMLDivElement>(null)
  const contentRef = useRef<HTMLDivElement>(null)
  useImperativeHandle(props.navigationRef, () => navigator, [navigator])

  // Needs the elements that the refs hold after the first commit. What mount returns becomes the
  // effect's cleanup.
  useLayoutEffect(() => {
    const [root, grid, world, lens, content] = [containerRef, gridRef, worldRef, lensRef, contentRef].map((ref) => ref.current)
    if (root && grid && world && lens && content) return navigator.mount(new ViewportLayers({ root, grid, world, lens, content }))
  }, [navigator, containerRef])
  // Without a dependency list this runs after each render, so the navigator calls the current
  // callbacks and reconcile below already meets this render's focusTransitioning.
  useLayoutEffect(() => navigator.setOwner(owner))
  // Depends on the three numbers, not on the object: an owner that passes a new object with equal
  // values sets nothing off.
  useLayoutEffect(() => navigator.reconcile({ x, y, zoom }), [navigator, x, y, zoom, requests])
  useLayoutEffect(
    () => (containerRef.current ? followWheel(containerRef.current, navigator, { wheelSurfaceId, wheelGesturesInverted }) : undefined),
    [navigator, containerRef, wheelSurfaceId, wheelGesturesInverted],
  )
  useLayoutEffect(() => followPointer(navigator), [navigator])

  const isPanMode = interactionMode === 'pan'
  const classes = ['canvas-shell', isPanMode && 'is-pan-mode', focusTransitioning && 'is-focus-transitioning']

  // Runs in the capture phase, so stopPropagation keeps a press that the navigator takes from
  // nodes and from onPointerDown below. Deselecting comes first and happens even if the navigator
  // declines the press, which then goes on to the content.
  function startPan(event: PointerEvent<HTMLDivElement>) {
    if (event.button !== 0 || !isOnSurface(event)) return
    props.onCanvasDeselect?.()
    if (!navigator.pressPointer(event.pointerId, { x: event.clientX, y: event.clientY })) return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      ref={containerRef}
      data-infinite-canvas-root=""
      {...{ [WHEEL_SURFACE]: wheelSurfaceId }}
      className={[...classes, focusTransitionSettling && 'is-focus-transition-settling'].filter(Boolean).join(' ')}
      onPointerDownCapture={isPanMode ? startPan : reachMovedContent}
      onMouseDownCapture={isPanMode ? undefined : reachMovedContent}
      onPointerUpCapture={isPanMode ? undefined : reachMovedContent}
      onPointerMoveCapture={uncoverBelowZones}
      onPointerDown={(event) => {
        // The button is checked here, as a press with another button also arrives as pointerdown.
        if (!isPanMode && event.button === 0 && isBlank(event)) props.onBlankPointerDown?.(event)
      }}
      onPointerUp={(event) => {
        // Unlike the press, a release is reported in each mode and for each button.
        if (isBlank(event)) props.onBlankPointerUp?.(event)
      }}
      onPointerMove={(event) => {
        if (!navigator.isPanning) props.onPointerMove(event)
      }}
      onMouseUpCapture={(event) => {
        // On Linux the middle button pastes, which nobody expects of a canvas.
        if (event.button === 1 && !isInteractiveControl(event.target)) event.preventDefault()
      }}
      onContextMenu={props.onContextMenu}
      onDoubleClick={props.onDoubleClick}
      onDragOver={props.onDragOver}
      onDrop={props.onDrop}
    >
      <div ref={gridRef} className="canvas-grid" style={firstStyles.grid} />
      <div ref={worldRef} className="canvas-world" style={firstStyles.world}>
        <div ref={lensRef} className="canvas-lens">
          <div ref={contentRef} className="canvas-lens-content">
            {props.children}
          </div>
        </div>
      </div>
    </div>
  )
}

/** React also reports what happens in menus and dialogs that the content opens elsewhere on the page. */
function isOnSurface({ target, currentTarget }: PointerEvent<HTMLDivElement>): boolean {
  // The check asks the DOM tree, in which a portal's elements lie outside the root although their
  // events bubble here through React. Blocking layers inside the root are left out as well.
  return target instanceof Element && currentTarget.contains(target) && !isInBlockingLayer(target)
}

/**
 * The cast holds because isOnSurface has already made sure that the target is an Element.
 */
const isBlank = (event: PointerEvent<HTMLDivElement>) => isOnSurface(event) && !(event.target as Element).closest('[data-canvas-window]')

/** The pointer may leave the surface and the window while it drags the canvas. */
function followPointer(navigator: CanvasNavigator): () => void {
  const move = (event: globalThis.PointerEvent) => navigator.movePointer(event.pointerId, { x: event.clientX, y: event.clientY })
  const release = (event: globalThis.PointerEvent) => navigator.releasePointer(event.pointerId)
  const interrupt = () => navigator.interrupt()
  // One pointer can be released twice, since a captured pointer sends lostpointercapture after
  // pointerup. releasePointer has to bear the repeated call.
  const releases = ['pointerup', 'pointercancel', 'lostpointercapture'] as const
  window.addEventListener('pointermove', move)
  for (const name of releases) window.addEventListener(name, release)
  window.addEventListener('blur', interrupt)
  return () => {
    window.removeEventListener('pointermove', move)
    for (const name of releases) window.removeEventListener(name, release)
    window.removeEventListener('blur', interrupt)
  }
}
