import type { GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import {
  isMissingFieldValue,
  isWithinSeconds,
  readVideoPromptTimelineBlocks,
  readVideoPromptTimelineFields,
  VIDEO_TIMELINE_FIELDS,
  type VideoPromptTimelineBlock,
  type VideoPromptTimelineRange,
} from './timed-video-prompt'
import {
  hasCameraFocusChange,
  hasInternalCameraCut,
  resolveTimelineCameraFocusLock,
  timelineCameraMeasures,
  validateTimelineCameraMovement,
} from './timeline-camera'
import { validateTimelineSpeech } from './timeline-speech'

export interface VideoPromptTimelineIssue {
  /** "timeline" for the whole prompt, else the label of a segment. */
  range: string
  /** Codes that the repair of a prompt relies on. */
  missing: string[]
}

const MARKER_TOLERANCE_SECONDS = 0.01

/** Checks a timed prompt against the unit that it was written for. A shot without segments has nothing to check. */
export function validateVideoPromptTimeline(
  prompt: string,
  { timelineSegments: segments, durationSeconds }: Pick<GeneratedScriptShot, 'timelineSegments' | 'durationSeconds'>,
): VideoPromptTimelineIssue[] {
  if (!segments?.length) return []
  const { lead, blocks } = readVideoPromptTimelineBlocks(prompt)
  const issues: VideoPromptTimelineIssue[] = []
  const report = (range: string, ...missing: string[]) => missing.length > 0 && issues.push({ range, missing })

  if (lead !== '' || blocks.length === 0) report('timeline', 'range-first')
  let end = 0
  for (const segment of segments) {
    if (!continuesFrom(end, segment)) report(videoTimelineRangeLabel(segment), 'source-timeline-continuity')
    end = segment.endSeconds
  }
  if (Number.isFinite(durationSeconds) && !isWithinSeconds(end, durationSeconds)) report('timeline', 'source-duration')
  if (blocks.length !== segments.length) report('timeline', 'exact-segment-count')
  for (const [position, segment] of segments.entries()) {
    report(videoTimelineRangeLabel(segment), ...validateSegmentBlock(segment, blocks[position]))
  }
  return issues
}

export function assertVideoPromptTimeline(prompt: string, shot: Pick<GeneratedScriptShot, 'timelineSegments' | 'durationSeconds'>): void {
  const issues = validateVideoPromptTimeline(prompt, shot).map(({ range, missing }) => `${range}: ${missing.join(', ')}`)
  if (issues.length > 0) throw new Error(`[VIDEO_PROMPT_TIMELINE_INCOMPLETE] ${issues.join('; ')}`)
}

/** The same in every language, and never rounded. */
export function videoTimelineRangeLabel({ startSeconds, endSeconds }: VideoPromptTimelineRange): string {
  return `[${startSeconds}-${endSeconds}s]`
}

function continuesFrom(previousEnd: number, { startSeconds, endSeconds, durationSeconds }: GeneratedScriptTimelineSegment): boolean {
  return (
    isWithinSeconds(startSeconds, previousEnd) &&
    endSeconds > startSeconds &&
    Number.isFinite(endSeconds) &&
    (!Number.isFinite(durationSeconds) || isWithinSeconds(durationSeconds, endSeconds - startSeconds))
  )
}

function validateSegmentBlock(segment: GeneratedScriptTimelineSegment, block: VideoPromptTimelineBlock | undefined): string[] {
  if (
    !block ||
    !isWithinSeconds(block.startSeconds, segment.startSeconds, MARKER_TOLERANCE_SECONDS) ||
    !isWithinSeconds(block.endSeconds, segment.endSeconds, MARKER_TOLERANCE_SECONDS)
  ) {
    return ['exact-range-and-order']
  }
  const fields = readVideoPromptTimelineFields(block.text)
  const { framing = '', camera = '', motion = '', action = '', speech = '', sound = '' } = fields
  const measures = timelineCameraMeasures([framing, camera, motion].join('\n'))
  // A cutaway may call itself one.
  const setups = [framing, segment.visualMode === 'cutaway' ? camera.replace(/\bcutaway\b/iu, '') : camera, motion, action]
  return [
    ...VIDEO_TIMELINE_FIELDS.filter(({ key }) => isMissingFieldValue(fields[key])).map(({ key }) => key),
    ...validateTimelineCameraMovement(motion),
    ...timelineCameraMeasures(segment.cameraMotion)
      .filter((measure) => !measures.includes(measure))
      .map((measure) => `camera-measure:${measure}`),
    ...(resolveTimelineCameraFocusLock(segment.cameraMotion) && hasCameraFocusChange(motion) ? ['camera-locked-focus'] : []),
    ...(setups.some(hasInternalCameraCut) ? ['one-camera-setup-per-cut'] : []),
    ...validateTimelineSpeech(segment, speech, sound),
  ]
}
