/*
 * Builds the contents of the 3D view from the stage's data and connects them to the orbit and the
 * overlays it is given. After each commit the orbit receives the current camera, panorama and
 * callbacks; on each drawn frame it aims the camera, and the overlays are placed by the result.
 * Objects, path and ground share one group that carries the stage's own transform, while lighting
 * and panorama stay outside it.
 */
import { useFrame, useThree } from '@react-three/fiber'
import { use, useEffect, useLayoutEffect, useRef } from 'react'
import { getDirectorStageActiveSceneObjects } from '#schema/production/director-stage/director-stage-editing'
import { getDirectorStageObjectPoseTime } from '#schema/production/director-stage/director-stage-evaluation'
import { directorStageObjectMarker } from '#schema/production/director-stage/director-stage-markers'
import { EditableStageObject } from './editable-stage-object'
import { MotionPathLine } from './motion-path-line'
import { PanoramaSphere } from './panorama-sphere'
import { placeSceneOverlays, SceneOverlaysContext } from './scene-overlays'
import { STAGE_GROUP } from './scene-tags'
import type { StageOrbit } from './stage-orbit'
import { StageGround, StageLighting } from './stage-surroundings'
import { useViewportHandle } from './use-viewport-handle'
import type { DirectorStageViewportProps } from './viewport-props'

interface DirectorStageSceneProps extends DirectorStageViewportProps {
  orbit: StageOrbit
  onPanoramaFailedChange: (failed: boolean) => void
}

export function DirectorStageScene({ orbit, onPanoramaFailedChange, ...props }: DirectorStageSceneProps) {
  const { data, interactive = true, showLabels = true, timelineTime = 0, motionPathPoints, transformMode = 'translate' } = props
  const { stage } = data
  const objects = getDirectorStageActiveSceneObjects(data)
  const surface = useThree((state) => state.gl.domElement)
  // A view that has no height yet counts as one pixel high, so the ratio stays finite.
  const aspect = useThree(({ size }) => size.width / Math.max(size.height, 1))
  const overlays = use(SceneOverlaysContext)
  // Shared by two parts: the panorama sphere stores its loading promise here, and the viewport
  // handle is given the same ref.
  const panoramaLoadingRef = useRef<Promise<boolean>>(undefined)

  // What connect returns becomes the effect's cleanup. A view that isn't interactive never
  // connects the orbit to the canvas.
  useEffect(() => (interactive ? orbit.connect(surface) : undefined), [orbit, surface, interactive])
  // No dependency list, on purpose to be kept: the orbit lives outside React's props and would
  // otherwise go on with an old callback or camera. The active camera is undefined when no camera
  // has the active id.
  useLayoutEffect(() => {
    const activeCamera = data.cameras.find(({ id }) => id === data.activeCameraId)
    orbit.update({ activeCamera, panorama: stage.panorama, aspect, interactive, onCommit: props.onCameraViewCommit })
  })
  // The order matters: the overlays are placed with this camera, so aiming it afterwards would
  // leave them one frame behind.
  useFrame(({ camera, size }) => {
    orbit.aim()
    placeSceneOverlays(overlays, camera, size)
  })
  useViewportHandle(props, orbit, panoramaLoadingRef)

  return (
    <>
      <StageLighting background={stage.background} />
      {stage.panorama && (
        <PanoramaSphere panorama={stage.panorama} loadingRef={panoramaLoadingRef} onFailedChange={onPanoramaFailedChange} />
      )}
      <group position={stage.position} rotation={stage.rotation} scale={stage.scale} userData={STAGE_GROUP}>
        {motionPathPoints && motionPathPoints.length > 1 && <MotionPathLine points={motionPathPoints} groundHeight={stage.groundHeight} />}
        {objects.map((object) => (
          <EditableStageObject
            key={object.id}
            {...{ object, transformMode, orbit }}
            animationTime={getDirectorStageObjectPoseTime(data, object.id, timelineTime)}
            marker={directorStageObjectMarker(objects, object.id)}
            selected={object.id === props.selectedObjectId}
            labelsVisible={showLabels && stage.labelsVisible}
            snapToGrid={stage.snapToGrid}
            onSelect={props.onSelectObject}
            onTransformCommit={props.onTransformCommit}
          />
        ))}
        <StageGround stage={stage} />
      </group>
    </>
  )
}
