import { type PointerEvent, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasPoint } from '#canvas/canvas-point'
import './canvas-navigation.css'
import { MinimapNodes } from './minimap-nodes'
import {
  centerCanvasViewportFromMinimapPoint,
  createCanvasMinimapLayoutResolver,
  createCanvasMinimapProjectionResolver,
  getCanvasMinimapProjectionTransform,
  type MinimapNode,
  type MinimapProjection,
  projectCanvasViewport,
} from './minimap-projection'
import { MinimapWheel } from './minimap-wheel'
import type { NavigationLink } from './navigation-link'

/** In pixels; the drawing has the same coordinates. */
const SIZE: CanvasSize = { width: 196, height: 118 }
/** How long the map rests until its nodes are drawn sharply again. */
const SHARPEN_MS = 200

export interface CanvasMinimapProps {
  link: NavigationLink
  label: string
  nodes: readonly MinimapNode[]
  viewportSize: CanvasSize
  /** The nodes of a production; the others are faint. */
  scopeIds?: ReadonlySet<string> | undefined
  /** The pointer came to a script, or left it. */
  onScriptHover?: ((id: string, isHovered: boolean) => void) | undefined
}

/** A map of all nodes, and of the part of the canvas that is on the screen. Pressing it goes there. */
export function CanvasMinimap({ link, label, nodes, viewportSize: { width, height }, scopeIds, onScriptHover }: CanvasMinimapProps) {
  const box = useRef<HTMLButtonElement>(null)
  const nodeLayer = useRef<SVGSVGElement>(null)
  const resting = useRef<ReturnType<typeof setTimeout>>(undefined)
  const visiblePart = useRef<SVGRectElement>(null)
  const displayed = useRef<MinimapProjection>(undefined)
  /** While the pointer drags, the map stands still under it. */
  const frozen = useRef<MinimapProjection>(undefined)
  const hoveredScript = useRef<string>(undefined)

  const resolveProjection = useMemo(() => createCanvasMinimapProjectionResolver(nodes), [nodes])
  const resolveLayout = useMemo(() => createCanvasMinimapLayoutResolver(nodes), [nodes])
  // Drawn once for these nodes; while the canvas moves, the layer moves as a whole.
  const base = useMemo(() => resolveLayout(link.working, { width, height }, SIZE), [resolveLayout, link, width, height])

  const paint = useEffectEvent((viewport: CanvasViewport) => {
    const projection = frozen.current ?? resolveProjection(viewport, { width, height }, SIZE)
    displayed.current = projection
    const { x, y, scale } = getCanvasMinimapProjectionTransform(base, projection)
    moveNodes(`matrix(${scale}, 0, 0, ${scale}, ${x}, ${y})`)
    const visible = projectCanvasViewport(projection, viewport, { width, height })
    setAttribute(visiblePart.current, 'x', `${visible.left}`)
    setAttribute(visiblePart.current, 'y', `${visible.top}`)
    setAttribute(visiblePart.current, 'width', `${Math.max(1, visible.width)}`)
    setAttribute(visiblePart.current, 'height', `${Math.max(1, visible.height)}`)
  })
  useLayoutEffect(() => link.subscribe((viewport) => paint(viewport)), [link])
  useEffect(() => () => clearTimeout(resting.current), [])

  /** While it moves, the browser keeps the drawing as a picture, or thousands of nodes would be drawn anew in every frame. */
  function moveNodes(transform: string) {
    const layer = nodeLayer.current
    if (!layer || layer.style.transform === transform) return
    layer.style.transform = transform
    layer.style.willChange = 'transform'
    clearTimeout(resting.current)
    resting.current = setTimeout(() => layer.style.removeProperty('will-change'), SHARPEN_MS)
  }

  const turnWheel = useEffectEvent((wheel: MinimapWheel, event: WheelEvent) => {
    event.preventDefault()
    event.stopPropagation()
    const zoom = wheel.turn(event, link.working.zoom, { width, height })
    if (zoom !== undefined) link.previewZoom(zoom)
  })
  useEffect(() => {
    const element = box.current
    const wheel = new MinimapWheel()
    const listener = (event: WheelEvent) => turnWheel(wheel, event)
    element?.addEventListener('wheel', listener, { passive: false })
    return () => {
      element?.removeEventListener('wheel', listener)
      wheel.dispose()
    }
  }, [])

  function goTo(point: CanvasPoint) {
    const map = frozen.current ?? displayed.current ?? base
    link.preview((viewport) => centerCanvasViewportFromMinimapPoint(map, point, viewport, { width, height }))
  }

  function goToPointer(event: PointerEvent<HTMLElement>) {
    const corner = event.currentTarget.getBoundingClientRect()
    const { clientLeft, clientTop } = event.currentTarget
    goTo({ x: event.clientX - corner.left - clientLeft, y: event.clientY - corner.top - clientTop })
  }

  function endDrag() {
    frozen.current = undefined
    link.commit()
  }

  function hoverScript(id: string, isHovered: boolean) {
    if (!isHovered && hoveredScript.current !== id) return
    hoveredScript.current = isHovered ? id : undefined
    onScriptHover?.(id, isHovered)
  }
  const latestHover = useRef(hoverScript)
  useLayoutEffect(() => {
    latestHover.current = hoverScript
  })

  return (
    <button
      ref={box}
      type="button"
      aria-label={label}
      data-canvas-cover=""
      className="canvas-minimap"
      onPointerDown={(event) => {
        if (event.button !== 0) return
        frozen.current = displayed.current ?? base
        event.currentTarget.setPointerCapture(event.pointerId)
        goToPointer(event)
      }}
      onPointerMove={(event) => {
        if (event.currentTarget.hasPointerCapture(event.pointerId)) goToPointer(event)
      }}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onLostPointerCapture={endDrag}
      onBlur={endDrag}
      onPointerLeave={() => {
        if (hoveredScript.current !== undefined) hoverScript(hoveredScript.current, false)
      }}
      onClick={(event) => {
        // The pointer has done its part already. A click count of 0 is a press of Enter or Space.
        if (event.detail > 0) return
        goTo({ x: SIZE.width / 2, y: SIZE.height / 2 })
        link.commit()
      }}
    >
      <svg ref={nodeLayer} {...SIZE} aria-hidden className="canvas-minimap-nodes">
        <MinimapNodes rects={base.nodeRects} scopeIds={scopeIds} hoverScript={latestHover} />
      </svg>
      <svg {...SIZE} aria-hidden className="pointer-events-none absolute inset-0">
        <rect ref={visiblePart} rx={4} className="canvas-minimap-visible" />
      </svg>
    </button>
  )
}

function setAttribute(element: Element | null, name: string, value: string) {
  if (element && element.getAttribute(name) !== value) element.setAttribute(name, value)
}
