import { expect, test } from 'vitest'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { createRainNightScript } from '#schema/scripts/sample-scripts'
import { planShotMerge } from '#schema/scripts/shots/shot-arrangement'
import { attachSingleShotTimeline } from '#schema/scripts/shots/timeline-segment'
import { importScriptSpreadsheet } from '#schema/scripts/spreadsheets/spreadsheet-import'
import { mergeWorkspaceStoryboard } from './storyboard-edits'
import { createWorkspaceStoryboardXlsx } from './storyboard-workbook'

const readWorkbook = (script: GeneratedScript) =>
  importScriptSpreadsheet({
    bytes: createWorkspaceStoryboardXlsx(script),
    fileName: 'Storyboard.xlsx',
    locale: 'zh',
    isOwnWorkbook: true,
  })

/** Three rows with prompts that fit them: each in a clip of its own, or the first two in one. */
function openReady(isMerged: boolean): GeneratedScript {
  const rain = createRainNightScript()
  const script = { ...rain, editorialShots: rain.shots, shots: rain.shots.map((shot) => attachSingleShotTimeline(shot)) }
  const merged = isMerged ? planShotMerge(script, { targetId: 'shot-1', sourceId: 'shot-2' }, () => 'new')!.script : script
  const prompt = { finalPromptSource: 'optimized', finalPromptStatus: 'ready' } as const
  return { ...merged, shots: merged.shots.map((shot) => ({ ...shot, ...prompt, finalPrompt: `镜头 ${shot.index}` })) }
}

const ROW = 1
const correct = (script: GeneratedScript, correction: Partial<GeneratedScriptShot>) => {
  const sheet = readWorkbook(script)
  return mergeWorkspaceStoryboard(script, { ...sheet, shots: sheet.shots.with(ROW, { ...sheet.shots[ROW]!, ...correction }) })
}
const readStatuses = ({ shots }: GeneratedScript) => shots.map(({ finalPromptStatus }) => finalPromptStatus)

test.each<Partial<GeneratedScriptShot>>([
  { visualDescription: '门外没有人。' },
  { lightingMood: '第 5 排的灯' },
  { dialogueOrNarration: '陈伯：这是第 3 天。' },
  { dialogueOrNarration: '' },
  { emotionChange: '高兴' },
  { editorialDurationSeconds: 9, durationSeconds: 9 },
  { editorialDurationSeconds: 1.5 },
])('a correction that is taken back in the workbook leaves no prompt out of date: %o', (correction) => {
  for (const isMerged of [false, true]) {
    const ready = openReady(isMerged)
    const row = readWorkbook(ready).shots[ROW]!
    const before = Object.fromEntries(Object.keys(correction).map((field) => [field, row[field as keyof GeneratedScriptShot]]))
    const corrected = correct(ready, correction)
    expect(corrected).not.toEqual(ready)
    const restored = correct(corrected, before)
    expect(restored.shots.map(({ durationSeconds }) => durationSeconds)).toEqual(ready.shots.map(({ durationSeconds }) => durationSeconds))
    expect(readStatuses(restored), isMerged ? 'merged' : 'alone').toEqual(readStatuses(ready))
  }
})
