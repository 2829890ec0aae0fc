import { expect, test } from 'vitest'
import { parseWorldStyle } from '#schema/production/styles/world-style'
import { worldStylePresets } from '#schema/production/styles/world-style-catalogue'
import { createPresetProfile, emptyStyleForm, removeStyleProfile, saveStyleForm } from './style-changes'
import { createSelectedWorldStyle } from './style-world'

const preset = worldStylePresets[1]!
const [first, twin] = [createPresetProfile(preset, 'First'), createPresetProfile(preset, 'Twin')]
const own = { id: 'own', name: 'Ink', stylePrompt: 'ink', negativePrompt: 'blur', styleRefBlobs: ['example'] }
const style = { defaultProfileId: twin.id, profiles: [first, own, twin] }

test('removing a preset takes all its profiles, and the last style gives way to the built-in one', () => {
  const rest = removeStyleProfile(style, first)
  expect(rest).toEqual({ defaultProfileId: 'own', profiles: [own] })
  expect(removeStyleProfile(rest, own).profiles).toMatchObject([{ preset: 'cinematic_realism' }])
})

test('a form is refused when it is blank or its name is taken', () => {
  expect(saveStyleForm(style, 'new', { ...emptyStyleForm, name: 'Oil', stylePrompt: ' ' })).toBe('incomplete')
  expect(saveStyleForm(style, 'new', { ...emptyStyleForm, name: ' INK', stylePrompt: 'oil' })).toBe('duplicate-name')
})

test('saving keeps the place and examples of a profile, and the default', () => {
  expect(saveStyleForm(style, 'own', { ...emptyStyleForm, name: 'ink', stylePrompt: 'wet ink ' })).toMatchObject({
    defaultProfileId: twin.id,
    profiles: [first, { ...own, name: 'ink', stylePrompt: 'wet ink', negativePrompt: undefined }, twin],
  })
})

test('saving leaves a text that another device has changed since the form was opened, unless the user has changed it, too', () => {
  const opened = { ...emptyStyleForm, name: 'Ink', stylePrompt: 'ink', negativePrompt: 'noise' }
  for (const [stylePrompt, negativePrompt] of [
    ['wet ink', 'noise'],
    ['ink', 'noise, grain'],
  ] as const) {
    const saved = saveStyleForm(style, 'own', { ...opened, stylePrompt, negativePrompt }, opened)
    const kept = negativePrompt === 'noise' ? 'blur' : negativePrompt
    expect(saved).toMatchObject({ profiles: [first, { stylePrompt, negativePrompt: kept }, twin] })
  }
})

test('the same selection gives a new world the same style again, and another replaces it', () => {
  const selection = { presetId: preset.id, name: 'Costume', stylePrompt: preset.stylePrompt, negativePrompt: preset.negativePrompt }
  const { style: stored } = createSelectedWorldStyle(selection, 'operation', undefined)
  expect(createSelectedWorldStyle(selection, 'operation', stored).style).toEqual(stored)
  const replaced = createSelectedWorldStyle({ name: 'Ink', stylePrompt: 'ink' }, 'operation', stored).style
  expect(parseWorldStyle(replaced).profiles).toMatchObject([{ name: 'Ink' }])
})
