import { memo, useCallback, useMemo, useRef, useState } from 'react'
import { CanvasConnections, type CanvasNavigation, type CanvasPoint, CanvasWindowFrame, InfiniteCanvas } from '#canvas/index'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { createCanvasRenderPlan } from '../../renderer/workbench/viewport/canvas-render-plan'
import { connections, group, windows as initialWindows, ZOOM } from './content'

const nothing = () => {}

interface NodeProps {
  window: CanvasWindow
  selected: boolean
  className: string
  renderConnectionControls: boolean
  getZoom: () => number
  onMove: (id: string, position: CanvasPoint) => void
  onGestureStart: () => void
  onGestureEnd: () => void
}

const Node = memo(function Node({ window, ...rest }: NodeProps) {
  return (
    <CanvasWindowFrame
      {...rest}
      window={window}
      frameTitle={<b>{window.title}</b>}
      onSelect={nothing}
      onBringToFront={nothing}
      onResize={nothing}
      onStartConnection={nothing}
      onCompleteConnection={nothing}
    >
      <img src={String(window.data.picture)} alt="" draggable={false} />
    </CanvasWindowFrame>
  )
})

/** The surface as the studio uses it: every step of a drag is a new document, and the render plan says what is drawn. */
export function OwnSurface({ isGroupSelected }: { isGroupSelected: boolean }) {
  const containerRef = useRef<HTMLDivElement>(null)
  const navigationRef = useRef<CanvasNavigation>(null)
  const [viewport, setViewport] = useState({ x: 40, y: 40, zoom: ZOOM })
  const [windows, setWindows] = useState(initialWindows)
  const [isDragging, setDragging] = useState(false)
  const plan = useMemo(() => {
    const viewportSize = { width: window.innerWidth, height: window.innerHeight }
    return createCanvasRenderPlan({ windows, connections, groups: [], viewport, viewportSize })
  }, [windows, viewport])
  const getZoom = useCallback(() => navigationRef.current?.getViewport().zoom ?? 1, [])
  const start = useCallback(() => setDragging(true), [])
  const end = useCallback(() => setDragging(false), [])
  const move = useCallback(
    (id: string, { x, y }: CanvasPoint) =>
      setWindows((current) => {
        const held = current.find((window) => window.id === id)
        if (!held) return current
        const [dx, dy] = [x - held.x, y - held.y]
        const isMoving = (window: CanvasWindow) => window === held || (isGroupSelected && group.has(window.id))
        return current.map((window) => (isMoving(window) ? { ...window, x: window.x + dx, y: window.y + dy } : window))
      }),
    [isGroupSelected],
  )
  return (
    <InfiniteCanvas
      containerRef={containerRef}
      navigationRef={navigationRef}
      viewport={viewport}
      onViewportChange={setViewport}
      onPointerMove={nothing}
      interactionMode="select"
    >
      <CanvasConnections
        windows={windows}
        connections={plan.connections}
        connectingFromWindowId={null}
        draftPoint={null}
        selectedConnectionId={null}
        onSelectConnection={nothing}
      />
      {windows.map((window) => {
        const isSelected = isGroupSelected && group.has(window.id)
        return (
          <Node
            key={window.id}
            window={window}
            selected={isSelected}
            className={isSelected && isDragging ? 'is-group-dragging' : ''}
            renderConnectionControls={plan.visibleWindowIds.has(window.id)}
            getZoom={getZoom}
            onMove={move}
            onGestureStart={start}
            onGestureEnd={end}
          />
        )
      })}
    </InfiniteCanvas>
  )
}
