import { expect, test } from 'vitest'
import { type DirectorPlan, resolveGeneratedScriptShotDirectorPlan } from '#schema/production/director-plan'
import { mergeScriptShotsById } from '#schema/scripts/shots/shot-merging'
import { createDirectorPlanPatch } from '#schema/scripts/shots/shot-patches'
import { updateShot } from '#schema/scripts/shots/shot-updates'
import { openTestStoryboard } from '../canvas/test-storyboard'

const PROMPTS = ['Gulls rise over the pier.', 'Ann lights the lamp.', 'A boat drifts in fog.', 'Ben waves.']

test('what the user changes in one shot keeps an agent only from ordering that one, and it is told what the shot says now', async () => {
  const shots = PROMPTS.map((finalPrompt) => ({ finalPrompt, durationSeconds: 5 }))
  const { call, editStoryboard, editRow, orderShot, rowIds, shotIds } = await openTestStoryboard(shots, { isOfAgent: true })
  const plan = (id: string, patch: Partial<DirectorPlan>) =>
    editStoryboard((script) =>
      updateShot(script, id, (unit) => createDirectorPlanPatch(unit, { ...resolveGeneratedScriptShotDirectorPlan(unit), ...patch })),
    )
  const expectOnlyRefused = async (refused: number, text: string, others: number[]) => {
    await expect(orderShot(shotIds[refused]!)).rejects.toThrow(new RegExp(`SHOT_PROMPT_OUT_OF_DATE[^]*${text}`, 'u'))
    for (const at of others) expect(await orderShot(shotIds[at]!)).toContain(PROMPTS[at])
    await call('update_shot', { shotId: shotIds[refused], prompt: PROMPTS[refused] })
    expect(await orderShot(shotIds[refused]!)).toContain(PROMPTS[refused])
  }
  editRow(rowIds[1]!, { lightingMood: 'Cold, blue' })
  await expectOnlyRefused(1, 'Cold, blue', [0, 2, 3])
  plan(rowIds[1]!, { dramaticPurpose: 'She gives in' })
  await expectOnlyRefused(1, 'She gives in', [0, 2, 3])

  editStoryboard((script) => ({ ...script, ...mergeScriptShotsById(script.shots, [rowIds[1]!, rowIds[2]!]) }))
  await call('update_shot', { shotId: shotIds[1], prompt: PROMPTS[1] })
  plan(rowIds[1]!, { cameraAngle: 'From the gallery' })
  await expectOnlyRefused(1, 'From the gallery', [0, 3])
})
