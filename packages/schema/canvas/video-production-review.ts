import { isOneOf, isRecord, toRecord, toText, toTexts } from '../record-reading'
import { setFields } from '../production/set-fields'

/** What somebody should look at in a shot's video, in this order. */
const VIDEO_PRODUCTION_CHECKS = ['subject_presence', 'spatial_relationship', 'lip_sync', 'anatomy_physics'] as const
export type VideoProductionCheck = (typeof VIDEO_PRODUCTION_CHECKS)[number]

export interface VideoProductionReview {
  status: 'pending' | 'passed' | 'failed'
  requiredChecks: VideoProductionCheck[]
  failedChecks: VideoProductionCheck[]
  createdAt: string
  reviewedAt?: string
}

export function createPendingVideoProductionReview(
  promptContext: unknown,
  generateAudio: boolean,
  createdAt: string,
): VideoProductionReview {
  const { expectedCharacterNames, speechMode, dialogueOrNarration } = toRecord(promptContext)
  const skipped = new Set<VideoProductionCheck>()
  if (toTexts(expectedCharacterNames).length === 0) skipped.add('subject_presence')
  if (!generateAudio || speechMode !== 'dialogue' || toText(dialogueOrNarration) === '') skipped.add('lip_sync')
  return {
    status: 'pending',
    requiredChecks: VIDEO_PRODUCTION_CHECKS.filter((check) => !skipped.has(check)),
    failedChecks: [],
    createdAt,
  }
}

/** Of a stored review, which may be damaged or come from another version. */
export function readVideoProductionReview(value: unknown): VideoProductionReview | undefined {
  if (!isRecord(value)) return undefined
  const checksIn = (list: unknown) => toTexts(list).filter((check) => isOneOf(VIDEO_PRODUCTION_CHECKS, check))
  return {
    ...value,
    status: isOneOf(['passed', 'failed'], value.status) ? value.status : 'pending',
    requiredChecks: checksIn(value.requiredChecks),
    failedChecks: checksIn(value.failedChecks),
    createdAt: toText(value.createdAt),
  }
}

/** Taking back the last failure doesn't pass the video: only somebody who says so does. */
export function markReviewCheck(review: VideoProductionReview, check: VideoProductionCheck, hasFailed: boolean): VideoProductionReview {
  const failedChecks = review.requiredChecks.filter((other) => (other === check ? hasFailed : review.failedChecks.includes(other)))
  if (failedChecks.length === 0) return resetReview(review)
  return { ...review, status: 'failed', failedChecks, reviewedAt: new Date().toISOString() }
}

export function passReview(review: VideoProductionReview): VideoProductionReview {
  return { ...review, status: 'passed', failedChecks: [], reviewedAt: new Date().toISOString() }
}

export function resetReview(review: VideoProductionReview): VideoProductionReview {
  return setFields<VideoProductionReview>({ ...review, status: 'pending', failedChecks: [], reviewedAt: undefined })
}
