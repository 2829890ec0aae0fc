import { expect, test } from 'vitest'
import { createSeededRandom } from '#schema/canvas/sample-edits'
import { readOwnPrompt } from '#schema/canvas/script-linked-prompt'
import { planVideoOrder } from '#schema/canvas/video-order/planned-order'
import type { GeneratedScript, GeneratedScriptShot } from '#schema/production/generated-script'
import { inferScriptSpeechMode } from '#schema/production/voices/speech-mode'
import { getGeneratedScriptShotVisiblePrompt } from '#schema/prompts/writing/script-shot-prompt'
import { mergeScriptShotsById } from '#schema/scripts/shots/shot-merging'
import { createDurationPatch, createSegmentTextPatch, createTextPatch } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { importScriptSpreadsheet } from '#schema/scripts/spreadsheets/spreadsheet-import'
import { applyOptimizedScriptShotPrompt, createUserScriptShotFinalPromptUpdate } from '#interface-rules/script-prompts/index'
import { isScriptShotPromptReady } from '#interface-rules/script-state/index'
import { mergeWorkspaceStoryboard } from '../../workspace-folder/projects/storyboard-edits'
import { createWorkspaceStoryboardXlsx } from '../../workspace-folder/projects/storyboard-workbook'
import { openTestStoryboard } from './test-storyboard'

const TEXTS = {
  visualDescription: ['Gulls rise over the pier.', 'Ann climbs the stairs.', 'A boat drifts in fog.'],
  lightingMood: ['Dawn', 'Green dusk', 'Noon'],
  dialogueOrNarration: ['', 'Ann: Not yet.', 'Ann: At last, row 3.'],
} as const
const listRows = <Shot extends Pick<Partial<GeneratedScriptShot>, 'timelineSegments'>>(shot: Shot) =>
  shot.timelineSegments && shot.timelineSegments.length > 1 ? shot.timelineSegments : [shot]
type Field = keyof typeof TEXTS
const FIELDS = Object.keys(TEXTS) as Field[]

interface SharedStoryboardOptions {
  isOfAgent?: boolean
  /** Its first clip plays two rows. */
  isGrouped?: boolean
}

/** Shots that the user, an agent and a spreadsheet program change in any order. Each change can be made again with what was there before. */
async function openSharedStoryboard(seed: number, { isOfAgent = false, isGrouped = false }: SharedStoryboardOptions = {}) {
  const random = createSeededRandom(seed)
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!
  let answers = 0
  /** As a language model does, which words the same shot otherwise each time. */
  const word = (shot: Partial<Record<Field, string>> & Pick<Partial<GeneratedScriptShot>, 'timelineSegments'>) => {
    const rows = listRows(shot).map(
      ({ visualDescription, lightingMood, dialogueOrNarration: line }) =>
        `${visualDescription} ${lightingMood}. ${line ? `She says "${line.slice(5)}"` : ''}`,
    )
    return `Take ${(answers += 1)}: ${rows.join('\n')}`.trim()
  }
  const written = TEXTS.visualDescription.map((visualDescription, at) => {
    const dialogueOrNarration = TEXTS.dialogueOrNarration[at]!
    const speechMode = inferScriptSpeechMode(dialogueOrNarration)
    const texts = { visualDescription, lightingMood: 'Dawn', dialogueOrNarration }
    return { ...texts, speechMode, durationSeconds: 5, finalPrompt: word(texts) }
  })
  const film = await openTestStoryboard(written, { isOfAgent })
  const { call, script, shots, clips, editStoryboard, editClip, generateVideos } = film
  if (isGrouped) {
    editStoryboard((before) => ({ ...before, ...mergeScriptShotsById(before.shots, film.rowIds.slice(0, 2)) }))
    await generateVideos()
  }
  const [rowIds, shotIds] = [film.rowIds, film.shotIds].map((ids) => (isGrouped ? ids.toSpliced(1, 1) : ids)) as [string[], string[]]
  const createCellPatch = (before: GeneratedScript, unit: GeneratedScriptShot, field: Field, text: string) =>
    listRows(unit).length > 1
      ? createSegmentTextPatch(before, unit, pick([0, 1]), { field, text })
      : createTextPatch(before, unit, { field, text })
  const editCell = (at: number, field: Field, text: string) =>
    editStoryboard((before) => updateShot(before, rowIds[at]!, (unit) => createCellPatch(before, unit, field, text)))

  const composeAll = () =>
    editStoryboard((before) => {
      const compose = (shot: GeneratedScriptShot) => applyOptimizedScriptShotPrompt(shot, { prompt: word(shot) }, before)
      return { ...before, shots: before.shots.map((shot) => (isScriptShotPromptReady(shot) ? shot : compose(shot))) }
    })

  if (isGrouped) composeAll()

  const changes: Record<string, (at: number, field: Field, text: string) => unknown> = {
    table: editCell,
    workbook(at, field, text) {
      const bytes = createWorkspaceStoryboardXlsx({
        ...script(),
        shots: shots().map((shot, row) => (row === at ? { ...shot, ...createCellPatch(script(), shot, field, text) } : shot)),
      })
      const read = importScriptSpreadsheet({ bytes, fileName: 'Storyboard.xlsx', locale: 'zh', isOwnWorkbook: true })
      editStoryboard((before) => mergeWorkspaceStoryboard(before, read))
    },
    length: (at) =>
      editStoryboard((before) => updateShot(before, rowIds[at]!, (unit) => createDurationPatch(unit, unit.durationSeconds === 5 ? 7 : 5))),
    'final prompt': (at, _field, text) =>
      editStoryboard((before) => updateShot(before, rowIds[at]!, () => createUserScriptShotFinalPromptUpdate(`By my own hand: ${text}`))),
    panel: (at, _field, text) => editClip(at, { prompt: `In the panel: ${text}`, promptSource: 'user' }),
    'agent’s prompt': (at, _field, text) => call('update_shot', { shotId: shotIds[at], prompt: `By an agent: ${text}` }),
    'agent’s line': (at) => call('update_shot', { shotId: shotIds[at], dialogue: pick(TEXTS.dialogueOrNarration) || null }),
    'agent’s length': (at) => call('update_shot', { shotId: shotIds[at], durationSeconds: pick([5, 7]) }),
    'all prompts': composeAll,
  }
  const log: string[] = []
  async function change(names = Object.keys(changes)) {
    const [name, at, field] = [pick(names), Math.floor(random() * shots().length), pick(FIELDS)]
    const text = pick(TEXTS[field])
    log.push(`${name} ${at} ${field} ${text}`)
    await changes[name]!(at, field, text)
  }

  /** What the user sees of a shot's prompt, and whether the storyboard says that it is out of date. */
  function readShown(at: number) {
    const [shot, clip] = [shots()[at]!, clips().find(({ data }) => data.shotId === shotIds[at])!]
    const own = readOwnPrompt(clip.data)
    return {
      clip,
      prompt: own || getGeneratedScriptShotVisiblePrompt(shot),
      isReady: own !== '' || isScriptShotPromptReady(shot),
      lines: listRows(shot).map(({ dialogueOrNarration: line }) => line?.slice(5)),
    }
  }
  return { ...film, rowIds, shotIds, pick, log, change, changes, composeAll, readShown, written }
}

const LINES = TEXTS.dialogueOrNarration.map((line) => line.slice(5)).filter(Boolean)

test.each([1, 2, 3, 4, 11, 12, 14, 26])('what the storyboard shows is what each way orders, whoever has changed it (%i)', async (seed) => {
  const film = await openSharedStoryboard(seed, { isOfAgent: seed % 2 === 0, isGrouped: seed > 4 })
  const { call, projectId, shotIds, pick, log, change, readShown, order, generateVideos, canvas } = film
  const ways: Record<string, (at: number) => Promise<string | undefined>> = {
    'by shot': async (at) => (await order('submit_video_generation', { shotId: shotIds[at] }))[0],
    'by node': async (at) => (await order('submit_video_generation', { projectId, canvasWindowId: readShown(at).clip.id }))[0],
    'in a batch': async (at) => (await order('submit_video_generation_batch', { items: shotIds.map((shotId) => ({ shotId })) }))[at],
    async interface(at) {
      await generateVideos()
      return planVideoOrder(readShown(at).clip, { document: canvas(), world: null })?.prompt
    },
  }
  for (let step = 0; step < 25; step += 1) {
    await change()
    const [way, at] = [pick(Object.keys(ways)), pick([...shotIds.keys()])]
    const shown = shotIds.map((_, row) => readShown(row))
    const { prompt, lines } = shown[at]!
    const isRefused = way === 'in a batch' ? shown.some(({ isReady }) => !isReady) : way !== 'interface' && !shown[at]!.isReady
    const name = `${log.join('\n')}\nordered ${way}: ${at}`
    if (isRefused) {
      await expect(ways[way]!(at), name).rejects.toThrow('SHOT_PROMPT_OUT_OF_DATE')
      continue
    }
    const sent = await ways[way]!(at)
    expect(sent, name).toContain(prompt)
    expect((await call('get_shot', { shotId: shotIds[at] })).prompt, name).toBe(prompt)
    const spoken = LINES.filter((other) => sent?.includes(other) && !prompt.includes(other))
    expect(lines, name).toEqual(expect.arrayContaining(spoken))
  }
})

test.each([1, 2, 3, 4])('what was taken back leaves no clip to be made again, however its prompt is worded by then (%i)', async (seed) => {
  const film = await openSharedStoryboard(seed)
  const { log, change, changes, composeAll, written, rowIds, shots, clips, editNode, editStoryboard, generateVideos, canvas } = film
  for (const clip of clips()) {
    const generatedOrder = planVideoOrder(clip, { document: canvas(), world: null })
    editNode(clip.id, { status: 'complete', videoBlobHash: 'a'.repeat(64), generatedOrder })
  }
  expect(await generateVideos()).toEqual([])
  for (let step = 0; step < 12; step += 1) await change()

  for (const [at, texts] of written.entries()) {
    for (const field of FIELDS) await changes[at % 2 === 0 ? 'table' : 'workbook']!(at, field, texts[field])
    if (shots()[at]!.durationSeconds !== texts.durationSeconds) await changes.length!(at, 'lightingMood', '')
    if (shots()[at]!.finalPromptSource === 'user')
      editStoryboard((before) => updateShot(before, rowIds[at]!, () => createUserScriptShotFinalPromptUpdate('')))
    if (clips()[at]!.data.promptSource === 'user') editNode(clips()[at]!.id, { promptSource: 'script' })
  }
  composeAll()
  expect(shots().map(isScriptShotPromptReady)).toEqual(written.map(() => true))
  expect(await generateVideos(), log.join('\n')).toEqual([])
})
