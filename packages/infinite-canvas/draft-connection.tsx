import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { CanvasPoint } from './canvas-point'
import { getConnectionGeometry, sourceAnchorOf, targetAnchorOf } from './connection-geometry'

export interface DraftConnectionProps {
  /** The node that the connection leaves, or the one that it enters. */
  source: CanvasWindow | undefined
  target: CanvasWindow | undefined
  startPoint: CanvasPoint | null
  /** The pointer. */
  point: CanvasPoint | null
}

/** The connection that is being drawn, between its node and the pointer. */
export function DraftConnection({ source, target, startPoint, point }: DraftConnectionProps) {
  if (!point || (!source && !target)) return null
  const start = source ? (startPoint ?? sourceAnchorOf(source)) : point
  const end = target ? (startPoint ?? targetAnchorOf(target)) : point
  return <path className="connection-draft-path" d={getConnectionGeometry(start, end).path} />
}
