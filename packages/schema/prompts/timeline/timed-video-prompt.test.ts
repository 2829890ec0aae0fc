/*
 * Pins how time ranges, blocks and labelled fields are read out of a timed prompt, and how ranges
 * are chosen for a shot and written back. Most cases sit in tables whose rows become one test
 * each, named after the row. Shots and segments are cast from partial objects, so a row holds just
 * the properties that its case depends on.
 */
import { expect, test } from 'vitest'
import type { GeneratedScriptShot } from '../../production/generated-script'
import {
  formatVideoPromptTimelineRange,
  isCompleteVideoPromptTimeline,
  parseVideoPromptTimelineRanges,
  readVideoPromptTimelineBlocks,
  readVideoPromptTimelineFields,
  resolveVideoPromptTimelineRanges,
} from './timed-video-prompt'

const range = (startSeconds: number, endSeconds: number) => ({ startSeconds, endSeconds })

/**
 * The loose range pattern reads 0 to 3 seconds in each text, but a block needs a bracketed range
 * at the start of a line. `[0至3秒]` opens none because the marker takes dashes and tildes, not 至,
 * and `[0 sec - 3 sec]` because the first number may carry 秒 or s but not sec.
 */
const ranges = [
  { text: '[0-3s]', opensBlock: true },
  { text: '  [0-3秒]门外', opensBlock: true },
  { text: '[0 - 3 s]', opensBlock: true },
  { text: '[0s–3s]', opensBlock: true },
  { text: '[0~3 seconds]', opensBlock: true },
  { text: '[0-3SEC]', opensBlock: true },
  { text: '0-3s', opensBlock: false },
  { text: '[0至3秒]', opensBlock: false },
  { text: '[0 sec - 3 sec]', opensBlock: false },
  { text: '第一段 0到3秒，人物起身', opensBlock: false },
  { text: 'then [0-3s]', opensBlock: false },
]
for (const { text, opensBlock } of ranges) {
  test(`reads the range of "${text}"${opensBlock ? ', which opens a block' : ''}`, () => {
    expect(parseVideoPromptTimelineRanges(text)).toEqual([range(0, 3)])
    expect(readVideoPromptTimelineBlocks(text).blocks).toHaveLength(opensBlock ? 1 : 0)
  })
}

test('takes no number without a whole unit for a range', () => {
  // The bare `[0-3]` has no unit, and the s of "sets" is followed by a letter, which the unit
  // pattern refuses.
  expect(parseVideoPromptTimelineRanges('[0-3] 5-6 sets, 2.5–6 seconds: go')).toEqual([range(2.5, 6)])
})

test('finds blocks whose marker stands right under another one', () => {
  // A marker match ends at its bracket. If it also took the line break and indent behind it, `^`
  // could no longer match at the second marker. The first block stays in the list with empty text.
  expect(readVideoPromptTimelineBlocks('intro\n[0-3s]\n  [3-6s] go')).toEqual({
    lead: 'intro',
    blocks: [
      { ...range(0, 3), text: '' },
      { ...range(3, 6), text: 'go' },
    ],
  })
})

/**
 * A phase after the first starts `gap` seconds behind the previous end. The first row gives starts
 * of 0, 2.02, 5.02 and 8.02, and its end of 10.04 is within 0.05 of 10; a gap of 0.06 is beyond
 * that tolerance.
 */
const timelines = [
  { name: 'small gaps', ends: [2, 5, 8, 10.04], gap: 0.02, complete: true },
  { name: 'a gap of 0.06 seconds', ends: [2, 5, 8, 10], gap: 0.06, complete: false },
  { name: 'two phases', ends: [5, 10], gap: 0, complete: false },
  { name: 'six phases', ends: [1, 2, 3, 4, 5, 10], gap: 0, complete: false },
  { name: 'a phase that ends where it starts', ends: [5, 5, 10], gap: 0, complete: false },
]
for (const { name, ends, gap, complete } of timelines) {
  test(`a timeline with ${name} is ${complete ? '' : 'not '}complete`, () => {
    const phases = ends.map((end, position) => range(position === 0 ? 0 : (ends[position - 1] ?? 0) + gap, end))
    expect(isCompleteVideoPromptTimeline(phases, 10)).toBe(complete)
  })
}

const segment = (startSeconds: number, endSeconds: number) =>
  ({ startSeconds, endSeconds }) as NonNullable<GeneratedScriptShot['timelineSegments']>[number]
const planned = (actionProgression: string) => ({ directorPlan: { actionProgression } })
/**
 * Rows follow the order of fallback. The cut from 6 to 5 is dropped, and the one left wins over
 * the plan though it doesn't fill the 10 seconds. A single planned phase is too few, so 10 seconds
 * are paced as three phases, with 3.33 and 6.67 rounded to 3.5 and 6.5. A length of 0.4 is first
 * raised to 1.
 */
const choices = [
  {
    name: 'the usable cuts',
    shot: { timelineSegments: [segment(0, 4), segment(6, 5)], ...planned('0-3s 3-6s 6-10s') },
    expected: [range(0, 4)],
  },
  { name: 'the planned phases', shot: planned('0-3s起身，3-6s走，6-10秒停'), expected: [range(0, 3), range(3, 6), range(6, 10)] },
  { name: 'an even pacing', shot: planned('0-3s起身'), expected: [range(0, 3.5), range(3.5, 6.5), range(6.5, 10)] },
  { name: 'one phase for a short clip', shot: { durationSeconds: 0.4 }, expected: [range(0, 1)] },
  { name: 'nothing without a length', shot: { durationSeconds: Number.NaN }, expected: [] },
]
for (const { name, shot, expected } of choices) {
  test(`the time ranges of a shot are ${name}`, () => {
    // The row is spread last, so it can replace the 10 seconds.
    const shots = [{ id: 'a', index: 1, durationSeconds: 10, ...shot } as GeneratedScriptShot]
    const sourceScript = { title: '', summary: '', characters: [], scenes: [], props: [], shots }
    expect(resolveVideoPromptTimelineRanges({ sourceScript, sourceScriptShotIndex: 1 })).toEqual(expected)
  })
}

test('writes times with at most six decimals and the unit of the language', () => {
  expect(formatVideoPromptTimelineRange(range(0, 2.5), 'zh')).toBe('[0-2.5秒]')
  // A time that isn't finite is written as 0.
  expect(formatVideoPromptTimelineRange(range(1 / 3, Number.NaN), 'en')).toBe('[0.333333-0s]')
})

/**
 * A label counts at the start of a line or behind a closing mark such as 。 or a quote, which is
 * why 台词 behind a comma stays part of the camera text. 画面 wins over an earlier 动作, yet the
 * headings that are passed over still end the value before them. An opening line becomes the scene
 * when it names an interior or exterior, some label follows and no scene value was found; free
 * text without labels therefore gives nothing.
 */
const blocks = [
  {
    name: 'longer labels before the shorter ones inside them',
    block: 'Framing and composition: wide\nframe: runs\n画面内容：…',
    fields: { framing: 'wide', action: 'runs' },
  },
  { name: 'no label behind a comma', block: '机位：低，台词：走。光影：暗', fields: { camera: '低，台词：走。', lighting: '暗' } },
  { name: 'no label inside a quote', block: '台词：张三：“快走。光影：很暗”', fields: { speech: '张三：“快走。光影：很暗”' } },
  { name: 'a label behind a quote', block: 'Speech: Lin: "Go." SFX: rain', fields: { speech: 'Lin: "Go."', sound: 'rain' } },
  { name: 'the main action alone', block: '动作：甲\n画面：乙\n表演：丙', fields: { action: '乙' } },
  { name: 'speech from every heading', block: '台词：甲\n运镜：推\n台词：乙', fields: { speech: '甲\n乙', motion: '推' } },
  {
    name: 'a line that tells who speaks',
    block: '台词：\n对白 张三（低声）：快走\n音效：风',
    fields: { speech: '对白 张三（低声）：快走', sound: '风' },
  },
  { name: 'a scene line without a label', block: '硬切。室内走廊\n运镜：推', fields: { scene: '室内走廊', motion: '推' } },
  {
    name: 'an English scene line',
    block: 'INT. KITCHEN - NIGHT\nScene:\nFraming: wide',
    fields: { scene: 'INT. KITCHEN - NIGHT', framing: 'wide' },
  },
  { name: 'an empty field under the next label', block: '场景：\n  景别与构图：中景', fields: { scene: '', framing: '中景' } },
  { name: 'nothing in free text', block: '室内，雨夜', fields: {} },
]
for (const { name, block, fields } of blocks) {
  test(`reads ${name}`, () => expect(readVideoPromptTimelineFields(block)).toEqual(fields))
}
