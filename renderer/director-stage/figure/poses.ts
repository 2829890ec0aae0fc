/*
 * Decides what a figure shows for each pose preset. Five presets have a clip that moves; the
 * others hold a frame of the idle clip, from which the bones are bent into a still pose. Limbs are
 * aimed by world directions and from the trunk outward, while spine and neck turn about their own
 * axes.
 */
import type { Object3D } from 'three'
import type { Vector3 as Triple } from '#schema/production/director-stage/director-stage'
import type { DirectorStagePosePreset } from '#schema/production/director-stage/director-stage-presets'
import { pointBoneToward, rotateBone, type Side } from './bones'

export interface ClipFrame {
  clip: string
  /** The second that is shown while the timeline stands at its start. */
  previewTime: number
  moving: boolean
}

const MOVING_POSES: Partial<Record<DirectorStagePosePreset, Omit<ClipFrame, 'moving'>>> = {
  stand: { clip: 'idle', previewTime: 0.05 },
  walk: { clip: 'walk', previewTime: 0.18 },
  run: { clip: 'run', previewTime: 0.12 },
  fight: { clip: 'fight_idle', previewTime: 0.2 },
  kick: { clip: 'fight_kick', previewTime: 0.55 },
}

/**
 * "stand" and "sit" get the same clip and second, but only "stand" moves.
 */
export function animationFrameForPose(pose: DirectorStagePosePreset): ClipFrame {
  const frame = MOVING_POSES[pose]
  return frame ? { ...frame, moving: true } : { clip: 'idle', previewTime: 0.05, moving: false }
}

const FLAT_FOOT: Triple = [0, 0, 1]

/** Bends the figure from its idle frame into a still pose. It faces +z, and its left is +x. */
export function applyPose(model: Object3D, pose: DirectorStagePosePreset): void {
  // The upper bone goes first, because turning it carries the lower one along. In the other order
  // the forearm would lose its direction.
  function poseArm(side: Side, upper: Triple, lower: Triple) {
    pointBoneToward(model, `upperarm_${side}`, upper)
    pointBoneToward(model, `lowerarm_${side}`, lower)
  }
  // The foot is aimed last, since thigh and calf have tilted it; by default it points forward.
  function poseLeg(side: Side, thigh: Triple, calf: Triple, foot = FLAT_FOOT) {
    pointBoneToward(model, `thigh_${side}`, thigh)
    pointBoneToward(model, `calf_${side}`, calf)
    pointBoneToward(model, `foot_${side}`, foot)
  }
  // Takes the directions of the left limb and mirrors them for the right. Legs posed this way keep
  // the default foot.
  function poseBoth(poseLimb: typeof poseArm, leftUpper: Triple, leftLower: Triple) {
    poseLimb('l', leftUpper, leftLower)
    poseLimb('r', mirror(leftUpper), mirror(leftLower))
  }

  // Presets without a case, such as those with a moving clip, leave the figure as it is.
  switch (pose) {
    case 'sit':
      return poseBoth(poseLeg, [0.12, -0.08, 1], [0.04, -1, 0.02])
    case 'point':
      return poseArm('r', [-0.04, 0.02, 1], [0, 0, 1])
    case 'talk':
      return poseBoth(poseArm, [0.55, -0.45, 0.45], [-0.35, 0.18, 0.8])
    case 'hold':
      return poseBoth(poseArm, [0.35, -0.55, 0.55], [-0.25, 0.12, 0.95])
    case 'fallen':
      // Turns the whole model, not its bones: the head, which was up, now points to +x.
      return void model.rotateZ(-Math.PI / 2)
    case 'crouch':
      poseBoth(poseLeg, [0.12, -0.35, 0.88], [0.04, -0.7, -0.68])
      return rotateBone(model, 'spine_01', [0.18, 0, 0])
    case 'kneel':
      poseLeg('l', [0.14, -0.05, 1], [0.04, -1, -0.1])
      // The right shin lies behind the knee, so its foot needs a direction of its own.
      return poseLeg('r', [-0.06, -1, -0.1], [0, 0.2, -1], [0, -0.6, -0.8])
    case 'wave':
      return poseArm('r', [-0.88, 0.48, 0], [-0.08, 1, 0.04])
    case 'think':
      poseArm('r', [-0.5, -0.65, 0.25], [0.3, 0.9, 0.18])
      return rotateBone(model, 'neck_01', [0.08, 0.12, 0])
    case 'arms_crossed':
      return poseBoth(poseArm, [0.5, -0.6, 0.45], [-0.95, 0.18, 0.28])
    case 'phone':
      return poseArm('r', [-0.48, -0.68, 0.22], [0.18, 0.97, 0.12])
    case 'reach':
      return poseBoth(poseArm, [0.1, 0.38, 1], [0.04, 0.3, 1])
    case 'bow':
      // The bends add up along the spine: 0.8 radians for the trunk, and 0.65 for the head after
      // the neck bends back.
      rotateBone(model, 'spine_01', [0.55, 0, 0])
      rotateBone(model, 'spine_02', [0.25, 0, 0])
      return rotateBone(model, 'neck_01', [-0.15, 0, 0])
  }
}

const mirror = ([x, y, z]: Triple): Triple => [-x, y, z]
