import { toRecord, toText, toTexts } from '../record-reading'

/** What somebody should look at in a shot's video, in this order. */
export const VIDEO_PRODUCTION_CHECKS = ['subject_presence', 'spatial_relationship', 'lip_sync', 'anatomy_physics'] as const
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
