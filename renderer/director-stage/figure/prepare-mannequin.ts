import { type AnimationClip, Box3, MeshStandardMaterial, type Object3D, PropertyBinding, SkinnedMesh, Sphere, Vector3 } from 'three'
import { clone } from 'three/addons/utils/SkeletonUtils.js'
import type { DirectorStagePosePreset } from '#schema/production/director-stage/director-stage-presets'
import { applyBodyProfile, applyStoop, type MannequinBodyProfile } from './body-profile'
import type { MannequinModel } from './mannequin-model'
import { animationFrameForPose, applyPose } from './poses'

/** One actor's copy of the model. It has its own bones and material, and shares the geometry. */
export interface PreparedMannequin {
  model: Object3D
  /** Only for moving poses: shows the figure at a second of the timeline. */
  showAt?: (seconds: number) => void
  dispose: () => void
}

/** A figure of the profile's height, posed, that stands centred on the origin. */
export function prepareMannequin(
  { scene, animations }: MannequinModel,
  body: MannequinBodyProfile,
  pose: DirectorStagePosePreset,
  color: string,
): PreparedMannequin {
  const model = clone(scene)
  const meshes = model.getObjectsByProperty('isSkinnedMesh', true).filter((node) => node instanceof SkinnedMesh)
  const skeletons = [...new Set(meshes.map(({ skeleton }) => skeleton))]
  // The model's own colours only darken hair, face and shoes.
  const material = new MeshStandardMaterial({ color, metalness: 0.08, roughness: 0.5, vertexColors: true })
  for (const mesh of meshes) Object.assign(mesh, { material, castShadow: true, receiveShadow: true, frustumCulled: false })
  applyBodyProfile(model, skeletons, body)

  function animate(shown: DirectorStagePosePreset) {
    const { clip: name, previewTime } = animationFrameForPose(shown)
    const clip = animations.find((candidate) => candidate.name === name)
    if (!clip) return undefined
    const sample = bindClip(model, clip)
    const showAt = (seconds: number) => {
      sample(seconds > 0 ? seconds % Math.max(clip.duration, 0.001) : previewTime)
      applyStoop(model, body)
    }
    showAt(0)
    return showAt
  }

  // Measured upright, or an actor would grow whenever it bends its knees to run.
  animate('stand')
  const naturalHeight = Math.max(measure(model).getSize(new Vector3()).y, 0.01)
  model.scale.multiplyScalar(body.height / naturalHeight)
  const showAt = animate(pose)
  applyPose(model, pose)
  const bounds = measure(model)
  const center = bounds.getCenter(new Vector3())
  model.position.sub(center.setY(bounds.min.y))
  // Wide enough for every frame, so that a kicking foot can be clicked too.
  for (const mesh of meshes) mesh.boundingSphere = new Sphere(new Vector3(0, naturalHeight / 2, 0), naturalHeight)

  return {
    model,
    ...(showAt && animationFrameForPose(pose).moving && { showAt }),
    dispose() {
      for (const skeleton of skeletons) skeleton.dispose()
      material.dispose()
    },
  }
}

function measure(model: Object3D): Box3 {
  model.updateMatrixWorld(true)
  return new Box3().setFromObject(model, true)
}

/** Writes every track each time. A mixer skips what hasn't changed, and the stoop laid over it would add up. */
function bindClip(model: Object3D, clip: AnimationClip): (seconds: number) => void {
  const channels = clip.tracks.flatMap((track) => {
    const { nodeName, propertyName } = PropertyBinding.parseTrackName(track.name)
    const bone = model.getObjectByName(nodeName)
    if (!bone || (propertyName !== 'position' && propertyName !== 'quaternion')) return []
    return [{ target: bone[propertyName], curve: track.InterpolantFactoryMethodLinear() }]
  })
  return (seconds) => {
    for (const { target, curve } of channels) target.fromArray(curve.evaluate(seconds))
  }
}
