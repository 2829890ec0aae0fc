import { Euler, type Object3D, Quaternion, Vector3 } from 'three'
import type { Vector3 as Triple } from '#schema/production/director-stage/director-stage'

export const SIDES = ['l', 'r'] as const
export type Side = (typeof SIDES)[number]

const normalizeBoneName = (name: string): string => name.replace(/[._]/g, '').toLowerCase()

/** Modelling tools differ in separators and letter case. */
export function findBone(model: Object3D, name: string): Object3D | undefined {
  let found = model.getObjectByName(name)
  if (found) return found
  model.traverse((node) => {
    if (normalizeBoneName(node.name) === normalizeBoneName(name)) found ??= node
  })
  return found
}

/** About the bone's own axes. */
export function rotateBone(model: Object3D, name: string, bend: Triple): void {
  findBone(model, name)?.quaternion.multiply(new Quaternion().setFromEuler(new Euler(...bend)))
}

/** Swings the bone from where it points now, so that knees and palms keep facing their way. */
export function pointBoneToward(model: Object3D, name: string, direction: Triple): void {
  const bone = findBone(model, name)
  if (!bone?.parent) return
  const toParent = bone.parent.getWorldQuaternion(new Quaternion()).invert()
  const wanted = new Vector3(...direction).normalize().applyQuaternion(toParent)
  const present = new Vector3(0, 1, 0).applyQuaternion(bone.quaternion)
  bone.quaternion.premultiply(new Quaternion().setFromUnitVectors(present, wanted))
}
