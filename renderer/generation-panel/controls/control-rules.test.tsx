/*
 * Checks three rules behind the controls of the generation panel: how a change of shot planning
 * mode carries values over, how a polish is priced, and how a guide board finds its shot again.
 * The first goes through the rendered control, while the other two call their functions directly
 * with tables of cases.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import type { ImageGenerationData, ScriptData } from '#schema/canvas/node-data'
import { renderControl } from '../../generation-controls/test-controls'
import { resolveGuideBoardSource } from './guide-board-source'
import { resolveVideoPromptPolishCredits } from './prompt-polish-price'
import { ScriptShotPlanningControl } from './script-shot-planning-control'

test('each way of planning shots begins where the last one stood', async () => {
  function Host() {
    // Starts from empty data, which the control treats as the mode 'auto'.
    const [data, setData] = useState<ScriptData>({})
    return (
      <ScriptShotPlanningControl data={data} sourceRefs={[]} disabled={false} onUpdateData={(patch) => setData({ ...data, ...patch })} />
    )
  }
  const screen = await renderControl(<Host />)
  await screen.getByRole('button', { name: /^Shot planning/ }).click()
  // The order of the rows matters, as each mode takes its first values from the plan that the row
  // before it left.
  for (const [mode, preview] of [
    ['A range of shots', 'Shots: 6–10 · about 14–30 s'],
    ['A running time', 'Shots: 20–27 · about 1 min'],
    ['An exact number', 'Shots: 24 · about 0.9–1.2 min'],
  ] as const) {
    await screen.getByRole('combobox').click()
    await screen.getByRole('option', { name: mode }).click()
    await expect.element(screen.getByRole('status')).toHaveTextContent(preview)
  }
})

// The 1000 emoji are 2000 units in a JavaScript string, so the low price of 2 shows that
// characters are counted and the outer spaces are not. One character past the threshold costs 5;
// 8001 characters and a blank text have no price.
test.each([
  [` ${'🌧'.repeat(1000)} `, 2],
  ['a'.repeat(1001), 5],
  ['a'.repeat(8001), undefined],
  [' ', undefined],
])('polishing is priced by characters (%#)', (text, credits) => {
  expect(resolveVideoPromptPolishCredits(text, { credits: 2, longCredits: 5, longCharacterThreshold: 1000, maxCharacters: 8000 })).toBe(
    credits,
  )
})

/**
 * 'inserted' has number 1 and 'bound' has number 2, while the binding below still says number 1
 * for 'bound'. The id and the number thus point to different shots.
 */
const shots = ['inserted', 'bound'].map((id, place) => ({
  id,
  index: place + 1,
  durationSeconds: 3,
  label: id,
  sourceSignature: id,
  earlierSourceSignature: `earlier ${id}`,
}))
const binding = { scriptWindowId: 'script', sourceShotId: 'bound', sourceShotIndex: 1, sourceSignature: 'bound' }
/**
 * No shot has the id 'gone', so number 1 leads to 'inserted', whose signatures both differ from
 * the bound one.
 */
const lost = { storyboardGuideBinding: { ...binding, sourceShotId: 'gone' } }

// In the last row the instruction has changed as well, but a missing video is reported first.
test.each<[string, ImageGenerationData, string | undefined, string | undefined]>([
  ['keeps its shot when another takes its number', {}, 'bound', undefined],
  [
    'is as up to date as before after an update',
    { storyboardGuideBinding: { ...binding, sourceSignature: 'earlier bound' } },
    'bound',
    undefined,
  ],
  ['goes by the number once the id is gone', lost, 'inserted', 'sourceStale'],
  ['has no shot when it is known to be lost', { ...lost, storyboardGuideSourceMissing: true }, undefined, undefined],
  ['notices a new instruction', { storyboardGuideUserInstruction: 'Closer' }, 'bound', 'instructionChanged'],
  [
    'notices that its video is gone',
    { storyboardGuideSourceVideoWindowId: 'video', storyboardGuideUserInstruction: 'Closer' },
    'bound',
    'sourceStale',
  ],
])('a guide board %s', (_, data, shotId, change) => {
  // The row is spread last, so its own binding replaces the default one.
  const source = resolveGuideBoardSource({ storyboardGuideBinding: binding, ...data }, [
    { scriptWindowId: 'script', scriptTitle: 'Rain', shots },
  ])
  expect([source.shot?.id, source.change]).toEqual([shotId, change])
})
