import { expect, test } from 'vitest'
import { normalizeReferencePolicy } from '#schema/production/reference-policy'
import { sampleWorld } from '#schema/canvas/world-assets/sample-world'
import { resolveImageRunStyle } from './image-style'

const profile = (id: string, stylePrompt: string) => ({ id, name: id, stylePrompt, styleRefBlobs: [] })
const bundle = sampleWorld()
const world = {
  ...bundle,
  world: { ...bundle.world, style: { defaultProfileId: 'ink', profiles: [profile('ink', 'Ink wash'), profile('neon', 'Neon')] } },
}
const first = resolveImageRunStyle({}, world, true)
const generationSource = { generationRunId: 'first', styleSelectionMode: first.selectionMode, worldStyleSnapshot: first.snapshot }

test.each([
  { name: 'in another style of its world', runId: 'second', chosen: 'neon', mode: 'asset_override', prompt: 'Neon' },
  { name: 'after the world has another style', runId: 'second', chosen: undefined, mode: 'inherit_world', prompt: 'Charcoal' },
  { name: 'taken up again after that', runId: 'first', chosen: undefined, mode: 'inherit_world', prompt: 'Ink wash' },
])('an asset’s picture is made in the style that is shown for it: $name', ({ runId, chosen, mode, prompt }) => {
  const profiles = [profile('ink', 'Charcoal'), profile('neon', 'Neon')]
  const now = { ...world, world: { ...world.world, style: { defaultProfileId: 'ink', profiles } } }
  const state = {
    generationRunId: runId,
    generationSource,
    referencePolicy: { ...normalizeReferencePolicy(undefined), styleProfileId: chosen },
  }
  expect(resolveImageRunStyle(state, now, true)).toMatchObject({ selectionMode: mode, snapshot: { stylePrompt: prompt } })
})
