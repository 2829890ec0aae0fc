/*
 * Draws an object's path flat above the stage's ground, marking its start with a dot and its end
 * with a ring. The line is built by hand from the points, and the whole group is tagged as
 * belonging to the editor.
 */
import { memo, useEffect, useMemo } from 'react'
import { BufferGeometry, DoubleSide, Line, LineBasicMaterial, Vector3 as Point } from 'three'
import { DIRECTOR_STAGE_DOMAIN_COLORS } from '#interface-rules/canvas/director-stage-colors'
import type { Vector3 } from '#schema/production/director-stage/director-stage'
import { EDITOR_ONLY } from './scene-tags'

const color = DIRECTOR_STAGE_DOMAIN_COLORS.selection

/** A path on the ground, from a dot to a ring. */
export const MotionPathLine = memo(function MotionPathLine({ points, groundHeight }: { points: readonly Vector3[]; groundHeight: number }) {
  // The points' own heights are dropped: a point (2, 1, 3) is drawn at (2, 0.035, 3) within the
  // group, just clear of the ground.
  const line = useMemo(() => {
    const geometry = new BufferGeometry().setFromPoints(points.map(([x, , z]) => new Point(x, 0.035, z)))
    return new Line(geometry, new LineBasicMaterial({ color }))
  }, [points])
  // A primitive isn't disposed of by the renderer, so each replaced line has to free its own
  // geometry and material.
  useEffect(
    () => () => {
      line.geometry.dispose()
      line.material.dispose()
    },
    [line],
  )
  const [start, end] = [points[0], points.at(-1)]
  if (!start || !end) return null
  return (
    <group position-y={groundHeight} userData={EDITOR_ONLY}>
      <primitive object={line} />
      <mesh position={[start[0], 0.055, start[2]]}>
        <sphereGeometry args={[0.07, 16, 16]} />
        <meshBasicMaterial color={color} />
      </mesh>
      <mesh position={[end[0], 0.06, end[2]]} rotation-x={-Math.PI / 2}>
        <ringGeometry args={[0.1, 0.17, 24]} />
        <meshBasicMaterial color={color} side={DoubleSide} />
      </mesh>
    </group>
  )
})
