/*
 * Gives a mannequin model the proportions of a chosen build. A table holds one profile for each
 * actor preset; one function scales the bones by it and another bends the back. Both change the
 * model they are given and build on its present state, so a second run adds to the first. A
 * rotation that is set on the same bones after the stoop would undo it.
 */
import { Matrix4, type Object3D, type Skeleton, Vector3 } from 'three'
import type { Vector3 as Triple } from '#schema/production/director-stage/director-stage'
import type { DirectorStageActorPreset } from '#schema/production/director-stage/director-stage-presets'
import { findBone, rotateBone, SIDES } from './bones'

/**
 * All but height and stoop are factors, and 1 leaves the model's own measure. In a triple the
 * middle number runs along the bone and sets its length, the outer two its thickness. The
 * functions below do not apply the height.
 */
export interface MannequinBodyProfile {
  /** Metres. */
  height: number
  headScale: number
  torso: Triple
  pelvis: Triple
  shoulders: number
  arms: Triple
  legs: Triple
  /** Radians. */
  stoop: number
}

/**
 * Shared by the profiles that leave a part alone, so it must not be changed in place.
 */
const SAME: Triple = [1, 1, 1]

function profile(height: number, overrides: Partial<MannequinBodyProfile>): MannequinBodyProfile {
  return { height, headScale: 1, torso: SAME, pelvis: SAME, shoulders: 1, arms: SAME, legs: SAME, stoop: 0, ...overrides }
}

// biome-ignore format: a table
const PROFILES: Record<DirectorStageActorPreset, MannequinBodyProfile> = {
  adult_female: profile(1.68, { torso: [0.9, 0.98, 0.92], pelvis: [1.08, 0.98, 1.02], shoulders: 0.92, arms: [0.9, 1, 0.9], legs: [0.94, 1.02, 0.94], headScale: 0.98 }),
  boy: profile(1.28, { torso: [0.88, 0.82, 0.9], pelvis: [0.9, 0.9, 0.9], shoulders: 0.84, arms: [0.82, 0.78, 0.82], legs: [0.86, 0.76, 0.86], headScale: 1.28 }),
  girl: profile(1.24, { torso: [0.84, 0.8, 0.88], pelvis: [0.94, 0.9, 0.94], shoulders: 0.8, arms: [0.8, 0.76, 0.8], legs: [0.83, 0.74, 0.83], headScale: 1.3 }),
  teen: profile(1.58, { torso: [0.88, 0.9, 0.9], pelvis: [0.92, 0.94, 0.92], shoulders: 0.9, arms: [0.86, 0.9, 0.86], legs: [0.88, 0.92, 0.88], headScale: 1.12 }),
  chibi: profile(1.1, { torso: [1.02, 0.64, 1.04], pelvis: [1.06, 0.68, 1.06], shoulders: 0.76, arms: [0.9, 0.58, 0.9], legs: [0.92, 0.5, 0.92], headScale: 1.72 }),
  senior_male: profile(1.7, { torso: [0.96, 0.96, 1], pelvis: [1.02, 0.98, 1.02], shoulders: 0.94, arms: [0.9, 0.98, 0.9], legs: [0.9, 0.94, 0.9], stoop: 0.16 }),
  senior_female: profile(1.58, { torso: [0.88, 0.94, 0.96], pelvis: [1.08, 0.96, 1.02], shoulders: 0.88, arms: [0.86, 0.96, 0.86], legs: [0.88, 0.92, 0.88], headScale: 0.98, stoop: 0.18 }),
  tall: profile(2.02, { torso: [0.92, 1.04, 0.94], pelvis: [0.94, 1, 0.94], shoulders: 0.96, arms: [0.88, 1.14, 0.88], legs: [0.9, 1.18, 0.9], headScale: 0.92 }),
  short: profile(1.48, { torso: [1.02, 0.96, 1.02], pelvis: [1.04, 1, 1.04], shoulders: 1, arms: [1.02, 0.88, 1.02], legs: [1.02, 0.84, 1.02], headScale: 1.08 }),
  slim: profile(1.72, { torso: [0.78, 1.02, 0.82], pelvis: [0.82, 1, 0.84], shoulders: 0.88, arms: [0.7, 1.04, 0.7], legs: [0.72, 1.05, 0.72], headScale: 0.96 }),
  heavy: profile(1.76, { torso: [1.24, 0.96, 1.28], pelvis: [1.28, 0.94, 1.3], shoulders: 1.06, arms: [1.16, 0.94, 1.16], legs: [1.18, 0.92, 1.18], headScale: 1.04 }),
  athletic: profile(1.88, { torso: [1.14, 1.02, 1.08], pelvis: [0.98, 1, 1], shoulders: 1.16, arms: [1.14, 1.04, 1.14], legs: [1.12, 1.06, 1.12], headScale: 0.96 }),
  neutral: profile(1.74, { torso: [0.96, 1, 0.96], pelvis: [0.98, 1, 0.98], shoulders: 0.98, arms: [0.94, 1, 0.94], legs: [0.96, 1, 0.96] }),
  adult_male: profile(1.82, { torso: [1.04, 1.02, 1.02], pelvis: [0.98, 1, 0.98], shoulders: 1.08, arms: [1.04, 1.02, 1.04], legs: [1.04, 1.03, 1.04] }),
}

export const mannequinProfile = (preset: DirectorStageActorPreset = 'adult_male'): MannequinBodyProfile => PROFILES[preset]

/**
 * The skeletons must be those of this model, since their bones are matched by identity.
 */
export function applyBodyProfile(model: Object3D, skeletons: readonly Skeleton[], body: MannequinBodyProfile): void {
  const scale = (names: string[], factors: Triple) => names.forEach((name) => scaleBone(findBone(model, name), skeletons, factors))
  const evenly = (factor: number): Triple => [factor, factor, factor]
  scale(['Head'], evenly(body.headScale))
  scale(['spine_01', 'spine_02', 'spine_03'], body.torso)
  scale(['pelvis'], body.pelvis)
  for (const side of SIDES) {
    // Only the length changes, which moves the arm outward or inward: 1.16 puts its joint 16
    // percent further out.
    scale([`clavicle_${side}`], [1, body.shoulders, 1])
    scale([`upperarm_${side}`, `lowerarm_${side}`], body.arms)
    // Hands take the arm's thickness in all directions, so that they keep their form: chibi arms
    // shrink to 0.58 in length, but the hands only to 0.9.
    scale([`hand_${side}`, `fingers_${side}`], evenly(body.arms[0]))
    scale([`thigh_${side}`, `calf_${side}`], body.legs)
    // Feet follow the leg's thickness in the same way: 0.92 for chibi, whose legs are halved in
    // length.
    scale([`foot_${side}`], evenly(body.legs[0]))
  }
}

export function applyStoop(model: Object3D, { stoop }: MannequinBodyProfile): void {
  if (stoop <= 0) return
  rotateBone(model, 'spine_01', [stoop, 0, 0])
  // The neck bends back by part of the stoop to lift the face: a stoop of 0.16 gives -0.088, which
  // leaves the head about 0.072 forward.
  rotateBone(model, 'neck_01', [-0.55 * stoop, 0, 0])
}

/**
 * Scales the flesh on a bone and moves the joints at its end. The bone's own scale would be handed down the chain: three
 * spine bones would press a child's head flat, and shear every limb that bends.
 */
function scaleBone(bone: Object3D | undefined, skeletons: readonly Skeleton[], factors: Triple): void {
  // A bone that the model lacks is passed over.
  if (!bone) return
  // Child positions lie in this bone's space, so a joint at y 0.4 moves to 0.2 under a length
  // factor of 0.5. The children's own scale stays untouched.
  for (const child of bone.children) child.position.multiply(new Vector3(...factors))
  const scaling = new Matrix4().makeScale(...factors)
  // The scaling stands left of the inverse, so a vertex is first brought into the bone's space and
  // then stretched along the bone's axes.
  for (const skeleton of skeletons) {
    // A new list: copies of the model share theirs.
    skeleton.boneInverses = skeleton.boneInverses.map((inverse, index) =>
      skeleton.bones[index] === bone ? scaling.clone().multiply(inverse) : inverse,
    )
  }
}
