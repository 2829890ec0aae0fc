import type { TextLanguage } from '../../text-language'
import { formatTime } from '../../prompts/writing/segment-summary'

const NUMBER = '\\d+(?:\\.\\d+)?'
const UNIT = '(?:秒|(?:seconds?|secs?|s)(?![a-z]))'

/** One timed range of an action progression, such as "[0-2.5秒]" or "2.5s to 4s" with a dash. */
export const TIMED_ACTION_RANGE_PATTERN = new RegExp(
  `(?:\\[\\s*)?(${NUMBER})\\s*${UNIT}?\\s*[-–—~～至到]\\s*(${NUMBER})\\s*${UNIT}(?:\\s*\\])?`,
  'gi',
)

const TOLERANCE_SECONDS = 0.05
const MINIMUM_PHASE_SECONDS = 0.5
/** An action ends on a hold that gets no longer with the shot. */
const MAXIMUM_HOLD_SECONDS = 1

interface TimedRange {
  start: number
  end: number
  /** Where the range is written. */
  from: number
  to: number
}

/** Three to five ranges that follow each other from the first to the last moment of a shot. */
export function hasCompleteTimedActionProgression(text: string, durationSeconds: number): boolean {
  return isComplete(readRanges(text), durationSeconds)
}

/** Lays the phases of a complete progression over another duration; any other text stays as it is. */
export function retimeTimedActionProgression(text: string, previousSeconds: number, nextSeconds: number, language: TextLanguage): string {
  const ranges = readRanges(text)
  if (previousSeconds === nextSeconds || !isComplete(ranges, previousSeconds)) return text
  const ends = dividePhases(
    ranges.map((range) => range.end - range.start),
    nextSeconds,
  )
  return ranges
    .map((range, position) => {
      const phase = text.slice(range.to, ranges[position + 1]?.from).trim()
      const times = [ends[position - 1] ?? 0, ends[position] ?? nextSeconds].map(formatTimedActionSecond)
      return `[${times.join('-')}${language === 'zh' ? '秒' : 's'}] ${phase.replace(/^[,，:：]\s*/u, '')}`
    })
    .join('\n')
}

/**
 * Gives a complete progression more or less time in its middle: the opening phase and a closing hold keep theirs, and
 * every phase its wording. Nothing when that isn't possible.
 */
export function stretchTimedActionProgression(text: string, previousSeconds: number, nextSeconds: number): string | undefined {
  if (previousSeconds === nextSeconds) return text
  const ranges = readRanges(text)
  const [first] = ranges
  const last = ranges.at(-1)
  if (!first || !last || !isComplete(ranges, previousSeconds)) return undefined
  const holdSeconds = Math.min(MAXIMUM_HOLD_SECONDS, previousSeconds - last.start)
  const activeSeconds = last.start - first.end
  if (activeSeconds <= 0 || holdSeconds <= 0) return undefined
  const scale = (nextSeconds - holdSeconds - first.end) / activeSeconds
  const ends = ranges.map((range) => (range === last ? nextSeconds : first.end + (range.end - first.end) * scale))

  let position = 0
  const stretched = text.replace(TIMED_ACTION_RANGE_PATTERN, (range) => {
    const times = [ends[position - 1] ?? 0, ends[position] ?? nextSeconds].map(formatTime)
    position += 1
    return range.replace(new RegExp(NUMBER, 'g'), () => times.shift() ?? '')
  })
  return hasCompleteTimedActionProgression(stretched, nextSeconds) ? stretched : undefined
}

function formatTimedActionSecond(seconds: number): string {
  return String(Math.round(seconds * 10) / 10)
}

function readRanges(text: string): TimedRange[] {
  return Array.from(text.matchAll(TIMED_ACTION_RANGE_PATTERN), (match) => ({
    start: Number(match[1]),
    end: Number(match[2]),
    from: match.index,
    to: match.index + match[0].length,
  }))
}

function isComplete(ranges: readonly TimedRange[], durationSeconds: number): boolean {
  const meets = (first: number, second: number) => Math.abs(first - second) <= TOLERANCE_SECONDS
  return (
    ranges.length >= 3 &&
    ranges.length <= 5 &&
    ranges.every((range, position) => range.end > range.start && meets(range.start, ranges[position - 1]?.end ?? 0)) &&
    meets(ranges.at(-1)?.end ?? 0, durationSeconds)
  )
}

/** Where each phase ends: no phase vanishes, a short closing hold stays one, and the rest is shared out in proportion. */
function dividePhases(lengths: readonly number[], totalSeconds: number): number[] {
  const lastLength = lengths.at(-1) ?? 0
  const holdSeconds = lastLength <= MAXIMUM_HOLD_SECONDS ? Math.max(MINIMUM_PHASE_SECONDS, lastLength) : 0
  const shared = holdSeconds > 0 ? lengths.slice(0, -1) : lengths
  const sharedLength = shared.reduce((total, length) => total + length, 0)
  const freeSeconds = totalSeconds - holdSeconds - shared.length * MINIMUM_PHASE_SECONDS
  let end = 0
  const ends = shared.map((length) => {
    end += MINIMUM_PHASE_SECONDS + (freeSeconds * length) / sharedLength
    return end
  })
  return holdSeconds > 0 ? [...ends, totalSeconds] : ends
}
