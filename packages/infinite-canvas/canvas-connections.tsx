import { useCallback, useEffect, useState } from 'react'
import type { CanvasConnection, CanvasWindow } from '#schema/canvas/canvas-document'
import { indexWindows } from '#schema/canvas/canvas-index'
import './canvas-connections.css'
import type { CanvasPoint } from './canvas-point'
import { ConnectionEdge } from './connection-edge'
import { sourceAnchorOf, targetAnchorOf } from './connection-geometry'
import { restLights } from './connection-lights'
import { DraftConnection } from './draft-connection'
import { useLatest } from './use-latest'

export interface CanvasConnectionsProps {
  windows: readonly CanvasWindow[]
  connections: readonly CanvasConnection[]
  /** The node that the connection being drawn leaves, or the one that it enters. */
  connectingFromWindowId: string | null
  connectingToWindowId?: string | null
  draftStartPoint?: CanvasPoint | null
  /** The pointer, in world units. */
  draftPoint: CanvasPoint | null
  selectedConnectionId: string | null
  selectedWindowId?: string | null
  /** Without it all can be deleted. */
  deletableConnectionIds?: ReadonlySet<string> | null
  /** Connections that leave this set are dimmed. */
  highlightedWindowIds?: ReadonlySet<string> | null
  /** Light runs along a connection that is merely pointed at. */
  flowAnimationsEnabled?: boolean
  /** Something lies over the whole canvas, so nobody sees the lights. */
  isCovered?: boolean
  edgeInteractionsEnabled?: boolean
  /** Strokes keep their width on the screen. */
  screenStableStrokes?: boolean
  onSelectConnection: (id: string) => void
  onDeleteConnection?: (id: string) => void
  labels?: { deleteConnection: string }
}

/** Draws the connections in the world layer. Which there are, and which is chosen, is the owner's matter. */
export function CanvasConnections({
  windows,
  connections,
  connectingFromWindowId,
  connectingToWindowId = null,
  draftStartPoint = null,
  draftPoint,
  selectedConnectionId,
  selectedWindowId = null,
  deletableConnectionIds = null,
  highlightedWindowIds = null,
  flowAnimationsEnabled = true,
  isCovered = false,
  edgeInteractionsEnabled = true,
  screenStableStrokes = false,
  onSelectConnection,
  onDeleteConnection,
  labels = { deleteConnection: 'Delete connection' },
}: CanvasConnectionsProps) {
  const windowsById = indexWindows(windows)
  const callbacks = useLatest({ onSelectConnection, onDeleteConnection })
  const select = useCallback((id: string) => callbacks.current.onSelectConnection(id), [callbacks])
  const remove = useCallback((id: string) => callbacks.current.onDeleteConnection?.(id), [callbacks])
  const [lights, setLights] = useState<SVGSVGElement | null>(null)
  useEffect(() => {
    if (lights) restLights(lights, 'covered', isCovered)
  }, [lights, isCovered])

  return (
    <>
      <svg ref={setLights} className="canvas-connections canvas-connection-lights" width="1" height="1" role="presentation" />
      <svg
        className={screenStableStrokes ? 'canvas-connections has-screen-stable-strokes' : 'canvas-connections'}
        width="1"
        height="1"
        role="presentation"
      >
        <rect className="canvas-above-lights" x="-500000" y="-500000" width="1000000" height="1000000" />
        {connections.map(({ id, fromWindowId, toWindowId }) => {
          const [source, target] = [windowsById.get(fromWindowId), windowsById.get(toWindowId)]
          if (!source || !target) return null
          const [start, end] = [sourceAnchorOf(source), targetAnchorOf(target)]
          return (
            <ConnectionEdge
              key={id}
              id={id}
              startX={start.x}
              startY={start.y}
              endX={end.x}
              endY={end.y}
              isActive={id === selectedConnectionId}
              isRelated={selectedWindowId === fromWindowId || selectedWindowId === toWindowId}
              isDimmed={highlightedWindowIds !== null && !(highlightedWindowIds.has(fromWindowId) && highlightedWindowIds.has(toWindowId))}
              lights={lights}
              isDeletable={onDeleteConnection !== undefined && (deletableConnectionIds?.has(id) ?? true)}
              flowAnimationsEnabled={flowAnimationsEnabled}
              edgeInteractionsEnabled={edgeInteractionsEnabled}
              deleteLabel={labels.deleteConnection}
              onSelect={select}
              onDelete={remove}
            />
          )
        })}
        <DraftConnection
          source={connectingFromWindowId === null ? undefined : windowsById.get(connectingFromWindowId)}
          target={connectingToWindowId === null ? undefined : windowsById.get(connectingToWindowId)}
          startPoint={draftStartPoint}
          point={draftPoint}
        />
      </svg>
    </>
  )
}
