import { Bone, Euler, Quaternion, Vector3 } from 'three'

// The figure is 1.8 m tall, faces +z and has its left side toward +x. At rest its arms hang straight down.

export const SIDES = [
  { side: 'l', sign: 1 },
  { side: 'r', sign: -1 },
]
export const SHOULDER_X = 0.186
export const HIP_X = 0.092

const turn = (x, y, z) => new Quaternion().setFromEuler(new Euler(x, y, z))
const [UP, DOWN, FORWARD] = [turn(0, 0, 0), turn(Math.PI, 0, 0), turn(Math.PI / 2, 0, 0)]

/** Name, parent, where the joint lies, and the turn that lays the bone's +y along it. Parents come first. */
const JOINTS = [
  ['pelvis', null, [0, 0.96, 0], UP],
  ['spine_01', 'pelvis', [0, 1.05, 0], UP],
  ['spine_02', 'spine_01', [0, 1.18, 0], UP],
  ['spine_03', 'spine_02', [0, 1.32, 0], UP],
  ['neck_01', 'spine_03', [0, 1.51, 0], UP],
  ['Head', 'neck_01', [0, 1.59, 0], UP],
  ...SIDES.flatMap(({ side, sign }) => [
    [`clavicle_${side}`, 'spine_03', [sign * 0.1, 1.44, 0], turn(0, 0, (-sign * Math.PI) / 2)],
    [`upperarm_${side}`, `clavicle_${side}`, [sign * SHOULDER_X, 1.44, 0], DOWN],
    [`lowerarm_${side}`, `upperarm_${side}`, [sign * SHOULDER_X, 1.15, 0], DOWN],
    [`hand_${side}`, `lowerarm_${side}`, [sign * SHOULDER_X, 0.9, 0], DOWN],
    [`fingers_${side}`, `hand_${side}`, [sign * SHOULDER_X, 0.805, 0], DOWN],
    [`thigh_${side}`, 'pelvis', [sign * HIP_X, 0.93, 0], DOWN],
    [`calf_${side}`, `thigh_${side}`, [sign * HIP_X, 0.505, 0], DOWN],
    [`foot_${side}`, `calf_${side}`, [sign * HIP_X, 0.08, 0], FORWARD],
  ]),
]

/** @type {string[]} */
export const BONE_NAMES = JOINTS.map(([name]) => name)

/** The bones by name, at rest. */
export function createBones() {
  const bones = {}
  for (const [name, parent, position, rotation] of JOINTS) {
    const bone = Object.assign(new Bone(), { name })
    bone.position.copy(new Vector3(...position))
    bone.quaternion.copy(rotation)
    bones[parent]?.attach(bone)
    bones[name] = bone
  }
  bones.pelvis.updateMatrixWorld(true)
  return bones
}

/** A bone's own rotation for a bend from rest, given in degrees about the figure's axes. */
export function bendFromRest(name, degrees) {
  const restOf = (bone) => JOINTS.find(([known]) => known === bone)
  const [, parent, , rest] = restOf(name)
  const bend = new Quaternion().setFromEuler(new Euler(...degrees.map((angle) => (angle * Math.PI) / 180), 'YXZ'))
  return (restOf(parent)?.[3] ?? UP).clone().invert().multiply(bend).multiply(rest)
}
