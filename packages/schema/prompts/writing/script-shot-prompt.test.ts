/*
 * Pins down the exact wording that shots and cuts get when they are told as video prompts, in
 * Chinese and in English. Two small factories build a shot and a timeline segment from a few
 * fields, and the composers are called on them directly, without mocks. Some cases compare whole
 * strings and others a single line or phrase, so a change of label, punctuation or separator shows
 * up here. The later cases cover handoffs between neighbouring shots, the precedence of saved
 * prompts over composed ones, and the facts taken over from a spreadsheet row.
 */
import { expect, test } from 'vitest'
import type { GeneratedScriptShot, GeneratedScriptTimelineSegment } from '../../production/generated-script'
import { createSampleVideoScript } from '../video/sample-video-shots'
import {
  composeGeneratedScriptShotPrompt,
  composeVisibleGeneratedScriptShotPromptFromFields,
  getGeneratedScriptShotVisiblePrompt,
} from './script-shot-prompt'
import { composeStructuredTimelineSegment } from './script-shot-timeline'
import { composeSpreadsheetSourceFacts } from './spreadsheet-facts'

/**
 * The cast hides what a caller leaves out: a field that is neither defaulted here nor passed in is
 * undefined at run time.
 */
const shot = (fields: Partial<GeneratedScriptShot>) =>
  ({ id: 'a', index: 1, visualDescription: '', shotSize: '', lightingMood: '', cameraMotion: '', ...fields }) as GeneratedScriptShot
/**
 * The long end time is deliberate input for the headings: 2.1234567 has to come out as 2.123457,
 * rounded to six decimals.
 */
const segment = (fields: Partial<GeneratedScriptTimelineSegment>) =>
  ({
    startSeconds: 0,
    endSeconds: 2.1234567,
    visualMode: 'main',
    speechMode: 'dialogue',
    visualDescription: 'x',
    ...fields,
  }) as GeneratedScriptTimelineSegment

test('an unplanned shot tells only its own fields, and a shot that shows nothing tells nothing', () => {
  // The line break in the description has to become a space, since one section takes one line. The
  // blank shot size still yields a section, with the wording of a medium shot.
  const unplanned = shot({ visualDescription: '雨夜\n码头', cameraMotion: '推', dialogueOrNarration: '张三：走' })
  expect(composeVisibleGeneratedScriptShotPromptFromFields(unplanned)).toBe(
    '主镜头: 雨夜 码头\n景别与构图: 中景（腰部以上取景，表现交流、日常动作与关系变化）\n运镜: 推\n对白或旁白: 张三：走',
  )
  // Dialogue alone isn't enough: a blank visual description ends the composing before the other
  // fields are read.
  expect(composeVisibleGeneratedScriptShotPromptFromFields(shot({ dialogueOrNarration: '张三：走' }))).toBe('')
})

/**
 * The default segment starts at 0 and so opens with 起始. A later start without a transition falls
 * back to 硬切, and a motif follows its transition after a full-width colon.
 */
const openings = [
  { name: 'the first cut', fields: {}, line: '[0-2.123457秒] 起始' },
  { name: 'a cut without a transition', fields: { startSeconds: 1.1 }, line: '[1.1-2.123457秒] 硬切' },
  {
    name: 'a transition with its motif',
    fields: { startSeconds: 1, transitionIn: { type: 'match_cut', motif: '门' } },
    line: '[1-2.123457秒] 匹配剪辑：门',
  },
] as const
for (const { name, fields, line } of openings) {
  test(`opens the block of ${name}`, () => expect(composeStructuredTimelineSegment(segment(fields), 'zh').split('\n')[0]).toBe(line))
}

/**
 * The silent case carries a speaker and gets the text "Go" below, which proves that the mode wins
 * over both. The off-screen case has no speaker, so it shows the wording without a name.
 */
const speeches = [
  { speechMode: 'none', speakerName: 'Lin', en: 'No dialogue or narration.', zh: '无对白、无旁白。' },
  {
    speechMode: 'narration',
    speakerName: 'Lin',
    en: 'Project narration: Go; visible characters do not lip-sync.',
    zh: '项目旁白：Go；画内角色不执行口型。',
  },
  {
    speechMode: 'inner_narration',
    speakerName: 'Lin',
    en: 'Lin inner narration: Go; visible mouths stay closed.',
    zh: 'Lin内心旁白：Go；画内嘴部保持闭合。',
  },
  {
    speechMode: 'offscreen_dialogue',
    en: 'Off-screen dialogue: Go; the speaker stays out of frame with no lip sync.',
    zh: '画外音：Go；说话者不入画，不执行口型。',
  },
] as const
for (const { en, zh, ...speech } of speeches) {
  test(`writes the speech of ${speech.speechMode}`, () => {
    const spoken = segment({ ...speech, dialogueOrNarration: 'Go' })
    // The line breaks on both sides make this a check of the whole line, so words added after the
    // expected text would fail it.
    expect(composeStructuredTimelineSegment(spoken, 'en')).toContain(`\nSpeech: ${en}\n`)
    expect(composeStructuredTimelineSegment(spoken, 'zh')).toContain(`\n台词：${zh}\n`)
  })
}

test('names a speaker once whose line begins with the name', () => {
  const line = (speakerName: string, dialogueOrNarration: string, language: 'zh' | 'en') =>
    composeStructuredTimelineSegment(segment({ speakerName, dialogueOrNarration }), language)
  expect(line('陈伯', '陈伯（低声）：走', 'zh')).toContain('\n台词：同期对白：陈伯（低声）：走；')
  // 陈伯母 begins with 陈伯 but is somebody else. The name is followed by 母 instead of a colon or a
  // bracket, so the speaker in front has to stay.
  expect(line('陈伯', '陈伯母：走', 'zh')).toContain('\n台词：陈伯同期对白：陈伯母：走；')
  expect(line('Old Lin', 'Old Lin: Go', 'en')).toContain('\nSpeech: On-screen dialogue: Old Lin: Go;')
  expect(line('ごん', 'ごん（小さく）：「行こう」', 'en')).toContain('\nSpeech: On-screen dialogue: ごん（小さく）：「行こう」;')
  // With a Japanese quote the name may touch the opening 「 without a colon, and it still counts as
  // named.
  expect(line('ごん', 'ごん「行こう」', 'en')).toContain('\nSpeech: On-screen dialogue: ごん「行こう」;')
})

test('tells a generator neither what is unknown of a cut nor what a reviewer has to do', () => {
  for (const visualDescription of ['雨夜', 'Rain']) {
    // The middle one of three shots is composed, so it has a neighbour on both sides. The script's
    // own links are emptied below, yet a handoff is still expected.
    const shots = [1, 2, 3].map((index) => shot({ id: `s${index}`, index, visualDescription }))
    const script = { ...createSampleVideoScript('en'), shots, shotLinks: [] }
    const prompt = composeVisibleGeneratedScriptShotPromptFromFields(shots[1] ?? shot({}), script)
    expect(prompt).toMatch(/入镜连接: |Incoming handoff: /u)
    expect(prompt).not.toMatch(/undefined|未定义|review|复核|specify|明确|指定/iu)
  }
})

test('lets nobody in the picture speak the lines of a narrator', () => {
  // The stored mode says dialogue, but the line itself begins with 旁白. The text has to win, or a
  // visible character would be told to lip-sync the narration.
  const narrated = segment({ speechMode: 'dialogue', dialogueOrNarration: '旁白：那年冬天' })
  expect(composeStructuredTimelineSegment(narrated, 'zh')).toContain('画内角色不执行口型')
})

test('shows a final prompt that somebody wrote, even a stale one', () => {
  // The same stored text is read in two ways below: the visible prompt has its layout normalised,
  // so the full-width colon becomes ": ", while the saved prompt comes back unchanged.
  const written = shot({ visualDescription: 'x', finalPrompt: '主镜头：雨', finalPromptSource: 'user', finalPromptStatus: 'stale' })
  expect(getGeneratedScriptShotVisiblePrompt(written)).toBe('主镜头: 雨')
  expect(getGeneratedScriptShotVisiblePrompt({ ...written, finalPromptSource: 'generated' })).toContain('Primary shot: x')
  const script = createSampleVideoScript('en')
  expect(composeGeneratedScriptShotPrompt(written, script)).toBe('主镜头：雨')
  // A final prompt of nothing but spaces counts as none, so the fields are told instead.
  expect(composeGeneratedScriptShotPrompt({ ...written, finalPrompt: ' ' }, script)).toContain('Primary shot: x')
})

test('tells each fact of a row once', () => {
  const cell = (header: string, value: string) => ({ columnIndex: 0, header, value })
  const spreadsheetSource = {
    sourceUnitId: 'u',
    rowNumber: 2,
    cells: [cell('机位', ' 低\n角度'), cell('机位', '低 角度'), cell('备注', ' '), cell('色调', '冷')],
  }
  const facts = composeSpreadsheetSourceFacts(spreadsheetSource, 'zh')
  expect(facts).toBe('原表事实：机位=低 角度；色调=冷')
})
