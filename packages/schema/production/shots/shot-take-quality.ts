import { toRecord } from '../../record-reading'

/** What a review of a generated take scores, each from 0 to 5. */
export const SHOT_TAKE_QUALITY_DIMENSIONS = [
  'identityConsistency',
  'actionCompletion',
  'cameraIntent',
  'continuity',
  'audioDialogue',
  'styleCoherence',
] as const

const MAXIMUM_SCORE = 5

/** 0 to 100, with at most two decimals; every dimension weighs the same. */
export function calculateShotTakeQualityScore(scores: unknown): number {
  const total = SHOT_TAKE_QUALITY_DIMENSIONS.reduce((sum, dimension) => {
    const score = toRecord(scores)[dimension]
    if (typeof score === 'number' && score >= 0 && score <= MAXIMUM_SCORE) return sum + score
    throw new Error(`Shot take quality score ${dimension} must be between 0 and 5.`)
  }, 0)
  return Math.round((total * 10_000) / (SHOT_TAKE_QUALITY_DIMENSIONS.length * MAXIMUM_SCORE)) / 100
}
