/*
 * Checks how a video prompt of any form is brought into one layout, and how dialogue, primary
 * shot, sections and times are read from it. Most cases stand in tables, with one test for each
 * row, so a new rule usually needs just a new row. The readers of dialogue and primary shot
 * normalise their input first, so a change of the layout rules can break their cases too. The
 * timeline check and the section reader get their text as it stands.
 */
import { expect, test } from 'vitest'
import { findNormaliserFault } from '../../hostile-values'
import {
  extractDialogueFromVideoPrompt,
  extractPrimaryShotFromVideoPrompt,
  hasExplicitTimeline,
  normalizeVideoPromptLayout,
  parseVideoPromptSection,
} from './video-prompt-layout'
import { styleExclusionsSection, worldStyleSection } from './world-style-section'

/**
 * Ranges are rewritten only when the text tells at least two times, so "a walk of 0-5s" keeps its
 * form. In an editorial block, which a Framing field reveals, only a range that opens its line is
 * rewritten; that is why (0–1s) after "Frame:" stays. Labels and ranges inside quotations are
 * speech and stay as well.
 */
const layouts = [
  {
    name: 'sections on lines of their own',
    text: 'Primary shot: a man waits. Camera movement：slow push',
    expected: 'Primary shot: a man waits.\nCamera movement: slow push',
  },
  {
    name: 'the labels of editorial blocks as they are',
    text: '[0-2s] 起始\n景别与构图：中景。光影与氛围：暗',
    expected: '[0-2s] 起始\n景别与构图：中景。光影与氛围：暗',
  },
  { name: 'ranges on lines of their own', text: '[0-2s]A[2-4s]B', expected: '[0-2s] A\n[2-4s] B' },
  { name: 'ranges in their canonical form', text: '0到3秒：推门，3 ~ 5.5秒停', expected: '[0-3秒] 推门，\n[3-5.5秒] 停' },
  {
    name: 'a range inside an editorial field',
    text: '[0-2s]\nFraming: wide\nFrame: (0–1s) turns\n[2-4s] Framing: close',
    expected: '[0-2s] Framing: wide\nFrame: (0–1s) turns\n[2-4s] Framing: close',
  },
  {
    name: 'what somebody says as it is',
    text: '[0-2s] She says: "Give me 5-10 seconds. Camera movement: none." [2-4s] He: “等我3到5秒，镜头：停。”',
    expected: '[0-2s] She says: "Give me 5-10 seconds. Camera movement: none."\n[2-4s] He: “等我3到5秒，镜头：停。”',
  },
  { name: 'a single range alone', text: 'a walk of 0-5s', expected: 'a walk of 0-5s' },
  { name: 'no blank lines', text: ' a\r\n\r\n\r\n\tb  c ', expected: 'a\nb c' },
  { name: 'no World style', text: 'a\nWorld style：ink wash\nStyle exclusions: blur', expected: 'a\nStyle exclusions: blur' },
  {
    name: 'what follows the World style on its line',
    text: 'World style: 2.35:1 film. A man runs. He falls.',
    expected: 'A man runs. He falls.',
  },
  {
    name: 'no World style that was composed here',
    text: `${worldStyleSection('film. Soft light', 'en')} A man runs.`,
    expected: 'A man runs.',
  },
  { name: 'nothing of what is no text', text: { prompt: 'a' }, expected: '' },
]
for (const { name, text, expected } of layouts) {
  test(`the layout has ${name}`, () => expect(normalizeVideoPromptLayout(text)).toBe(expected))
}

// Prompts can be normalised again when they are read or sent again, so a second pass must find
// nothing left to change.
test('a prompt in its layout stays as it is', () => {
  const pieces = [
    '主镜头：雨夜，张三推门',
    '[0-2.5秒] 起始',
    '景别与构图：中景',
    '台词：张三（低声）：“快走。运镜：别看”',
    '2.5秒至6秒，他回头',
    'Camera movement: (0–1s) slow push-in',
    worldStyleSection('胶片质感', 'zh'),
    styleExclusionsSection('blur', 'en'),
    'World style: ink. World style: film. At 3s he stops',
  ]
  // A list of pieces becomes a prompt with one piece on each line; any other value goes in
  // unchanged.
  const normalize = (value: unknown) => normalizeVideoPromptLayout(Array.isArray(value) ? value.join('\n') : value)
  expect(findNormaliserFault(normalize, pieces)).toBeUndefined()
  // Joined by blanks, the same pieces put labels and ranges in the middle of a line, where line
  // breaks must be added.
  expect(findNormaliserFault((value) => normalize(Array.isArray(value) ? value.join(' ') : value), pieces)).toBeUndefined()
})

test('a style that ends its own sentence gets no second full stop', () => {
  expect(worldStyleSection('胶片质感。', 'zh')).toBe(worldStyleSection('胶片质感', 'zh'))
  expect(styleExclusionsSection('blur, ', 'en')).toBe(styleExclusionsSection('blur', 'en'))
})

/**
 * Ranges and single times are counted apart and never added up. "0–5秒" holds one range and one
 * single time, 5秒, so neither count reaches two. "0秒-2秒" passes by its two single times.
 */
const timelines = [
  { text: '0-2s, 2-4s', explicit: true },
  { text: '0秒-2秒', explicit: true },
  { text: 'at 1s he turns, at 3 seconds he runs', explicit: true },
  { text: '0–5秒', explicit: false },
  { text: 'She says: "Wait 5 seconds, or 10 seconds."', explicit: false },
  { text: 'a 5s walk', explicit: false },
]
for (const { text, explicit } of timelines) {
  test(`"${text}" is ${explicit ? 'a' : 'no'} timeline`, () => expect(hasExplicitTimeline(text)).toBe(explicit))
}

/**
 * A line whose label is unknown, such as 李四, continues the dialogue above it, while a known label
 * such as 声音设计 ends it. Attributed lines are a fallback and need a quotation mark after the colon,
 * so "A man waits: alone" is no speech.
 */
const dialogues = [
  {
    name: 'a dialogue field with the lines below it',
    text: '主镜头：雨\n对白或旁白：张三：走\n李四：好\n声音设计：雷',
    expected: '张三：走\n李四：好',
  },
  {
    name: 'the speech of every block',
    text: '[0-2s]\nFraming: wide\nSpeech: "Go."\nSFX: rain\n[2-4s]\nSpeech: "No."',
    expected: '"Go."\n"No."',
  },
  { name: 'attributed lines without a field', text: 'A man waits\nLin (soft): "Go."', expected: 'Lin (soft): "Go."' },
  {
    name: 'nothing of a cut that says it is silent',
    text: '[0-2s] 起始\n景别与构图：中景\n台词：无对白、无旁白。\n音效：雨',
    expected: undefined,
  },
  { name: 'nothing in a silent prompt', text: 'A man waits: alone', expected: undefined },
]
for (const { name, text, expected } of dialogues) {
  test(`the dialogue is ${name}`, () => expect(extractDialogueFromVideoPrompt(text)).toBe(expected))
}

// An empty section counts as none, so the second call returns the whole prompt in its normalised
// form, with an ASCII colon.
test('the primary shot is its section, else the whole prompt', () => {
  expect(extractPrimaryShotFromVideoPrompt('故事背景：雨 主镜头：他走 运镜：推')).toBe('他走')
  expect(extractPrimaryShotFromVideoPrompt('他走\n主镜头：')).toBe('他走\n主镜头:')
})

/**
 * Only the first colon separates label and value, which keeps "16:9" whole. Timeline fields other
 * than speech are read as visual action. "constructor" guards the lookup against names that plain
 * objects inherit.
 */
const sections = [
  { line: '时长与节奏：5', expected: { key: 'beatTiming', value: '5' } },
  { line: 'speech: "16:9"', expected: { key: 'dialogue', value: '"16:9"' } },
  { line: 'SFX: rain', expected: { key: 'visualAction', value: 'rain' } },
  { line: 'constructor: x', expected: undefined },
]
for (const { line, expected } of sections) {
  test(`reads the section of "${line}"`, () => expect(parseVideoPromptSection(line)).toEqual(expected))
}
