import { memo } from 'react'
import { DIRECTOR_STAGE_DOMAIN_COLORS as COLORS } from '#schema/canvas/director-stage-colors'
import type { DirectorStageSettings } from '#schema/production/director-stage'
import { EDITOR_ONLY } from './scene-tags'

/** Shadows fall within this many metres of the origin. */
const SHADOW_REACH = 12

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
        <gridHelper args={[40, 40, COLORS.gridCenter, COLORS.gridLine]} position-y={groundHeight - 0.01} userData={EDITOR_ONLY} />
      )}
    </>
  )
})
