import type { GeneratedScriptShot } from '../../production/generated-script'
import type { TextLanguage } from '../../text-language'
import { joinPresent, promptLanguage } from '../prompt-text'
import { toText } from '../../record-reading'
import { composeStructuredShotTimeline } from './script-shot-timeline'
import { reconcileVideoPromptSourceTimeline } from '../timeline/source-timeline'
import {
  blockMarkerPattern,
  endWithFilm,
  formatTimelineTime,
  formatVideoPromptTimelineRange,
  isMissingFieldValue,
  isWithinSeconds,
  readVideoPromptTimelineFields,
  VIDEO_TIMELINE_FIELDS,
  type VideoPromptTimelineRange,
  type VideoTimelineFieldKey,
  type VideoTimelineFields,
} from '../timeline/timed-video-prompt'
import { normalizeVideoPromptLayout } from '../video/video-prompt-layout'
import { hasTimeRange, VIDEO_PROMPT_MAX_LENGTH } from '../video/video-prompt-length'
import { holdsSpeech } from '../timeline/timeline-speech'
import { assertVideoPromptTimeline, validateVideoPromptTimeline, videoTimelineRangeLabel } from '../timeline/video-prompt-timeline'

/** Both processes have one; the types of this package know neither. */
declare const console: { info(message: string): void }

interface Cut {
  range: VideoPromptTimelineRange
  transition: string
  /** As the unit's own fields tell the cut. */
  source: VideoTimelineFields
  fields: VideoTimelineFields
}

/** The fields that are taken back from the source for a broken rule. */
const RESTORED_FIELDS: readonly [code: RegExp, keys: VideoTimelineFieldKey[]][] = [
  [/^(?:verbatim-speech|speaker|speaker-and-tone|offscreen-speaker|narration-mode|explicit-no-speech)$/u, ['speech']],
  [/^speech-not-sfx$/u, ['sound']],
  [/^camera-(?:measure:|locked-focus$)/u, ['framing', 'camera', 'motion']],
  [/^one-camera-setup-per-cut$/u, ['action', 'motion']],
]

const headingPattern = new RegExp(`${blockMarkerPattern.source}[ \\t]*`, blockMarkerPattern.flags)

/**
 * The prompt to store for a model's rewrite of a unit's prompt. The answer is paid for, so what it left out or got wrong
 * is taken from the unit's own fields instead of refusing it.
 */
export function prepareOptimizedVideoPrompt(answer: string, sourceShot?: GeneratedScriptShot): string {
  const written = openWithoutTransition(normalizeVideoPromptLayout(answer))
  const isOneShot = (sourceShot?.timelineSegments?.length ?? 0) < 2
  const shot = sourceShot && endWithFilm(reconcileVideoPromptSourceTimeline(sourceShot))
  const prompt = isOneShot ? endWithClip(written, shot?.durationSeconds) : written
  if (!shot?.timelineSegments?.length) return prompt
  const issues = validateVideoPromptTimeline(prompt, shot)
  if (issues.length === 0) return prompt
  if (prompt === '' || issues.some(({ missing }) => missing.some((code) => code.startsWith('source-')))) {
    assertVideoPromptTimeline(prompt, shot)
  }

  const authored = readAuthoredBlocks(prompt, shot)
  const isFree = ![...authored.values()].some((block) => Object.values(readVideoPromptTimelineFields(block)).some(isWritten))
  if (isFree && !(hasTimeRange(prompt) && lacksSpokenWords(prompt, shot))) {
    console.info(JSON.stringify({ event: 'video_prompt_timeline_preserved', shotId: shot.id, issues }))
    return prompt
  }

  const recovered = recoverTimeline(authored, shot)
  if (recovered.length > VIDEO_PROMPT_MAX_LENGTH) {
    throw new Error('[VIDEO_PROMPT_TIMELINE_TOO_LONG] The complete recovered timeline exceeds the prompt limit.')
  }
  const cutCount = shot.timelineSegments.length
  const remainingIssues = validateVideoPromptTimeline(recovered, shot)
  console.info(JSON.stringify({ event: 'video_prompt_timeline_recovered', shotId: shot.id, cutCount, issues, remainingIssues }))
  return recovered
}

/**
 * A timeline of other cuts may be another way to film the same. Without the unit's lines it is another scene, unless the user
 * has taken them out of the prompt that was composed anew.
 */
function lacksSpokenWords(prompt: string, shot: GeneratedScriptShot): boolean {
  const { timelineSegments = [], finalPromptStatus, finalPromptPrevious } = shot
  const ofUser = finalPromptStatus === 'stale' ? undefined : [shot, finalPromptPrevious].find((text) => text?.finalPromptSource === 'user')
  return timelineSegments.some(
    ({ dialogueOrNarration: line = '', speechMode }) =>
      speechMode !== 'none' && !holdsSpeech(prompt, line) && holdsSpeech(ofUser?.finalPrompt ?? line, line),
  )
}

const TRANSITION =
  /^(?:(?:hard |smash |match )?cut|dissolve|fade|whip[- ]pan)(?: in| to| from black| transition)*\.?$|^(?:从黑场|由黑场)?(?:硬切|切|叠化|淡|渐变|渐显|甩镜|匹配剪辑)(?:转场|进入|入|至|到)?。?$/iu

/** The film's edit joins the clips. Within the first one's first second there is nothing yet to dissolve from. */
function openWithoutTransition(prompt: string): string {
  const [heading] = prompt.matchAll(headingPattern)
  if (!heading) return prompt
  const start = heading.index + heading[0].length
  const [word = ''] = prompt.slice(start).split('\n', 1)
  if (!TRANSITION.test(word.trim())) return prompt
  return `${prompt.slice(0, start)}${promptLanguage(prompt) === 'zh' ? '开场' : 'Opening'}${prompt.slice(start + word.length)}`
}

/** What a prompt times beyond the end of its clip wouldn't be seen, and a range that ends too early leaves the rest to chance. */
export function endWithClip(prompt: string, clipSeconds = 0): string {
  const ranges = Array.from(prompt.matchAll(headingPattern), ([, start, end]) => ({ start: Number(start), end: Number(end) }))
  const end = Math.max(0, ...ranges.map((range) => range.end))
  if (!(clipSeconds > 0) || end === 0 || isWithinSeconds(end, clipSeconds)) return prompt
  const isLastTooLong = ranges.every(({ start }) => start < clipSeconds)
  const fit = (seconds: number) => {
    if (isLastTooLong) return seconds === end ? clipSeconds : Math.min(seconds, clipSeconds)
    return Math.round((seconds * clipSeconds * 10) / end) / 10
  }
  return prompt.replace(headingPattern, (heading, start: string, last: string) => {
    const range = { startSeconds: fit(Number(start)), endSeconds: fit(Number(last)) }
    return formatVideoPromptTimelineRange(range, heading.includes('秒') ? 'zh' : 'en') + (/\s+$/u.exec(heading)?.[0] ?? '')
  })
}

/** The text of each of the unit's cuts, by range key. Headings of other ranges stay inside the text. */
function readAuthoredBlocks(prompt: string, { timelineSegments = [] }: GeneratedScriptShot): Map<string, string> {
  const keys = new Set(timelineSegments.map(rangeKey))
  const headings = Array.from(prompt.matchAll(headingPattern), ({ 0: heading, 1: start, 2: end, index }) => ({
    key: rangeKey({ startSeconds: Number(start), endSeconds: Number(end) }),
    index,
    textStart: index + heading.length,
  })).filter(({ key }) => keys.has(key))
  const blocks = new Map<string, string>()
  for (const [position, { key, textStart }] of headings.entries()) {
    blocks.set(key, joinPresent([blocks.get(key), prompt.slice(textStart, headings[position + 1]?.index).trim()], '\n'))
  }
  return blocks
}

/** Keeps a range inside a field from being read as a cut. */
function inlinePacing(text: string): string {
  return text.replace(headingPattern, '($1–$2s) ')
}

/** In the language of what was written, which needn't be that of the storyboard. */
function recoverTimeline(written: ReadonlyMap<string, string>, shot: GeneratedScriptShot): string {
  const language = promptLanguage([...written.values()].join('\n') || toText(shot.visualDescription))
  const sourcePrompt = normalizeVideoPromptLayout(composeStructuredShotTimeline(shot, language))
  const authored = readAuthoredBlocks(sourcePrompt, shot)
  const cuts = (shot.timelineSegments ?? []).map((range) => fillCut(range, authored.get(rangeKey(range)), written.get(rangeKey(range))))

  const issues = validateVideoPromptTimeline(renderCuts(cuts, language), shot)
  for (const { range, source, fields } of cuts) {
    const codes = issues.filter((issue) => issue.range === videoTimelineRangeLabel(range)).flatMap(({ missing }) => missing)
    const broken = RESTORED_FIELDS.filter(([pattern]) => codes.some((code) => pattern.test(code)))
    for (const key of broken.flatMap(([, keys]) => keys)) fields[key] = source[key]
  }
  return renderCuts(cuts, language)
}

function fillCut(range: VideoPromptTimelineRange, sourceBlock = '', writtenBlock = ''): Cut {
  const source = readVideoPromptTimelineFields(sourceBlock)
  const fields = readVideoPromptTimelineFields(writtenBlock)
  for (const { key } of VIDEO_TIMELINE_FIELDS) if (!isWritten(fields[key])) fields[key] = source[key]
  return { range, transition: sourceBlock.split('\n', 1).join('').trim(), source, fields }
}

function renderCuts(cuts: readonly Cut[], language: TextLanguage): string {
  const lines = cuts.flatMap(({ range, transition, fields }) => [
    joinPresent([formatVideoPromptTimelineRange(range, language), transition], ' '),
    ...VIDEO_TIMELINE_FIELDS.map((field) => {
      const value = fields[field.key]?.trim()
      return value && `${field[language]}: ${inlinePacing(value)}`
    }),
  ])
  return joinPresent(lines, '\n')
}

/** "延续上镜" asks for the cut before to go on. The validator reports it, but it is the model's choice. */
function isWritten(value: string | undefined): boolean {
  return !isMissingFieldValue(value) || Boolean(value?.trim().startsWith('延续上镜'))
}

function rangeKey({ startSeconds, endSeconds }: VideoPromptTimelineRange): string {
  return `${formatTimelineTime(startSeconds)}:${formatTimelineTime(endSeconds)}`
}
