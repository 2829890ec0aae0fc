import { extractInlineVideoDialogue } from '../../production/voices/dialogue'
import { escapePattern, joinPresent, normalizeMultiline } from '../prompt-text'
import { readSpokenPlaces } from '../quoted-passages'
import { VIDEO_TIMELINE_FIELDS, VIDEO_TIMELINE_SILENCE, videoPromptAnyTimelineRangePattern } from '../timeline/timed-video-prompt'
import { VIDEO_PROMPT_SECTION_ALIASES, type VideoPromptSectionKey } from './video-prompt-labels'
import { removeWorldStyle } from './world-style-section'

/** Video prompts come from many hands. These rules bring them into one layout and read them. */

const SECTION_KEYS = new Map([...VIDEO_PROMPT_SECTION_ALIASES.zh, ...VIDEO_PROMPT_SECTION_ALIASES.en])
const LABELS = [...SECTION_KEYS.keys()].sort((first, second) => second.length - first.length)
const sectionLabelPattern = new RegExp(`(${LABELS.map(escapePattern).join('|')})[^\\S\\n]*[:：][^\\S\\n]*`, 'gu')
// The framing field may share its line with the range that opens the block.
const EDITORIAL_BLOCK = /^[^\S\n]*(?:\[[^[\]\n]*\][^\S\n]*)?(?:景别与构图|Framing)[^\S\n]*[:：]/imu

const NUMBER = '(?<!\\d)\\d+(?:\\.\\d+)?'
const BLANKS = '[^\\S\\n]*'
const WORD_UNIT = `${BLANKS}(?:seconds?|sec|s)${BLANKS}`
const timelineRangePattern = new RegExp(
  `${NUMBER}(?:${WORD_UNIT}-${BLANKS}${NUMBER}${WORD_UNIT}|${BLANKS}-${BLANKS}${NUMBER}${BLANKS}(?:s|秒))`,
  'giu',
)
const pointTimePattern = new RegExp(`${NUMBER}${BLANKS}(?:s|秒)`, 'giu')

const SILENCE: readonly string[] = Object.values(VIDEO_TIMELINE_SILENCE)
const ATTRIBUTED_SPEECH = /(?:^|[;,，；\s])[@＠]?[^\s:：;,，；@＠"“”「」『』'‘’]{1,80}\s*(?:[(（][^)）]{1,120}[)）]\s*)?[:：]\s*["“「『'‘]/u

/** Every known section and every time range on a line of its own; a World style is left out. */
export function normalizeVideoPromptLayout(value: unknown): string {
  const text = normalizeMultiline(value)
  const editorial = EDITORIAL_BLOCK.test(text)
  const isSpoken = readSpokenPlaces(text)
  const sections = editorial
    ? text
    : text.replace(sectionLabelPattern, (heading, label: string, offset: number) =>
        isSpoken(offset) ? heading : `${lineBreakBefore(text, offset)}${label}: `,
      )
  return joinPresent(normalizeVideoPromptTimelineLayout(sections, editorial).split('\n').map(removeWorldStyle), '\n')
}

/** Writes the time ranges of a timed prompt in their canonical form. In editorial blocks only those that open a line count. */
function normalizeVideoPromptTimelineLayout(text: string, editorialBlocks = false): string {
  if (!hasExplicitTimeline(text)) return text
  const isSpoken = readSpokenPlaces(text)
  return text.replace(
    videoPromptAnyTimelineRangePattern,
    (range, start: string, startUnit: string | undefined, end: string, endUnit: string, offset: number) => {
      if (isSpoken(offset)) return range
      const lineBreak = lineBreakBefore(text, offset)
      if (editorialBlocks && lineBreak !== '') return range
      return `${lineBreak}[${start}-${end}${`${startUnit}${endUnit}`.includes('秒') ? '秒' : 's'}] `
    },
  )
}

/** Whether the prompt tells at least twice when something happens. */
export function hasExplicitTimeline(text: string): boolean {
  const plain = text.replace(/[–—~～至到]/gu, '-')
  const isSpoken = readSpokenPlaces(plain)
  return [timelineRangePattern, pointTimePattern].some(
    (pattern) => Array.from(plain.matchAll(pattern)).filter(({ index }) => !isSpoken(index)).length >= 2,
  )
}

/** The text of the primary shot, else the whole prompt. */
export function extractPrimaryShotFromVideoPrompt(value: unknown): string {
  const prompt = normalizeVideoPromptLayout(value)
  return /(?:主镜头|Primary shot)[:：](.*)/u.exec(prompt)?.[1]?.trim() || prompt
}

/** The dialogue fields of the prompt, else the lines in which a named speaker says something. */
export function extractDialogueFromVideoPrompt(value: unknown): string | undefined {
  const lines = normalizeVideoPromptLayout(value).split('\n')
  const dialogue: string[] = []
  let reading = false
  for (const line of lines) {
    const inline = extractInlineVideoDialogue(line)
    const field = inline ? undefined : parseVideoPromptSection(line)
    if (inline) reading = inline.continues
    else if (field) reading = field.key === 'dialogue'
    const text = inline?.text ?? field?.value ?? line
    if ((reading || inline) && !SILENCE.includes(text)) dialogue.push(text)
  }
  const attributed = () => lines.filter((line) => ATTRIBUTED_SPEECH.test(line)).join('\n')
  return joinPresent(dialogue, '\n') || attributed() || undefined
}

/** Reads a line that is a label, a colon and a value. */
export function parseVideoPromptSection(line: string): { key: VideoPromptSectionKey; value: string } | undefined {
  const [, name = '', value = ''] = /^([^:：]+)[:：](.*)$/su.exec(line) ?? []
  const label = name.trim()
  const field = VIDEO_TIMELINE_FIELDS.find(({ zh, en }) => zh === label || en.toLowerCase() === label.toLowerCase())
  const key = SECTION_KEYS.get(label) ?? (field && (field.key === 'speech' ? 'dialogue' : 'visualAction'))
  return key && { key, value: value.trim() }
}

/** Nothing where only blanks stand before the place on its line. */
function lineBreakBefore(text: string, offset: number): string {
  let index = offset - 1
  while (index >= 0 && /[^\S\n]/u.test(text.charAt(index))) index -= 1
  return index < 0 || text.charAt(index) === '\n' ? '' : '\n'
}
