import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GeneratedScriptShot } from '../../production/generated-script'
import { createSampleScript, createSampleShot } from '../../scripts/sample-scripts'
import { prepareVideoPromptSourceInput } from '../../scripts/prompt-sources/video-prompt-source'
import { prepareOptimizedVideoPrompt } from './optimized-video-prompt'

beforeEach(() => void vi.spyOn(console, 'info').mockImplementation(() => {}))
afterEach(() => void vi.restoreAllMocks())

function unit(...ranges: [number, number][]): GeneratedScriptShot {
  const timelineSegments = ranges.map(([startSeconds, endSeconds], position) => ({
    sourceShotId: `row-${position}`,
    sourceShotIndex: position + 1,
    startSeconds,
    endSeconds,
    durationSeconds: 1,
    viewpointType: 'objective' as const,
    visualMode: 'main' as const,
    visualDescription: `Mara takes step ${position + 1}`,
    shotSize: '中景',
    cameraMotion: 'Locked camera',
    soundEffect: 'Sleet on glass',
    speechMode: 'dialogue' as const,
    dialogueOrNarration: 'Mara (low): "Stop the mail."',
  }))
  return createSampleShot({ index: 1, timelineSegments })
}

const shot = unit([0, 3], [3, 6])
const FIELDS = [
  'Scene: Signal box',
  'Framing: Medium',
  'Camera position: Eye level',
  'Camera movement: Start: door; Path and speed: locked; End: door; Focus: Mara',
  'Frame: She leans in',
  'Speech: Mara (urgent): "Stop the mail."',
  'SFX: A kettle',
  'Lighting: Lamplight',
].join('\n')
const FIRST_CUT = `[0-3s] Opening\n${FIELDS}`
const answer = (secondCut: string) => `${FIRST_CUT}\n[3-6s] Hard cut\n${secondCut}`

test.each([
  ['a sound answer', answer(FIELDS)],
  ['free prose', 'Mara leans in and asks.'],
])('%s stays as it is', (_, prompt) => expect(prepareOptimizedVideoPrompt(prompt, shot)).toBe(prompt))

test.each([
  ['a placeholder', answer(FIELDS.replace('A kettle', 'same as above.')), 'SFX: Sleet on glass'],
  ['a paraphrased line', answer(FIELDS.replace('Stop the mail', 'Halt it')), 'Mara (low): "Stop the mail."'],
  ['a cut inside a cut', answer(FIELDS.replace('leans in', 'leans in, then cut to the lever')), 'Frame: Mara takes step 2'],
  ['a missing cut', FIRST_CUT, 'Frame: Mara takes step 2'],
  ['a range inside a field', answer(FIELDS.replace('leans in', 'leans in\n[4-5s] and waits')), '(4–5s) and waits'],
])('%s is mended, and the other cut stays the model’s', (_, prompt, mended) => {
  const [first, second] = prepareOptimizedVideoPrompt(prompt, shot).split('\n[3-6s] ')
  expect(first).toBe(FIRST_CUT)
  expect(second).toContain(mended)
})

test('a narrated Japanese clip stays as it was written, and what it lacks is mended in its own language', () => {
  const words = '岬に古い灯台があった。'
  const japanese = unit([0, 3], [3, 6])
  japanese.timelineSegments = japanese.timelineSegments?.map((segment) => ({
    ...segment,
    visualDescription: '源造が灯台の前に立って海を見ている。',
    speechMode: 'narration',
    speakerName: 'ナレーション',
    dialogueOrNarration: `ナレーション（静かに）：「${words}」`,
  }))
  const narrated = FIELDS.replace(/Speech: .*/u, `Speech: Narrator (calm): "${words}"`)
  const told = `[0-3s] Opening\n${narrated}\n[3-6s] Hard cut\n${narrated}`
  expect(prepareOptimizedVideoPrompt(told, japanese)).toBe(told)
  const mended = prepareOptimizedVideoPrompt(told.replace(/Speech: .*\n(?=.*\n.*$)/u, ''), japanese)
  expect(mended).toContain(`Speech: Project narration: ナレーション（静かに）：「${words}」`)
  expect(mended).not.toMatch(/秒|场景|台词|旁白/u)
})

test('other cuts than the unit’s stay as they are while they hold its lines, else the unit’s own fields count', () => {
  const finer = `[0-2s] Opening\n${FIELDS}\n[2-6s] Cut\n${FIELDS}`
  expect(prepareOptimizedVideoPrompt(finer, shot)).toBe(finer)
  const foreign = prepareOptimizedVideoPrompt(finer.replaceAll('Stop the mail', 'Your tea is cold'), shot)
  expect(foreign).not.toContain('tea')
  expect(foreign.match(/Stop the mail/gu)).toHaveLength(2)
})

test('lines that the user rewrote in the prompt aren’t taken back from the unit', () => {
  const rewritten = `[0-2s] Opening\n${FIELDS}\n[2-6s] Cut\n${FIELDS}`.replaceAll('Stop the mail', 'Your tea is cold')
  const ofUser = { finalPrompt: 'Mara: "Your tea is cold."', finalPromptSource: 'user' } as const
  expect(prepareOptimizedVideoPrompt(rewritten, { ...shot, ...ofUser })).toBe(rewritten)
  const composedAgain = { ...shot, finalPrompt: rewritten, finalPromptSource: 'optimized', finalPromptPrevious: ofUser } as const
  expect(prepareOptimizedVideoPrompt(rewritten, composedAgain)).toBe(rewritten)
})

test.each(['Dissolve in', 'Cut', 'Fade from black.'])('a clip doesn’t begin with "%s"', (word) => {
  expect(prepareOptimizedVideoPrompt(answer(FIELDS).replace('Opening', word), shot)).toBe(answer(FIELDS))
})

test('an empty answer fails', () => expect(() => prepareOptimizedVideoPrompt(' ', shot)).toThrow('[VIDEO_PROMPT_TIMELINE_INCOMPLETE]'))

const prepare = (source: GeneratedScriptShot, sourceScriptShotId = source.id) =>
  prepareVideoPromptSourceInput({
    sourceScript: createSampleScript([source]),
    sourceScriptShotId,
    sourceScriptShotIndex: 1,
    durationSeconds: 99,
  })

test('a request takes the length of its unit, and fails before it is sent when the unit is unsound or gone', () => {
  expect(prepare(unit([0, 3], [3.0000005, 7])).durationSeconds).toBe(7)
  expect(() => prepare(unit([0, 3], [3.1, 6]))).toThrow('[3.1-6s]: source-timeline-continuity')
  expect(() => prepare(unit([0, 31]))).toThrow('[VIDEO_PROMPT_SOURCE_DURATION_EXCEEDED] 31s > 30s')
  expect(() => prepare(shot, 'gone')).toThrow('Source generation unit not found.')
})

test.each([
  ['[0-10.0s] Mara waits.', '[0-9s] Mara waits.'],
  ['[0-3秒] 她等。\n[3-10秒] 门开了。', '[0-3秒] 她等。\n[3-9秒] 门开了。'],
  ['[0-6s] Mara waits.\n[6-12s] She sleeps.\n[12-18s] Rain.', '[0-3s] Mara waits.\n[3-6s] She sleeps.\n[6-9s] Rain.'],
  ['[0-4s] Mara waits.\n[4-8s] She sleeps.', '[0-4s] Mara waits.\n[4-9s] She sleeps.'],
])('the last range of a clip of one shot ends with the clip: %s', (written, prompt) => {
  expect(prepareOptimizedVideoPrompt(written, createSampleShot({ index: 1, durationSeconds: 9 }))).toBe(prompt)
})
