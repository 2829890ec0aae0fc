import { normalizeMultiline } from '../prompt-text'
import { withoutContractTimes } from './runtime-contract'
import { parseVideoPromptTimelineRanges } from '../timeline/timed-video-prompt'

/** UTF-16 code units, as generators count. */
export const VIDEO_PROMPT_MAX_LENGTH = 30_000

export const VIDEO_PROMPT_TRUNCATION_MARKER =
  '\n[Prompt middle omitted to fit provider limit; preserve the states and constraints before and after this marker.]\n'

const HEAD_SHARE = 0.6

/** Fits a composed prompt to the limit. A timed prompt fails instead, since its ranges only work together. */
export function boundComposedVideoPrompt(composed: string): { prompt: string; truncatedMiddle: boolean } {
  const truncatedMiddle = composed.length > VIDEO_PROMPT_MAX_LENGTH
  if (truncatedMiddle && hasTimeRange(composed)) {
    throw new Error('[VIDEO_PROMPT_TIMELINE_TOO_LONG] Split the generation unit; its complete timeline exceeds the prompt limit.')
  }
  return { prompt: truncateVideoPromptPreservingEnds(composed, VIDEO_PROMPT_MAX_LENGTH), truncatedMiddle }
}

/** Leaves out the middle of a text that is too long. */
export function truncateVideoPromptPreservingEnds(value: unknown, maxLength: number): string {
  const text = normalizeMultiline(value)
  if (text.length <= maxLength) return text
  const room = maxLength - VIDEO_PROMPT_TRUNCATION_MARKER.length
  if (room <= 0) return cutHead(text, maxLength)
  const headLength = Math.ceil(room * HEAD_SHARE)
  return `${cutHead(text, headLength)}${VIDEO_PROMPT_TRUNCATION_MARKER}${cutTail(text, room - headLength)}`
}

/** Whether somebody gave the prompt times; those in our own rules don't count. */
export function hasTimeRange(prompt: string): boolean {
  return parseVideoPromptTimelineRanges(withoutContractTimes(prompt)).length > 0
}

/** Half a character at the cut would make the request invalid. */
function cutHead(text: string, length: number): string {
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/u, '')
}

function cutTail(text: string, length: number): string {
  return text.slice(text.length - length).replace(/^[\uDC00-\uDFFF]/u, '')
}
