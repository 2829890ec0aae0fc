/*
 * Lights the stage and draws its background, ground and grid from the stage settings. The grid's
 * vertices are computed once at module load and used by every mount. The grid is tagged as
 * editor-only and so stays out of captures, while the ground, which receives the shadows, remains
 * in them.
 */
import { memo } from 'react'
import { Color } from 'three'
import { DIRECTOR_STAGE_DOMAIN_COLORS as COLORS } from '#interface-rules/canvas/director-stage-colors'
import type { DirectorStageSettings } from '#schema/production/director-stage/director-stage'
import { EDITOR_ONLY } from './scene-tags'

/** Shadows fall within this many metres of the origin. */
const SHADOW_REACH = 12
const GRID = createGrid(20)

/**
 * A transparent background attaches no colour at all, which leaves the scene's background unset.
 */
export const StageLighting = memo(function StageLighting({ background }: Pick<DirectorStageSettings, 'background'>) {
  return (
    <>
      {background !== 'transparent' && (
        <color attach="background" args={[background === 'light' ? COLORS.backgroundLight : COLORS.backgroundDark]} />
      )}
      <ambientLight intensity={1.2} />
      <directionalLight intensity={2.2} position={[6, 10, 5]} castShadow shadow-mapSize={[1024, 1024]} shadow-normalBias={0.04}>
        <orthographicCamera attach="shadow-camera" args={[-SHADOW_REACH, SHADOW_REACH, SHADOW_REACH, -SHADOW_REACH, 0.5, 60]} />
      </directionalLight>
    </>
  )
})

/**
 * Both lie slightly below the ground height, so that objects standing on it cover them. The ground
 * is 2 mm lower than the grid and is also pushed back by its polygon offset, or the two would
 * flicker through each other at a distance.
 */
export const StageGround = memo(function StageGround({ stage }: { stage: DirectorStageSettings }) {
  const { groundVisible, groundHeight, groundOpacity, gridVisible } = stage
  return (
    <>
      {groundVisible && (
        <mesh position-y={groundHeight - 0.012} rotation-x={-Math.PI / 2} receiveShadow>
          <planeGeometry args={[80, 80]} />
          <meshLambertMaterial
            color={COLORS.backgroundDark}
            transparent
            opacity={groundOpacity}
            polygonOffset
            polygonOffsetFactor={1}
            polygonOffsetUnits={1}
          />
        </mesh>
      )}
      {gridVisible && (
        <lineSegments position-y={groundHeight - 0.01} userData={EDITOR_ONLY}>
          <bufferGeometry>
            <bufferAttribute attach="attributes-position" args={[GRID.positions, 3]} />
            <bufferAttribute attach="attributes-color" args={[GRID.colors, 3]} />
          </bufferGeometry>
          <lineBasicMaterial vertexColors />
        </lineSegments>
      )}
    </>
  )
})

/** A piece for each edge of a cell: without a graphics card, a line that passes behind the camera isn't drawn at all. */
function createGrid(reach: number) {
  // Two flat lists in step: three numbers of position and three of colour for each vertex.
  const [positions, colors]: [number[], number[]] = [[], []]
  for (let line = -reach; line <= reach; line++) {
    const color = new Color(line === 0 ? COLORS.gridCenter : COLORS.gridLine).toArray()
    // Stops one short of the reach, because each piece runs to `from + 1`: with 20, the last goes
    // from 19 to 20.
    for (let from = -reach; from < reach; from++) {
      // Two pieces at once, one along z and its mirror along x. That makes four vertices, hence
      // the colour four times below; a reach of 20 gives 41 × 40 × 2 = 3280 pieces.
      positions.push(line, 0, from, line, 0, from + 1, from, 0, line, from + 1, 0, line)
      colors.push(...color, ...color, ...color, ...color)
    }
  }
  return { positions: new Float32Array(positions), colors: new Float32Array(colors) }
}
