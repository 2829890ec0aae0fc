/*
 * Turns formulas for joint angles into keyframed animation clips. A pose function takes a phase
 * from 0 to 1 and returns bends in degrees for the bones it moves, with `arm` and `leg` turning
 * plain joint angles into signed turns per side. `sample` steps such a function through the clip,
 * puts each pose on one reused skeleton to find the pelvis height, and writes the tracks.
 */
import { AnimationClip, QuaternionKeyframeTrack, Vector3, VectorKeyframeTrack } from 'three'
import { cyclic, ease } from './curves.mjs'
import { BONE_NAMES, bendFromRest, createBones, SIDES } from './skeleton.mjs'

const FRAMES_PER_SECOND = 30
const TURN = Math.PI * 2
/** Heel, ball and toes, seen from the foot's bone. */
const SOLE = [-0.05, 0.135, 0.185].map((forward) => new Vector3(0, forward, 0.08))

// A pose holds each bone's bend in degrees. Joint angles of a stride begin where the heel lands.
const WALK = {
  hip: [25, 22, 13, 3, -7, -15, -10, 8, 22, 27],
  knee: [4, 17, 14, 7, 5, 12, 38, 62, 48, 16],
  ankle: [0, -5, 3, 6, 10, 8, -14, -8, 2, 2],
}
const RUN = {
  hip: [32, 22, -2, -20, -10, 22, 50, 46],
  knee: [18, 42, 26, 18, 70, 105, 80, 32],
  ankle: [-4, 18, 14, -22, -18, -5, 3, 0],
}

export function createClips() {
  return [
    sample('idle', 4, idle),
    sample('walk', 1.1, walk),
    // Between two steps a runner is in the air.
    sample('run', 0.7, run, (phase) => 0.925 - 0.035 * Math.cos(2 * TURN * (phase - 0.15))),
    sample('fight_idle', 1, guard),
    sample('fight_kick', 1.3, kick),
  ]
}

const bothSides = (limbs) => Object.assign({}, ...SIDES.map(limbs))

/**
 * Positive angles mean forward, outward and a bent elbow on both sides: `sign` mirrors the turns
 * about y and z, while those about x need no mirroring.
 */
function arm({ side, sign }, { forward, out, elbow, inward = 0, grip = 15 }) {
  return {
    [`upperarm_${side}`]: [-forward, -sign * inward, sign * out],
    [`lowerarm_${side}`]: [-elbow, 0, 0],
    [`fingers_${side}`]: [0, 0, -sign * grip],
  }
}

/**
 * The foot takes back the thigh's `out`, which keeps the sole from tipping sideways, and its toes
 * point 6 degrees outward.
 */
function leg({ side, sign }, { hip, knee, ankle, out = 0 }) {
  return { [`thigh_${side}`]: [-hip, 0, sign * out], [`calf_${side}`]: [knee, 0, 0], [`foot_${side}`]: [-ankle, sign * 6, -sign * out] }
}

function idle(phase) {
  const breath = Math.sin(phase * TURN)
  return {
    spine_02: [-breath, 0, 0],
    neck_01: [3 + breath, 0, 0],
    Head: [-3, 2 * breath, 0],
    ...bothSides((side) => ({
      ...arm(side, { forward: -3, out: 7 + breath * 0.7, elbow: 13 + breath }),
      ...leg(side, { hip: 1, knee: 3, ankle: 2, out: 2 }),
    })),
  }
}

/** The shoulders turn against the hips, and each arm swings against the leg of its side. */
function stride(phase, angles, { lean, twist }, swingArm) {
  // At phase 0 the left heel lands and a walk's pelvis turns 5 degrees to bring that hip forward.
  // The two spine turns undo this and carry the shoulders 5 degrees the other way; the head's turn
  // then faces it ahead again.
  const turn = twist * Math.cos(phase * TURN)
  return {
    pelvis: [0, -turn, 0],
    spine_01: [lean, turn, 0],
    spine_03: [0, turn, 0],
    Head: [-lean * 0.7, -turn, 0],
    ...bothSides((side) => {
      const own = side.sign > 0 ? phase : phase + 0.5
      const joints = Object.fromEntries(Object.entries(angles).map(([joint, values]) => [joint, cyclic(values, own)]))
      return { ...leg(side, { ...joints, out: -1 }), ...arm(side, swingArm(-Math.cos((own + 0.04) * TURN))) }
    }),
  }
}

function walk(phase) {
  return stride(phase, WALK, { lean: 3, twist: 5 }, (swing) => ({ forward: -3 + 20 * swing, out: 7, elbow: 24 + 13 * swing }))
}

function run(phase) {
  const swingArm = (swing) => ({ forward: -6 + 38 * swing, out: 12, inward: 12, elbow: 88 + 14 * swing, grip: 110 })
  return stride(phase, RUN, { lean: 11, twist: 8 }, swingArm)
}

function guard(phase) {
  const [left, right] = SIDES
  // Hip and ankle take `dip` once and the knee twice, so it cancels out in the foot, which keeps
  // its pitch while the knees give.
  const dip = 3 * Math.sin(phase * TURN)
  return {
    pelvis: [0, -22, 0],
    spine_01: [7, 0, 0],
    Head: [0, 20, 0],
    ...arm(left, { forward: 55 + dip, out: 8, elbow: 100, grip: 140 }),
    ...arm(right, { forward: 32 + dip, out: 10, inward: 32, elbow: 128, grip: 140 }),
    ...leg(left, { hip: 30 + dip, knee: 30 + 2 * dip, ankle: dip, out: 9 }),
    ...leg(right, { hip: -3 + dip, knee: 24 + 2 * dip, ankle: 20 + dip, out: 9 }),
  }
}

/** From the guard the right knee comes up, the leg snaps out, and both go back. */
function kick(phase) {
  const [left, right] = SIDES
  const raised = ease(phase, 0.05, 0.32) - ease(phase, 0.6, 0.92)
  // The knee straightens from 110 to 6 degrees and is held there from phase 0.41 to 0.48, within
  // the time that `raised` is 1 or nearly so.
  const stretched = ease(phase, 0.27, 0.41) - ease(phase, 0.48, 0.66)
  const from = guard(0)
  // Each bone named here must also be in the guard pose, because the blend below reads
  // `from[name]`.
  const to = {
    ...from,
    pelvis: [-14, 8, 0],
    spine_01: [2, -8, 0],
    Head: [10, 0, 0],
    ...leg(left, { hip: -4, knee: 14, ankle: 4 }),
    ...leg(right, { hip: 84, knee: 110 - 104 * stretched, ankle: -25 }),
  }
  return Object.fromEntries(
    Object.entries(to).map(([name, bend]) => [name, bend.map((angle, axis) => from[name][axis] * (1 - raised) + angle * raised)]),
  )
}

/** The pelvis is as high as puts the lower foot on the ground, or at `flightHeight` where that is more. Nothing is scaled. */
function sample(name, duration, poseAt, flightHeight = () => 0) {
  const count = Math.round(duration * FRAMES_PER_SECOND)
  const bones = createBones()
  const frames = Array.from({ length: count + 1 }, (_, frame) => {
    const pose = poseAt(frame / count)
    const rotations = BONE_NAMES.map((bone) => bones[bone].quaternion.copy(bendFromRest(bone, pose[bone] ?? [0, 0, 0])).toArray())
    // The bones must already hold this frame's rotations. Their pelvis stays at 0.96, so a lowest
    // sole point at 0.02 gives a height of 0.94.
    const lowest = Math.min(...SIDES.flatMap(({ side }) => SOLE.map((point) => bones[`foot_${side}`].localToWorld(point.clone()).y)))
    return { rotations, height: Math.max(bones.pelvis.position.y - lowest, flightHeight(frame / count)) }
  })
  const times = frames.map((_, frame) => (frame / count) * duration)
  const tracks = [
    new VectorKeyframeTrack(
      'pelvis.position',
      times,
      frames.flatMap(({ height }) => [0, height, 0]),
    ),
    ...BONE_NAMES.map(
      (bone, index) =>
        new QuaternionKeyframeTrack(
          `${bone}.quaternion`,
          times,
          frames.flatMap(({ rotations }) => rotations[index]),
        ),
    ),
  ]
  return new AnimationClip(name, duration, tracks).optimize()
}
