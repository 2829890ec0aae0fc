import { memo, type PointerEvent, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react'
import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import type { CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasPoint } from '#canvas/canvas-point'
import { getWorkbenchNodeDefinition } from '../node-types/node-definitions'
import './canvas-navigation.css'
import {
  centerCanvasViewportFromMinimapPoint,
  createCanvasMinimapLayoutResolver,
  createCanvasMinimapProjectionResolver,
  getCanvasMinimapProjectionTransform,
  type MinimapLayout,
  type MinimapNode,
  type MinimapProjection,
  projectCanvasViewport,
} from './minimap-projection'
import { MinimapWheel } from './minimap-wheel'
import type { NavigationLink } from './navigation-link'

/** In pixels; the drawing has the same coordinates. */
const SIZE: CanvasSize = { width: 196, height: 118 }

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
  const nodeLayer = useRef<SVGGElement>(null)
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
    setAttribute(nodeLayer.current, 'transform', `matrix(${scale} 0 0 ${scale} ${x} ${y})`)
    const visible = projectCanvasViewport(projection, viewport, { width, height })
    setAttribute(visiblePart.current, 'x', `${visible.left}`)
    setAttribute(visiblePart.current, 'y', `${visible.top}`)
    setAttribute(visiblePart.current, 'width', `${Math.max(1, visible.width)}`)
    setAttribute(visiblePart.current, 'height', `${Math.max(1, visible.height)}`)
  })
  useLayoutEffect(() => link.subscribe((viewport) => paint(viewport)), [link])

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
      <svg {...SIZE} aria-hidden>
        <g ref={nodeLayer}>
          <MinimapNodes rects={base.nodeRects} scopeIds={scopeIds} hover={latestHover} />
        </g>
        <rect ref={visiblePart} rx={4} className="canvas-minimap-visible" />
      </svg>
    </button>
  )
}

interface MinimapNodesProps {
  rects: MinimapLayout['nodeRects']
  scopeIds: ReadonlySet<string> | undefined
  hover: { current: (id: string, isHovered: boolean) => void }
}

const OUT_OF_SCOPE_OPACITY = 0.08

/** Neighbours differ a little, so that they don't run together. */
const opacityOf = (type: string, index: number) => (type === 'script' ? 1 : 0.42 + (index % 3) * 0.12)

const MinimapNodes = memo(function MinimapNodes({ rects, scopeIds, hover }: MinimapNodesProps) {
  return rects.map(({ id, type, left, top, width, height }, index) => (
    <rect
      key={id}
      x={left}
      y={top}
      width={width}
      height={height}
      rx={Math.min(width, height) * 0.05}
      fill={getWorkbenchNodeDefinition(type)?.ink ?? 'var(--fg-secondary)'}
      opacity={scopeIds && !scopeIds.has(id) ? OUT_OF_SCOPE_OPACITY : opacityOf(type, index)}
      {...(type === 'script' && {
        onPointerEnter: () => hover.current(id, true),
        onPointerLeave: () => hover.current(id, false),
      })}
    />
  ))
})

function setAttribute(element: Element | null, name: string, value: string) {
  if (element && element.getAttribute(name) !== value) element.setAttribute(name, value)
}
