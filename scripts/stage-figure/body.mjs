import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js'
import { ellipsoid, loft, skin } from './shapes.mjs'
import { HIP_X, SHOULDER_X, SIDES } from './skeleton.mjs'

// Dressed, so that no model takes a sand-coloured actor for a nude.
const [HAIR, FEATURES, TROUSERS, SHOES] = [0.2, 0.06, 0.45, 0.2]

const TRUNK = [
  [0.835, 0.03, 0.04, -0.005],
  [0.87, 0.125, 0.088, -0.012],
  [0.94, 0.166, 0.112, -0.014],
  [1.025, 0.152, 0.102, -0.004],
  [1.04, 0.149, 0.1, -0.002],
  [1.11, 0.134, 0.092, 0.006],
  [1.21, 0.146, 0.103, 0.008],
  [1.32, 0.166, 0.12, 0.01],
  [1.41, 0.178, 0.106, 0],
  [1.47, 0.17, 0.074, -0.01],
  [1.51, 0.085, 0.06, -0.012],
  [1.545, 0.051, 0.053, -0.006],
  [1.63, 0.047, 0.05, 0.002],
]
const HEAD = [
  [1.562, 0.016, 0.014, 0.064],
  [1.578, 0.042, 0.044, 0.046],
  [1.615, 0.063, 0.078, 0.02],
  [1.665, 0.074, 0.093, 0.008],
  [1.715, 0.077, 0.097, 0.004],
  [1.76, 0.064, 0.082, 0],
  [1.788, 0.028, 0.038, -0.002],
]
const NOSE = [
  [1.642, 0.008, 0.006, 0.1],
  [1.652, 0.016, 0.021, 0.1],
  [1.675, 0.01, 0.014, 0.098],
  [1.702, 0.006, 0.005, 0.096],
]
const ARM = [
  [0.885, 0.017, 0.025],
  [0.93, 0.022, 0.028],
  [1.02, 0.034, 0.038],
  [1.09, 0.041, 0.044],
  [1.15, 0.038, 0.039],
  [1.21, 0.041, 0.045],
  [1.3, 0.046, 0.053],
  [1.4, 0.054, 0.058],
  [1.448, 0.047, 0.053],
  [1.474, 0.02, 0.026],
]
const PALM = [
  [0.795, 0.008, 0.036],
  [0.815, 0.015, 0.045],
  [0.86, 0.018, 0.042],
  [0.905, 0.017, 0.025],
]
const LEG = [
  [0.06, 0.03, 0.036],
  [0.13, 0.031, 0.036],
  [0.25, 0.043, 0.047, -0.006],
  [0.37, 0.057, 0.064, -0.013],
  [0.45, 0.051, 0.055, -0.003],
  [0.505, 0.053, 0.057, 0.004],
  [0.57, 0.059, 0.063, 0.005],
  [0.7, 0.075, 0.082, 0.006],
  [0.84, 0.084, 0.092, 0],
  [0.93, 0.074, 0.088, -0.006],
  [0.995, 0.03, 0.05, -0.004],
]
/** From the heel to the toes: how far forward, half the width, half the height. */
const FOOT = [
  [-0.066, 0.014, 0.018],
  [-0.048, 0.034, 0.042],
  [0.01, 0.04, 0.052],
  [0.075, 0.045, 0.036],
  [0.135, 0.049, 0.024],
  [0.18, 0.038, 0.018],
  [0.2, 0.014, 0.01],
]
/** Where each lies across the hand, and its length. */
const FINGERS = [
  [0.031, 0.085],
  [0.01, 0.094],
  [-0.011, 0.088],
  [-0.031, 0.07],
]

/** One mesh, so that an actor is one draw call. */
export function createBody() {
  const spine = [
    'pelvis',
    ['spine_01', 1.05, 0.06],
    ['spine_02', 1.18, 0.06],
    ['spine_03', 1.32, 0.07],
    ['neck_01', 1.52, 0.025],
    ['Head', 1.6, 0.03],
  ]
  return mergeGeometries([
    skin(loft(TRUNK, { sides: 20 }), spine, (y) => (y < 1.03 ? TROUSERS : 1)),
    ...createHead(),
    ...SIDES.flatMap(createArm),
    ...SIDES.flatMap(createLeg),
  ])
}

/** Face and hair tell front from back, also from far away. */
function createHead() {
  const part = (geometry, shade) => skin(geometry, ['Head'], shade)
  return [
    part(loft(HEAD, { sides: 18 })),
    part(loft(NOSE, { sides: 8, steps: 1 })),
    part(ellipsoid(0.083, 0.08, 0.108, 20).rotateX(-0.55).translate(0, 1.722, -0.012), HAIR),
    part(ellipsoid(0.022, 0.004, 0.008).translate(0, 1.619, 0.093), HAIR),
    ...SIDES.flatMap(({ sign }) => [
      part(ellipsoid(0.012, 0.008, 0.007).translate(sign * 0.031, 1.688, 0.09), FEATURES),
      part(
        ellipsoid(0.019, 0.0035, 0.007)
          .rotateY(sign * 0.45)
          .translate(sign * 0.033, 1.708, 0.09),
        HAIR,
      ),
      part(ellipsoid(0.009, 0.026, 0.016).translate(sign * 0.077, 1.672, 0.004)),
    ]),
  ]
}

function createArm({ side, sign }) {
  const chain = [`fingers_${side}`, [`hand_${side}`, 0.805, 0.012], [`lowerarm_${side}`, 0.9, 0.02], [`upperarm_${side}`, 1.15, 0.04]]
  const place = (geometry) => geometry.translate(sign * SHOULDER_X, 0, 0)
  const fingers = FINGERS.map(([z, length]) =>
    createDigit(length, 0.0105)
      .rotateZ(-sign * 0.2)
      .translate(0, 0.815, z),
  )
  const thumb = createDigit(0.085, 0.013)
    .rotateX(-0.6)
    .rotateZ(-sign * 0.35)
    .translate(-sign * 0.004, 0.875, 0.022)
  const shoulder = ellipsoid(0.105, 0.047, 0.058, 12)
    .rotateZ(-sign * 0.3)
    .translate(sign * 0.125, 1.456, -0.005)
  return [
    skin(shoulder, [`clavicle_${side}`]),
    ...[loft(ARM, { sides: 12 }), loft(PALM, { sides: 10 }), ...fingers].map((shape) => skin(place(shape), chain)),
    skin(place(thumb), [`hand_${side}`]),
  ]
}

/** It hangs from the origin. */
function createDigit(length, radius) {
  const sections = [
    [-length, radius * 0.4, radius * 0.4],
    [-length * 0.88, radius * 0.85, radius * 0.85],
    [-length * 0.35, radius, radius],
    [0, radius, radius],
  ]
  return loft(sections, { sides: 6, steps: 1 })
}

function createLeg({ side, sign }) {
  const chain = [`foot_${side}`, [`calf_${side}`, 0.085, 0.03], [`thigh_${side}`, 0.505, 0.05], ['pelvis', 0.97, 0.06]]
  // Laid forward, with a flat sole.
  const sections = FOOT.map(([forward, width, height]) => [forward, width, height, -height])
  const foot = loft(sections, { sides: 10 }).rotateX(Math.PI / 2)
  return [skin(loft(LEG).translate(sign * HIP_X, 0, 0), chain, TROUSERS), skin(foot.translate(sign * HIP_X, 0, 0), [`foot_${side}`], SHOES)]
}
