import { MathUtils, type Object3D, type PerspectiveCamera, Plane, type Ray, Raycaster, Vector2, Vector3 } from 'three'
import type { DirectorStageCamera, DirectorStagePanorama } from '#schema/production/director-stage/director-stage'
import { directorStageAspectRatioValue } from '#schema/production/director-stage/director-stage-output'

export const NEAR_PLANE = 0.05
const FAR_PLANE = 500

/** In a view that is narrower than the camera's frame, it is widened until the whole frame fits. */
export function directorStageDisplayFov(
  { fov, aspectRatioId }: Pick<DirectorStageCamera, 'fov' | 'aspectRatioId'>,
  viewportAspect: number,
): number {
  const widening = directorStageAspectRatioValue(aspectRatioId) / viewportAspect
  return widening <= 1 ? fov : MathUtils.radToDeg(2 * Math.atan(Math.tan(MathUtils.degToRad(fov) / 2) * widening))
}

export function cameraViewSignature(
  { id, position, target, roll, fov, aspectRatioId }: DirectorStageCamera,
  viewportAspect: number,
): string {
  return JSON.stringify([id, position, target, roll, fov, aspectRatioId, viewportAspect])
}

/** Turns a camera where it stands, and lets it see as far as the other side of the panorama. */
export function aimCamera(camera: PerspectiveCamera, target: Vector3, roll: number, panorama: DirectorStagePanorama | undefined): void {
  camera.lookAt(target)
  camera.rotateZ(roll)
  camera.far = Math.max(FAR_PLANE, panorama ? panorama.radius + camera.position.length() + 1 : 0)
  camera.updateProjectionMatrix()
  camera.updateMatrixWorld()
}

export function rayThroughScreenPoint(camera: PerspectiveCamera, surface: Element, clientX: number, clientY: number): Ray | undefined {
  const { left, top, width, height } = surface.getBoundingClientRect()
  if (width === 0 || height === 0) return undefined
  const raycaster = new Raycaster()
  raycaster.setFromCamera(new Vector2(((clientX - left) / width) * 2 - 1, 1 - ((clientY - top) / height) * 2), camera)
  return raycaster.ray
}

/** Where a ray of the scene meets a level of the stage, in the stage's coordinates. */
export function hitStageLevel(ray: Ray | undefined, stage: Object3D, height: number): Vector3 | undefined {
  stage.updateWorldMatrix(true, false)
  const inStage = ray?.clone().applyMatrix4(stage.matrixWorld.clone().invert())
  return inStage?.intersectPlane(new Plane(new Vector3(0, 1, 0), -height), new Vector3())?.setY(height)
}
