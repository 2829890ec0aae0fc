/*
 * Checks timed prompts against the cuts they were written for, then the camera and speech readers
 * on their own. The base is a silent cut and a block of fields without faults, so the issues of a
 * row come from what it overrides. Issues are compared as ordered lists, which makes the order of
 * ranges and codes part of what is pinned.
 */
import { expect, test } from 'vitest'
import type { GeneratedScriptTimelineSegment } from '../../production/generated-script'
import { hasCameraFocusChange, hasInternalCameraCut, resolveTimelineCameraFocusLock, timelineCameraMeasures } from './timeline-camera'
import { speechExcerpts } from './timeline-speech'
import { assertVideoPromptTimeline, validateVideoPromptTimeline } from './video-prompt-timeline'

/**
 * Silent unless overridden, which agrees with the 台词 value of the default fields.
 */
const cut = (startSeconds: number, endSeconds: number, fields: Partial<GeneratedScriptTimelineSegment> = {}) =>
  ({ startSeconds, endSeconds, speechMode: 'none', ...fields }) as GeneratedScriptTimelineSegment

/**
 * Has all four movement parts and the notice of silence; a cut that speaks must therefore replace
 * 台词.
 */
const FIELDS = {
  场景: '码头',
  景别与构图: '中景',
  机位: '平视',
  运镜: '起点：中景；路径与速度：缓慢推近；终点：近景；焦点：杯子',
  画面: '他放下杯子',
  台词: '无对白、无旁白。',
  音效: '海浪',
  光影: '晨光',
}
/**
 * An override keeps the place of its label, and an empty value still writes the heading. That
 * tests an empty field, not an absent one.
 */
const block = (fields: Partial<typeof FIELDS> = {}) =>
  Object.entries({ ...FIELDS, ...fields })
    .map(([label, value]) => `${label}：${value}`)
    .join('\n')

test('a complete prompt has no issues, and a shot without segments nothing to check', () => {
  // The second range ends 0.01 seconds behind its cut and still passes, whereas the table below
  // has 3.02 reported against 3. The words before the first label cause no issue.
  const prompt = `[0-3秒] 起始\n${block()}\n[3-6.01秒] 硬切\n${block()}`
  expect(validateVideoPromptTimeline(prompt, { timelineSegments: [cut(0, 3), cut(3, 6)], durationSeconds: 6 })).toEqual([])
  expect(validateVideoPromptTimeline('', { timelineSegments: [], durationSeconds: 6 })).toEqual([])
})

/**
 * Issues of the whole prompt carry the range `timeline`, those of a cut its own range. In the row
 * with a gap the prompt repeats the cuts exactly, so what is reported is the source itself: 3.06
 * doesn't follow 3. The next row stores a length of 4 for a cut that spans 3.
 */
const timelines = [
  {
    name: 'an empty prompt',
    prompt: '',
    cuts: [cut(0, 3)],
    issues: ['timeline: range-first', 'timeline: exact-segment-count', '[0-3s]: exact-range-and-order'],
  },
  { name: 'a title above the first range', prompt: `雨夜\n[0-3s]\n${block()}`, cuts: [cut(0, 3)], issues: ['timeline: range-first'] },
  { name: 'a range that is off', prompt: `[0-3.02s]\n${block()}`, cuts: [cut(0, 3)], issues: ['[0-3s]: exact-range-and-order'] },
  {
    name: 'a gap in the source',
    prompt: `[0-3s]\n${block()}\n[3.06-6s]\n${block()}`,
    cuts: [cut(0, 3), cut(3.06, 6)],
    issues: ['[3.06-6s]: source-timeline-continuity'],
  },
  {
    name: 'a segment with another length',
    prompt: `[0-3s]\n${block()}`,
    cuts: [cut(0, 3, { durationSeconds: 4 })],
    issues: ['[0-3s]: source-timeline-continuity'],
  },
  { name: 'a longer unit', prompt: `[0-3s]\n${block()}`, cuts: [cut(0, 3)], durationSeconds: 3.2, issues: ['timeline: source-duration'] },
]
for (const { name, prompt, cuts, durationSeconds = cuts.at(-1)?.endSeconds ?? 0, issues } of timelines) {
  test(`reports ${name}`, () => {
    const found = validateVideoPromptTimeline(prompt, { timelineSegments: cuts, durationSeconds })
    expect(found.map(({ range, missing }) => `${range}: ${missing.join(', ')}`)).toEqual(issues)
  })
}

/**
 * Names no `speakerName`, so the speaker is read from the dialogue, in front of the bracketed
 * note.
 */
const spoken = { speechMode: 'dialogue', dialogueOrNarration: '张三（低声）：“快走”' } as const
const whispered = '张三（低声）：“快走”'
/**
 * Codes stand in the order in which they are reported. For the lost measures, 30厘米 is looked for
 * as 0.3m, while "50 mm" already covers the 50mm of the source. The faithful line passes because
 * blanks and width forms are dropped before comparing. In the thought spoken aloud, 心里 belongs to
 * the spoken words and so doesn't mark a narration; such a word has to stand in the introduction,
 * like the notes in the generated rows. A given `speakerName` replaces the name in the dialogue.
 */
const faults: { name: string; fields: Partial<typeof FIELDS>; segment?: Partial<GeneratedScriptTimelineSegment>; codes: string[] }[] = [
  { name: 'empty fields and placeholders', fields: { 场景: '', 光影: '同上。', 音效: 'N/A' }, codes: ['scene', 'sound', 'lighting'] },
  {
    name: 'a movement that ends on a focus',
    fields: { 运镜: '起点：中景；路径与速度：推；终点：聚焦杯子；焦点：杯子' },
    codes: ['camera-end-position-not-focus'],
  },
  {
    name: 'no fault in an end that also frames',
    fields: { 运镜: '运镜：起点：中景；路径与速度：推；终点：近景，聚焦杯子；焦点：杯子' },
    codes: [],
  },
  {
    name: 'repeated and open movement parts',
    fields: { 运镜: '起点：中景；起点：近景；路径与速度：推；终点：近景；焦点：同上' },
    codes: ['camera-start', 'camera-focus'],
  },
  {
    name: 'lost measures',
    fields: { 机位: '平视，50 mm' },
    segment: { cameraMotion: '推近30厘米，50mm镜头' },
    codes: ['camera-measure:0.3m'],
  },
  {
    name: 'a changed focus',
    fields: { 运镜: '起点：中景；路径与速度：焦点转向门口；终点：近景；焦点：门口' },
    segment: { cameraMotion: '焦点始终锁定张三' },
    codes: ['camera-locked-focus'],
  },
  { name: 'a hidden cut', fields: { 画面: '他起身，镜头随后切到门口' }, codes: ['one-camera-setup-per-cut'] },
  {
    name: 'no fault in a cutaway that calls itself one',
    fields: { 机位: 'insert viewpoint, cutaway' },
    segment: { visualMode: 'cutaway' },
    codes: [],
  },
  { name: 'silence that is not told', fields: { 台词: '' }, codes: ['speech', 'explicit-no-speech'] },
  { name: 'no fault in a faithful line', fields: { 台词: '张三 （低声）: "快 走"' }, segment: spoken, codes: [] },
  {
    name: 'a changed line of nobody',
    fields: { 台词: '“快跑”' },
    segment: spoken,
    codes: ['verbatim-speech', 'speaker-and-tone', 'speaker'],
  },
  { name: 'speech among the sounds', fields: { 台词: whispered, 音效: '海浪与说话声' }, segment: spoken, codes: ['speech-not-sfx'] },
  {
    name: 'an off-screen speaker',
    fields: { 台词: whispered },
    segment: { ...spoken, speechMode: 'offscreen_dialogue' },
    codes: ['offscreen-speaker'],
  },
  { name: 'a narrator', fields: { 台词: whispered }, segment: { ...spoken, speechMode: 'narration' }, codes: ['narration-mode'] },
  ...['内心，低声', '心声，低声', 'inner voice, low', 'thinking, low', 'voice-over', 'V.O.', '心の声、小さく'].map((note) => ({
    ...{ name: `no fault in a thought that is called "${note}"`, fields: { 台词: `张三（${note}）：“快走”` }, codes: [] },
    segment: { ...spoken, speechMode: 'inner_narration' } as const,
  })),
  {
    name: 'a thought that is spoken aloud',
    fields: { 台词: '张三（低声）：我心里想走' },
    segment: { speechMode: 'inner_narration', speakerName: '张三', dialogueOrNarration: '张三：我心里想走' },
    codes: ['narration-mode'],
  },
  { name: 'another speaker', fields: { 台词: whispered }, segment: { ...spoken, speakerName: '李四' }, codes: ['speaker'] },
]
for (const { name, fields, segment, codes } of faults) {
  test(`finds ${name}`, () => {
    const issues = validateVideoPromptTimeline(`[0-3s]\n${block(fields)}`, { timelineSegments: [cut(0, 3, segment)], durationSeconds: 3 })
    // The faults of one cut share a single issue, and a cut without faults gets no entry.
    expect(issues).toEqual(codes.length > 0 ? [{ range: '[0-3s]', missing: codes }] : [])
  })
}

test('fails with every issue in its message', () => {
  const prompt = `雨夜\n[0-3s]\n${block({ 光影: '略', 运镜: '起点：中景；路径与速度：推；终点：近景' })}`
  // A string given to `toThrow` has to be contained in the message. 略 counts as a missing value,
  // and the movement has no 焦点 part, hence the two codes of the cut.
  expect(() => assertVideoPromptTimeline(prompt, { timelineSegments: [cut(0, 3)], durationSeconds: 3 })).toThrow(
    '[VIDEO_PROMPT_TIMELINE_INCOMPLETE] timeline: range-first; [0-3s]: lighting, camera-focus',
  )
})

test('reads measures in one notation', () => {
  // 30厘米 and 0.3 m merge into one entry. Of 35-50mm just the 50 touches a unit, and "3 min" is no
  // length.
  expect(timelineCameraMeasures('30厘米, 0.3 m, 35-50mm, 90度, 1.50 seconds, 3 min, 2 meters')).toEqual([
    '0.3m',
    '50mm',
    '90deg',
    '1.5s',
    '2m',
  ])
})

/**
 * Negated changes are removed before the search, so 不转焦 leaves the lock on the cup standing. In
 * the fifth row a lock is stated, but the later move to the door cancels it.
 */
const focuses = [
  { text: '焦点始终锁定张三，缓慢推近', target: '张三', changes: false },
  { text: 'Focus remains locked on Mara. Push in', target: 'Mara', changes: false },
  { text: '不转焦，焦点锁定杯子', target: '杯子', changes: false },
  { text: 'never pull the focus; focus fixed on the cup', target: 'the cup', changes: false },
  { text: '焦点锁定张三，随后焦点缓缓移向门口', target: undefined, changes: true },
  { text: 'rack focus to the door', target: undefined, changes: true },
]
for (const { text, target, changes } of focuses) {
  test(`reads the focus of "${text}"`, () => {
    expect(resolveTimelineCameraFocusLock(text)).toBe(target)
    expect(hasCameraFocusChange(text)).toBe(changes)
  })
}

test('tells a cut inside a cut from other words', () => {
  const cuts = [
    '画面切换至街道',
    '然后快速切向门口',
    '切入特写',
    'then cuts to the door',
    'The camera suddenly cuts to him',
    'shot/reverse shot',
  ]
  // Filtering for the texts that were missed makes a failure show them by their words.
  expect(cuts.filter((text) => !hasInternalCameraCut(text))).toEqual([])
  // 切到 also occurs in cutting a finger and, by chance, across the words of 一切到此为止, with nothing
  // before it that points to a camera.
  expect(['他切到手指', 'a paper cut', '一切到此为止'].filter(hasInternalCameraCut)).toEqual([])
})

test('takes the quoted words of a speech, else its lines without speaker and note', () => {
  // Corner brackets count as quotes like the curly ones, and what stands outside of them is
  // dropped.
  expect(speechExcerpts('张三：“快走” 李四：「好」')).toEqual(['快走', '好'])
  // The speaker ends at the first colon, so the second one stays in 三点：走. A line without a colon
  // is taken whole.
  expect(speechExcerpts('张三：三点：走（低声）\r\n好的')).toEqual(['三点：走', '好的'])
})
