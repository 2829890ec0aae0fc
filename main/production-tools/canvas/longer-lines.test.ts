import { expect, test } from 'vitest'
import { mergeScriptShotsById } from '#schema/scripts/shots/shot-merging'
import { openTestStoryboard } from './test-storyboard'

const LINE = 'Ann: "I have waited in this street for three whole years, and you never wrote me one single letter."'

test('a longer line that an agent gives gets the time that it takes, which its answer tells, and gives it back', async () => {
  const rows = ['Gulls rise.', 'Ann climbs.', 'Fog.'].map((visualDescription) => {
    return { visualDescription, finalPrompt: visualDescription, durationSeconds: 4, editorialDurationSeconds: 3 }
  })
  const { call, projectId, shots, editStoryboard, rowIds } = await openTestStoryboard(rows)
  editStoryboard((script) => ({ ...script, ...mergeScriptShotsById(script.shots, rowIds.slice(1)) }))
  const [{ id: episodeId }] = await call('list_episodes', { projectId })
  const [alone, together] = ((await call('list_shots', { episodeId })) as { id: string }[]).map(({ id }) => id)
  const readSeconds = () => shots().map((shot) => [shot.durationSeconds, shot.editorialDurationSeconds])
  const before = readSeconds()

  const told = await call('update_shot', { shotId: alone, rows: { 1: { line: LINE } } })
  expect(told).toMatchObject({ durationSeconds: 8, rows: { 1: { line: LINE, seconds: 7.5 } } })
  const joined = await call('update_shot', { shotId: together, rows: { 3: { line: LINE } } })
  expect(joined).toMatchObject({ durationSeconds: 10.5, rows: { 3: { line: LINE, seconds: 7.5 } } })
  expect(readSeconds()).toEqual([
    [8, 7.5],
    [10.5, 10.5],
  ])
  await call('update_shot', { shotId: alone, ...told.replaced })
  await call('update_shot', { shotId: together, ...joined.replaced })
  expect(readSeconds()).toEqual(before)

  const prompt = `[0-3s] Ann climbs.\n[3-6s] Fog. ${LINE}`
  const timed = await call('update_shot', { shotId: together, rows: { 3: { line: LINE } }, prompt })
  expect(timed.prompt).toBe(`[0-3s] Ann climbs.\n[3-10.5s] Fog. ${LINE}`)
  await call('update_shot', { shotId: together, ...timed.replaced })

  const spoken = await call('update_shot', { shotId: alone, dialogue: LINE })
  expect([spoken.durationSeconds, readSeconds()[0]]).toEqual([8, [8, 7.5]])
  await call('update_shot', { shotId: alone, ...spoken.replaced })
  expect(readSeconds()).toEqual(before)

  const { durationSeconds, warning } = await call('update_shot', { shotId: alone, rows: { 1: { line: LINE, seconds: 3 } } })
  expect([durationSeconds, warning]).toEqual([undefined, expect.stringContaining('row 1 takes about 7.5s to say, and the row plays 3s')])
})

test('an agent hears for what a length that it gives is too short or too long, and again before it orders the clip', async () => {
  const { call, shotIds } = await openTestStoryboard([{ dialogueOrNarration: LINE, speechMode: 'dialogue', durationSeconds: 8 }])
  const [shotId] = shotIds
  const warnAt = async (seconds: number) =>
    (await call('update_shot', { shotId, rows: { 1: { seconds } }, prompt: `Ann waits. ${LINE}` })).warning
  expect(await warnAt(3)).toContain('row 1 takes about 7.5s to say, and the row plays 3s')
  expect(await warnAt(15)).toBeUndefined()
  expect(await warnAt(16)).toContain('16s is over the 15s limit')
  const { items } = await call('preview_video_generation_batch', { items: [{ shotId }] })
  expect(items).toMatchObject([{ durationSeconds: 15, warning: expect.stringContaining('16s is over the 15s limit') }])
})
