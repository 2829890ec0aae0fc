import type { ConnectionGeometry } from './connection-geometry'

/** The light runs in a pattern that repeats along the whole curve, in world units. */
const CONNECTION_FLOW_PATTERN_LENGTH = 150
const CONNECTION_FLOW_SPEED_PX_PER_SECOND = 90

export interface ConnectionFlowGradient {
  x1: number
  y1: number
  x2: number
  y2: number
  travelX: number
  travelY: number
  durationSeconds: number
  beginSeconds: number
}

/** A gradient that moves by exactly one pattern in each cycle, from the source towards the target. */
export function getConnectionFlowGradient({ start, end }: ConnectionGeometry, connectionId: string): ConnectionFlowGradient {
  const [dx, dy] = [end.x - start.x, end.y - start.y]
  const scale = CONNECTION_FLOW_PATTERN_LENGTH / Math.max(1, Math.hypot(dx, dy))
  const [travelX, travelY] = [dx * scale, dy * scale]
  const durationSeconds = CONNECTION_FLOW_PATTERN_LENGTH / CONNECTION_FLOW_SPEED_PX_PER_SECOND
  return {
    x1: start.x - travelX,
    y1: start.y - travelY,
    x2: start.x,
    y2: start.y,
    travelX,
    travelY,
    durationSeconds,
    beginSeconds: -getConnectionFlowPhase(connectionId) * durationSeconds,
  }
}

/** Neighbouring connections don't blink together. */
function getConnectionFlowPhase(connectionId: string): number {
  let hash = 0
  for (let index = 0; index < connectionId.length; index++) hash = (hash * 31 + connectionId.charCodeAt(index)) % 997
  return hash / 997
}

/** Different for any two connections, and free of signs that mean something in an address. */
export function createConnectionFlowGradientId(connectionId: string): string {
  return `connection-flow-${connectionId.replace(/[^\w-]/g, (sign) => `.${sign.charCodeAt(0).toString(16)}.`)}`
}
