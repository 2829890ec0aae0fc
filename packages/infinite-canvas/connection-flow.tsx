/*
 * Paints a repeating gradient along the curve twice, as halo and core, and lets SVG animation
 * shift it without further renders. Each cycle moves it by one whole pattern, so the restart shows
 * no jump.
 */
import { createConnectionFlowGradientId, getConnectionFlowGradient } from './connection-flow-gradient'
import type { ConnectionGeometry } from './connection-geometry'

/** A light that runs along the connection. Nothing of it changes but the gradient's place. */
export function ConnectionFlow({ id, geometry }: { id: string; geometry: ConnectionGeometry }) {
  // From 0,0 to 300,0 the gradient spans x −150 to 0 and travels 150 in about 1.67 s. The negative
  // begin starts it in the middle of a cycle.
  const { x1, y1, x2, y2, travelX, travelY, durationSeconds, beginSeconds } = getConnectionFlowGradient(geometry, id)
  // Both paths find the gradient by this id, so it must be unique in the document.
  const gradientId = createConnectionFlowGradientId(id)
  const stroke = `url(#${gradientId})`
  return (
    <g className="connection-flow is-visible" aria-hidden="true">
      <linearGradient id={gradientId} gradientUnits="userSpaceOnUse" spreadMethod="repeat" x1={x1} y1={y1} x2={x2} y2={y2}>
        <stop offset="0" stopOpacity="0" />
        <stop offset="0.72" stopOpacity="0" />
        <stop offset="0.78" stopOpacity="0.08" />
        <stop offset="0.84" stopOpacity="0.45" />
        <stop offset="0.87" stopOpacity="1" />
        <stop offset="0.92" stopOpacity="0" />
        <stop offset="1" stopOpacity="0" />
        <animateTransform
          attributeName="gradientTransform"
          type="translate"
          from="0 0"
          to={`${travelX} ${travelY}`}
          dur={`${durationSeconds}s`}
          begin={`${beginSeconds}s`}
          repeatCount="indefinite"
        />
      </linearGradient>
      <path className="connection-flow-halo" d={geometry.path} stroke={stroke} />
      <path className="connection-flow-core" d={geometry.path} stroke={stroke} />
    </g>
  )
}
