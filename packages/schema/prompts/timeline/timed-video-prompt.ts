import { toText } from '../../record-reading'
import type { GeneratedScript, GeneratedScriptShot } from '../../production/generated-script'
import type { TextLanguage } from '../../text-language'
import { joinPresent } from '../prompt-text'
import { findQuotedPassages } from '../quoted-passages'

/**
 * The prompt of a clip that plays several cuts: one block a cut, opened by its time range at the start of a line, with
 * eight labelled fields.
 */

export interface VideoPromptTimelineRange {
  startSeconds: number
  endSeconds: number
}

export interface VideoPromptTimelineBlock extends VideoPromptTimelineRange {
  text: string
}

/** In the order in which they are written. */
export const VIDEO_TIMELINE_FIELDS = [
  { key: 'scene', zh: '场景', en: 'Scene', aliases: ['场景与空间', '场景位置', 'Scene location'] },
  { key: 'framing', zh: '景别与构图', en: 'Framing', aliases: ['景别构图', '景别', '构图', 'Framing and composition'] },
  { key: 'camera', zh: '机位', en: 'Camera position', aliases: ['机位与视角', '机位角度', 'Camera angle'] },
  { key: 'motion', zh: '运镜', en: 'Camera movement', aliases: ['镜头运动', 'Camera motion'] },
  {
    key: 'action',
    zh: '画面',
    en: 'Frame',
    aliases: ['动作与表演', '动作', '表演', '可见动作与表演', '画面内容', 'Action', 'Action and performance', 'Frame contents'],
  },
  { key: 'speech', zh: '台词', en: 'Speech', aliases: ['对白', 'Dialogue', '台词与旁白'] },
  { key: 'sound', zh: '音效', en: 'SFX', aliases: ['声音', '环境音', 'Sound effects', 'Sound'] },
  { key: 'lighting', zh: '光影', en: 'Lighting', aliases: ['光影与氛围', '光照', 'Lighting and mood', 'Lighting/mood'] },
] as const

export type VideoTimelineFieldKey = (typeof VIDEO_TIMELINE_FIELDS)[number]['key']
export type VideoTimelineFields = Partial<Record<VideoTimelineFieldKey, string>>

/** The parts of the camera movement field, in order. */
export const VIDEO_TIMELINE_MOTION_PARTS = [
  { key: 'start', zh: '起点', en: 'Start' },
  { key: 'path', zh: '路径与速度', en: 'Path and speed' },
  { key: 'end', zh: '终点', en: 'End' },
  { key: 'focus', zh: '焦点', en: 'Focus' },
] as const

/** What the speech field of a silent cut says. */
export const VIDEO_TIMELINE_SILENCE = { zh: '无对白、无旁白。', en: 'No dialogue or narration.' } as const

/** The script shot that a video prompt is written for. */
export interface VideoPromptSource {
  sourceScript?: GeneratedScript
  sourceScriptShotId?: string
  /** Counts only without an id. */
  sourceScriptShotIndex?: number
  durationSeconds?: number
}

const NUMBER = '(?<!\\d)\\d+(?:\\.\\d+)?'
const UNIT = '(?:秒|(?:seconds?|secs?|s)(?![a-z]))'

/**
 * A time range however it is written and wherever it stands, with the punctuation after it. Its groups are the start, the
 * start's unit, the end and the end's unit.
 */
export const videoPromptAnyTimelineRangePattern = new RegExp(
  `\\[?(${NUMBER})(?:\\s*(${UNIT}))?\\s*[-–—~～至到]\\s*(${NUMBER})\\s*(${UNIT})\\]?\\s*[,，:：]?\\s*`,
  'giu',
)
/** A time range that opens a line. Its groups are the start and the end. */
export const blockMarkerPattern = new RegExp(
  `^[^\\S\\n]*\\[(${NUMBER})(?:\\s*(?:秒|s))?\\s*[-–—~～]\\s*(${NUMBER})\\s*(?:秒|seconds?|secs?|s)\\]`,
  'gimu',
)

const FIELD_LABELS = VIDEO_TIMELINE_FIELDS.flatMap(({ key, zh, en, aliases }) =>
  [zh, en, ...aliases].map((label) => ({ key, label: label.toLowerCase() })),
).sort((first, second) => second.label.length - first.label.length)
const FIELD_KEYS = new Map(FIELD_LABELS.map(({ key, label }) => [label, key]))
const fieldHeadingPattern = new RegExp(
  `(^|[。；;”"」』）)])[^\\S\\n]*(${FIELD_LABELS.map(({ label }) => label).join('|')})[^\\S\\n]*[:：]`,
  'gimu',
)
const speechLinePattern = /^[^\S\n]*(?:对白|旁白|独白|Dialogue|Narration)\s+[@＠]?[^\n:：]{1,80}?[（(][^\n（()）]+[)）]\s*[:：]/gimu
const MAIN_ACTION_LABELS = ['画面', 'frame']
const CUT_OPENING = /^(?:硬切|切入|Hard cut)[。.!！]?/iu
const SCENE_LINE = /室内|室外|内景|外景|\b(?:interior|exterior)\b|\b(?:INT|EXT)\./iu
const PLACEHOLDER =
  /^(?:同上|同前|延续上镜|略|待补充|未指定|未提供|same(?: as (?:above|before|previous))?|as above|tbd|n\/a|unspecified)[。.!！\s]*$/iu

const TIMELINE_TOLERANCE_SECONDS = 0.05
const PHASE_SECONDS = 3
const MAXIMUM_PHASES = 5

export function formatTimelineTime(seconds: number): string {
  return Number.isFinite(seconds) ? String(Number(seconds.toFixed(6))) : '0'
}

export function formatVideoPromptTimelineRange({ startSeconds, endSeconds }: VideoPromptTimelineRange, language: TextLanguage): string {
  return `[${formatTimelineTime(startSeconds)}-${formatTimelineTime(endSeconds)}${language === 'zh' ? '秒' : 's'}]`
}

/** Every time range in the text, however it is written. */
export function parseVideoPromptTimelineRanges(value: unknown): VideoPromptTimelineRange[] {
  return Array.from(toText(value).matchAll(videoPromptAnyTimelineRangePattern), ([, start, , end]) => ({
    startSeconds: Number(start),
    endSeconds: Number(end),
  }))
}

/** The blocks of a timed prompt, and the text that wrongly stands before the first. */
export function readVideoPromptTimelineBlocks(prompt: string): { lead: string; blocks: VideoPromptTimelineBlock[] } {
  const markers = [...prompt.matchAll(blockMarkerPattern)]
  return {
    lead: prompt.slice(0, markers[0]?.index).trim(),
    blocks: markers.map((marker, position) => ({
      startSeconds: Number(marker[1]),
      endSeconds: Number(marker[2]),
      text: prompt.slice(marker.index + marker[0].length, markers[position + 1]?.index).trim(),
    })),
  }
}

/** What is timed to happen up to then. A storyboard's rows run on a little behind their cut. */
export function endTimedText(text: string, seconds: number): string {
  const { lead, blocks } = readVideoPromptTimelineBlocks(text)
  if (blocks.every(({ endSeconds }) => endSeconds <= seconds)) return text
  const language = /\d\s*秒\s*\]/u.test(text) ? 'zh' : 'en'
  const played = blocks.filter(({ startSeconds }) => startSeconds < seconds - TIMELINE_TOLERANCE_SECONDS)
  const told = played.map(({ text: phase, ...range }) => {
    const endSeconds = Math.min(range.endSeconds, seconds)
    return `${formatVideoPromptTimelineRange({ ...range, endSeconds }, language)} ${phase}`
  })
  return joinPresent([lead, ...told], '\n')
}

/** Times that were rounded on their way through a prompt still count as equal. */
export function isWithinSeconds(first: number, second: number, tolerance = TIMELINE_TOLERANCE_SECONDS): boolean {
  return Math.abs(first - second) <= tolerance + 1e-9
}

/** Three to five phases that fill the duration without a gap. */
export function isCompleteVideoPromptTimeline(ranges: readonly VideoPromptTimelineRange[], durationSeconds: number): boolean {
  if (ranges.length < 3 || ranges.length > 5) return false
  let end = 0
  for (const { startSeconds, endSeconds } of ranges) {
    if (!isWithinSeconds(startSeconds, end) || !(endSeconds > startSeconds)) return false
    end = endSeconds
  }
  return isWithinSeconds(end, durationSeconds)
}

export function findVideoPromptSourceShot({
  sourceScript,
  sourceScriptShotId: id,
  sourceScriptShotIndex: index,
}: VideoPromptSource): GeneratedScriptShot | undefined {
  return sourceScript?.shots.find((shot) => (id ? shot.id === id : shot.index === index))
}

/** The unit as the film shows it. The clip of a single shot is ordered a little longer, and what is said there would get lost. */
export function endWithFilm(shot: GeneratedScriptShot): GeneratedScriptShot {
  const { timelineSegments: segments, editorialDurationSeconds: durationSeconds = 0 } = shot
  if ((segments?.length ?? 0) > 1 || durationSeconds <= 0 || durationSeconds >= shot.durationSeconds) return shot
  const timelineSegments = segments?.map((segment) => ({ ...segment, endSeconds: durationSeconds, durationSeconds }))
  return { ...shot, durationSeconds, timelineSegments }
}

/** The time ranges that the prompt of a shot must have: its cuts, else its planned phases, else an even pacing. */
export function resolveVideoPromptTimelineRanges(source: VideoPromptSource): VideoPromptTimelineRange[] {
  const given = findVideoPromptSourceShot(source)
  const shot = given && endWithFilm(given)
  const cuts = (shot?.timelineSegments ?? [])
    .map(({ startSeconds, endSeconds }) => ({ startSeconds, endSeconds }))
    .filter(({ startSeconds, endSeconds }) => Number.isFinite(startSeconds) && Number.isFinite(endSeconds) && endSeconds > startSeconds)
  if (cuts.length > 0) return cuts

  const durationSeconds = roundClipSeconds(shot?.durationSeconds ?? source.durationSeconds)
  if (durationSeconds === undefined) return []
  const phases = parseVideoPromptTimelineRanges(shot?.directorPlan?.actionProgression)
    .filter(({ startSeconds }) => startSeconds < durationSeconds)
    .map((phase) => ({ ...phase, endSeconds: Math.min(phase.endSeconds, durationSeconds) }))
  return isCompleteVideoPromptTimeline(phases, durationSeconds) ? phases : paceClip(durationSeconds)
}

/** The length of a clip as prompts name it: hundredths, and at least one second. */
export function roundClipSeconds(seconds: number | undefined): number | undefined {
  return Number.isFinite(seconds) ? Math.max(1, Math.round(Number(seconds) * 100) / 100) : undefined
}

/** Reads the labelled fields of one block. A field without a heading is absent. */
export function readVideoPromptTimelineFields(block: string): VideoTimelineFields {
  const headings = findFieldHeadings(block)
  const actions = headings.filter(({ key }) => key === 'action')
  const mainAction = actions.find(({ label }) => MAIN_ACTION_LABELS.includes(label)) ?? actions[0]
  const fields: VideoTimelineFields = {}
  for (const [position, heading] of headings.entries()) {
    const { key, valueStart } = heading
    if (key === 'action' && heading !== mainAction) continue
    const value = block.slice(valueStart, headings[position + 1]?.start).trim()
    fields[key] = fields[key] && value ? `${fields[key]}\n${value}` : fields[key] || value
  }
  if (headings[0] && !fields.scene) {
    const opening = block.slice(0, headings[0].start).trim().replace(CUT_OPENING, '').trim()
    if (SCENE_LINE.test(opening)) fields.scene = opening
  }
  return fields
}

/** A field that only refers elsewhere says nothing to a generator. */
export function isMissingFieldValue(value: string | undefined): boolean {
  const text = toText(value)
  return text === '' || PLACEHOLDER.test(text)
}

function findFieldHeadings(block: string) {
  const quotes = findQuotedPassages(block, 'double')
  const labelled = Array.from(block.matchAll(fieldHeadingPattern), ({ 0: heading, 1: mark = '', 2: name = '', index }) => {
    const label = name.toLowerCase()
    const start = index + heading.indexOf(name, mark.length)
    return { key: FIELD_KEYS.get(label) ?? 'action', label, start, valueStart: index + heading.length }
  })
  // These lines tell who speaks, so they belong to the speech.
  const spoken = Array.from(block.matchAll(speechLinePattern), ({ index }) => {
    return { key: 'speech' as const, label: '', start: index, valueStart: index }
  })
  return [...labelled, ...spoken]
    .filter(({ start }) => !quotes.some((quote) => start > quote.start && start < quote.end))
    .sort((first, second) => first.start - second.start)
}

/** Phases of about three seconds that change on half seconds. */
function paceClip(durationSeconds: number): VideoPromptTimelineRange[] {
  const count = Math.min(Math.max(Math.round(durationSeconds / PHASE_SECONDS), 1), MAXIMUM_PHASES)
  const boundaryAt = (position: number) => (position === count ? durationSeconds : Math.round((durationSeconds / count) * position * 2) / 2)
  return Array.from({ length: count }, (_, position) => ({ startSeconds: boundaryAt(position), endSeconds: boundaryAt(position + 1) }))
}
