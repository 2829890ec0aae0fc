/*
 * Interprets camera wording in Chinese and English by regular expressions alone. Field validation
 * splits a movement into its parts, while the other readers pull out measures or judge focus and
 * cuts from free text. A lock on a focus depends on the check for focus changes, which first
 * removes negated phrases. Patterns used with `test` or `exec` carry no `g` flag, so no match
 * position leaks from one call into the next.
 */
import { toText } from '../../record-reading'
import { formatTimelineTime, isMissingFieldValue, VIDEO_TIMELINE_MOTION_PARTS } from './timed-video-prompt'

/** What a cut's camera text says: its movement parts, measures, focus, and whether it hides a second cut. */

const MEASURE_UNITS: readonly { written: string; unit: string; divisor?: number }[] = [
  { written: 'mm|毫米|millimet(?:re|er)s?', unit: 'mm' },
  { written: 'cm|厘米|centimet(?:re|er)s?', unit: 'm', divisor: 100 },
  { written: 'm|米|met(?:re|er)s?', unit: 'm' },
  { written: 'deg|degrees?|°|度', unit: 'deg' },
  { written: 's|secs?|seconds?|秒', unit: 's' },
]
/**
 * Holds one capture group per row of the unit table, in the same order, so `written` may contain
 * none of its own. The lookahead keeps "3 min" from reading as 3 m, and the lookbehind keeps a
 * match from starting inside a number.
 */
const measurePattern = new RegExp(
  `(?<![\\d.])(\\d+(?:\\.\\d+)?)\\s*(?:${MEASURE_UNITS.map(({ written }) => `(${written})`).join('|')})(?![a-z])`,
  'giu',
)

/**
 * Shared by the next two patterns, so that a change which can be detected can also be negated.
 */
const ENGLISH_FOCUS_CHANGE = '(?:rack(?:ing)? focus|(?:shift(?:s|ing)?|pull(?:s|ing)?|chang(?:es?|ing)) (?:the )?focus)'
const NO_FOCUS_CHANGE = new RegExp(
  `(?:不[得要能会]?|禁止|避免)\\s*转焦|不[因随][^，。;；\\n]{0,18}?转焦|\\b(?:do not|does not|don't|never|without|no)\\s+${ENGLISH_FOCUS_CHANGE}\\b`,
  'giu',
)
const FOCUS_CHANGE = new RegExp(`转焦|焦点[^，。;；\\n]{0,18}(?:转到|转至|转向|转移|移向|落向)|\\b${ENGLISH_FOCUS_CHANGE}\\b`, 'iu')
const FOCUS_LOCKS = [
  /焦点\s*[:：]?\s*(?:始终)?\s*(?:锁定|保持)\s*([^，。;；\n]+)/u,
  /\bfocus\s*:?\s*(?:remains?\s+)?(?:locked|fixed)\s+(?:on\s+)?([^.;\n]+)/iu,
]

/**
 * The Chinese patterns want a camera word, an adverb or a shot size around 切, so 他切到手指 is no cut.
 */
const INTERNAL_CUTS = [
  /(?:镜头|画面)(?:再|又|快速|突然|直接|立即|瞬间|随即|随后|然后)?切(?:[到向至]|换[到至])/u,
  /(?:再|又|随后|然后|接着)(?:硬|快速)?切[到向至]|切入(?:特写|近景|中景|远景)|正反打|蒙太奇/u,
  /\b(?:then (?:hard )?cuts? to|(?:camera|frame) (?:quickly |suddenly )?cuts? to|cutaway|shot[-\s/]reverse[-\s/]shot|montage)\b/iu,
]

const MOTION_LABEL = /^\s*(?:(?:运镜|Camera movement)\s*[:：]\s*)+/iu
const FRAMING_WORDS = /远景|全景|中景|近景|特写|构图|机位|\b(?:wide|medium|close[- ]?up|framing|composition|camera position)\b/iu
const FOCUS_TARGET = /^(?:聚焦|对焦|焦点|focus(?:ed|ing)?\b)/iu

/** The codes of the movement parts that a camera movement field lacks, repeats or leaves open. */
export function validateTimelineCameraMovement(motion: string): string[] {
  const clauses = motion.replace(MOTION_LABEL, '').split(/[;；]/u)
  return VIDEO_TIMELINE_MOTION_PARTS.flatMap(({ key, zh, en }) => {
    const part = new RegExp(`^\\s*(?:${zh}|${en})\\s*[:：](.*)$`, 'isu')
    // A clause of another part adds nothing, while a heading with an empty value adds an empty
    // string, so the length counts headings.
    const values = clauses.flatMap((clause) => part.exec(clause)?.[1]?.trim() ?? [])
    const [value = ''] = values
    // 聚焦杯子 tells where the focus ends, not the camera; 近景，聚焦杯子 also frames and passes.
    if (key === 'end' && FOCUS_TARGET.test(value) && !FRAMING_WORDS.test(value)) return ['camera-end-position-not-focus']
    return values.length === 1 && !isMissingFieldValue(value) ? [] : [`camera-${key}`]
  })
}

/** Lens, travel, angle and time in the text, each once in one notation: "30厘米" is "0.3m". */
export function timelineCameraMeasures(text: string | undefined): string[] {
  const measures = Array.from(toText(text).matchAll(measurePattern), ([, amount, ...units]) => {
    // The position of the one group that matched is the row of its unit: 30厘米 finds the divisor
    // 100 and gives 0.3 with m.
    const { unit = '', divisor = 1 } = MEASURE_UNITS[units.findIndex(Boolean)] ?? {}
    return `${formatTimelineTime(Number(amount) / divisor)}${unit}`
  })
  return [...new Set(measures)]
}

export function hasCameraFocusChange(text: string): boolean {
  return FOCUS_CHANGE.test(text.replace(NO_FOCUS_CHANGE, ''))
}

/** What the authored camera keeps in focus, if it does. */
export function resolveTimelineCameraFocusLock(text: string | undefined): string | undefined {
  // A change anywhere in the text outweighs a lock, even one that is stated first.
  if (!text || hasCameraFocusChange(text)) return undefined
  const lock = FOCUS_LOCKS.map((pattern) => pattern.exec(text)).find(Boolean)
  return lock?.[1]?.trim() || undefined
}

export function hasInternalCameraCut(text: string): boolean {
  return INTERNAL_CUTS.some((pattern) => pattern.test(text))
}
