/*
 * Runs real mannequins, built from one shared source model, through prepareMannequin and measures
 * the outcome in world space. The tests cover height against the body profile, ground contact in
 * the different poses, a walking stride, and a stooped body during playback. Since the source is
 * shared, a figure that changed it would disturb the figures made after it.
 */
import { Box3, type Object3D, Vector3 } from 'three'
import { expect, test } from 'vitest'
import {
  DIRECTOR_STAGE_ACTOR_PRESETS,
  DIRECTOR_STAGE_POSE_PRESETS,
  type DirectorStageActorPreset,
  type DirectorStagePosePreset,
} from '#schema/production/director-stage/director-stage-presets'
import { mannequinProfile } from './body-profile'
import { loadMannequinModel } from './mannequin-model'
import { prepareMannequin } from './prepare-mannequin'

/**
 * A load failure comes back as a value, so it is thrown here to stop the run before a test uses it
 * as a model.
 */
const source = await loadMannequinModel()
if (source instanceof Error) throw source

const prepare = (preset: DirectorStageActorPreset, pose: DirectorStagePosePreset) =>
  prepareMannequin(source, mannequinProfile(preset), pose, 'white')
const placeOf = (model: Object3D, bone: string) => model.getObjectByName(bone)!.getWorldPosition(new Vector3())

function measure(model: Object3D) {
  // Bones moved since the last update have outdated world matrices. The precise flag then takes
  // the posed vertices and not a stored bounding box.
  model.updateMatrixWorld(true)
  return new Box3().setFromObject(model, true)
}

test('every body stands as tall as its profile says, whichever were made before it', () => {
  const figures = DIRECTOR_STAGE_ACTOR_PRESETS.map((preset) => ({ preset, ...prepare(preset, 'stand') }))
  for (const { preset, model } of figures) expect(measure(model).max.y, preset).toBeCloseTo(mannequinProfile(preset).height)
})

test('every pose rests on the ground, and none makes the figure larger', () => {
  // The standing figure's scale is the reference, because height is measured upright before the
  // pose is applied.
  const { scale } = prepare('adult_male', 'stand').model
  for (const pose of DIRECTOR_STAGE_POSE_PRESETS) {
    const { model } = prepare('adult_male', pose)
    expect(measure(model).min.y, pose).toBeCloseTo(0)
    expect(model.scale, pose).toEqual(scale)
  }
})

test('a walker keeps a foot on the ground through its stride, and takes no other actor along', () => {
  const [walker, other] = [prepare('girl', 'walk'), prepare('girl', 'walk')]
  const resting = placeOf(other.model, 'foot_l')
  // Eleven samples run from second 5 to second 6 in steps of 0.1.
  const reach = Array.from({ length: 11 }, (_, step) => {
    walker.showAt!(5 + step / 10)
    expect(Math.abs(measure(walker.model).min.y)).toBeLessThan(0.03)
    return placeOf(walker.model, 'foot_l').z
  })
  expect(Math.max(...reach) - Math.min(...reach)).toBeGreaterThan(0.3)
  expect(placeOf(other.model, 'foot_l')).toEqual(resting)
})

test('a stoop survives playback without adding up', () => {
  const { model, showAt } = prepare('senior_male', 'stand')
  const lean = () => placeOf(model, 'neck_01').z - placeOf(model, 'pelvis').z
  const first = lean()
  expect(first).toBeGreaterThan(0.05)
  // Second 1 is shown three times in a row, where a stoop laid over an unreset bone would grow.
  for (const seconds of [1, 1, 1, 2, 4.05]) showAt!(seconds)
  expect(lean()).toBeCloseTo(first)
})
