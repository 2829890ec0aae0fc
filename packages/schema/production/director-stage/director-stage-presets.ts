import { isOneOf } from '../../record-reading'
import { VIDEO_ASPECT_RATIO_IDS, type VideoAspectRatioId } from '../shots/shot-generation-contract'

/** The choices that a stage offers, in the order in which they are shown. */

export const DIRECTOR_STAGE_ACTOR_PRESETS = [
  'adult_male',
  'adult_female',
  'teen',
  'boy',
  'girl',
  'senior_male',
  'senior_female',
  'tall',
  'short',
  'slim',
  'heavy',
  'athletic',
  'neutral',
  'chibi',
] as const
export type DirectorStageActorPreset = (typeof DIRECTOR_STAGE_ACTOR_PRESETS)[number]

export const DIRECTOR_STAGE_PRIMITIVE_PRESETS = [
  'cube',
  'sphere',
  'cylinder',
  'cone',
  'torus',
  'plane',
  'wall',
  'platform',
  'table',
  'chair',
  'empty',
] as const
export type DirectorStagePrimitivePreset = (typeof DIRECTOR_STAGE_PRIMITIVE_PRESETS)[number]

export const DIRECTOR_STAGE_POSE_PRESETS = [
  'stand',
  'walk',
  'run',
  'sit',
  'talk',
  'point',
  'wave',
  'reach',
  'hold',
  'phone',
  'think',
  'arms_crossed',
  'crouch',
  'kneel',
  'bow',
  'fight',
  'kick',
  'fallen',
] as const
export type DirectorStagePosePreset = (typeof DIRECTOR_STAGE_POSE_PRESETS)[number]

export const DIRECTOR_STAGE_PALETTES = ['slate', 'blue', 'sand', 'rose', 'green'] as const
export type DirectorStagePalette = (typeof DIRECTOR_STAGE_PALETTES)[number]

/** New actors take these in turn; slate stays with the set pieces. */
export const DIRECTOR_STAGE_ACTOR_PALETTES: readonly DirectorStagePalette[] = ['blue', 'sand', 'rose', 'green']

export const DIRECTOR_STAGE_ASPECT_RATIOS = VIDEO_ASPECT_RATIO_IDS.map((id) => ({ id }))

export function normalizeActorPreset(value: unknown): DirectorStageActorPreset {
  return isOneOf(DIRECTOR_STAGE_ACTOR_PRESETS, value) ? value : 'adult_male'
}

export function isPrimitivePreset(value: unknown): value is DirectorStagePrimitivePreset {
  return isOneOf(DIRECTOR_STAGE_PRIMITIVE_PRESETS, value)
}

export function isPosePreset(value: unknown): value is DirectorStagePosePreset {
  return isOneOf(DIRECTOR_STAGE_POSE_PRESETS, value)
}

export function isPalette(value: unknown): value is DirectorStagePalette {
  return isOneOf(DIRECTOR_STAGE_PALETTES, value)
}

export function isAspectRatioId(value: unknown): value is VideoAspectRatioId {
  return isOneOf(VIDEO_ASPECT_RATIO_IDS, value)
}
