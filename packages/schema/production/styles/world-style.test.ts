import { expect, test } from 'vitest'
import { legacyDefaultStyleProfileId, parseWorldStyle, serializeWorldStyle } from './world-style'
import { findWorldStylePreset } from './world-style-catalogue'
import { createNoPresetStyleOverride, resolveWorldStyleOverrideProfile, resolveWorldStyleProfile } from './world-style-resolution'

const realism = findWorldStylePreset('cinematic_realism')!

const profile = (fields: object) => ({ id: 'p1', name: 'One', stylePrompt: 'Soft pencil', ...fields })

const unstyled = [
  { name: 'an empty style', style: {} },
  { name: 'a style that is only a negative prompt', style: { negative: 'blur' } },
  { name: 'profiles without ids or names', style: { profiles: [{ id: 'p1' }, { name: 'One' }, null] } },
  { name: 'a collection whose last profile was removed', style: serializeWorldStyle({ profiles: [] }) },
]
for (const { name, style } of unstyled) {
  test(`${name} reads as the built-in default`, () => {
    expect(parseWorldStyle(style)).toEqual({
      defaultProfileId: 'builtin-default-cinematic-realism',
      profiles: [
        {
          id: 'builtin-default-cinematic-realism',
          name: 'Default live action',
          preset: 'cinematic_realism',
          stylePrompt: realism.stylePrompt,
          negativePrompt: realism.negativePrompt,
          styleRefBlobs: [],
        },
      ],
    })
  })
}

test('reads the single style that worlds once had', () => {
  const style = parseWorldStyle({ stylePrompt: '  ', visual: ' Ink wash ', negative: 'text', styleRefBlobs: ['sha256:a', '', 4] })
  expect(style).toEqual({
    defaultProfileId: legacyDefaultStyleProfileId,
    profiles: [
      { id: 'legacy-default', name: 'Default style', stylePrompt: 'Ink wash', negativePrompt: 'text', styleRefBlobs: ['sha256:a'] },
    ],
  })
})

test('reads a profile with its older prompt key and points a lost default at the first profile', () => {
  const style = parseWorldStyle({
    defaultProfileId: 'gone',
    profiles: [profile({ stylePrompt: ' ', prompt: ' Gouache ' }), profile({ id: 'p2' })],
  })
  expect(style.defaultProfileId).toBe('p1')
  expect(style.profiles[0]?.stylePrompt).toBe('Gouache')
})

test('stores the default profile a second time for older readers, without its negative prompt', () => {
  const style = parseWorldStyle({
    defaultProfileId: 'p2',
    profiles: [profile({}), profile({ id: 'p2', stylePrompt: 'Clay', negativePrompt: 'gloss', params: { seed: 4 } })],
  })
  const stored = serializeWorldStyle(style)
  expect(stored).toMatchObject({ defaultProfileId: 'p2', stylePrompt: 'Clay', styleRefBlobs: [], params: { seed: 4 } })
  expect(stored).not.toHaveProperty('negativePrompt')
  expect(parseWorldStyle(stored)).toEqual(style)
})

test('falls back to the default profile and says so only when a profile was asked for', () => {
  const style = { defaultProfileId: 'p2', profiles: [profile({}), profile({ id: 'p2' })] }
  expect(resolveWorldStyleProfile(style, 'p1')).toMatchObject({ profile: { id: 'p1' }, usedFallback: false })
  expect(resolveWorldStyleProfile(style, 'gone')).toMatchObject({ profile: { id: 'p2' }, usedFallback: true })
  expect(resolveWorldStyleProfile(style)).toMatchObject({ profile: { id: 'p2' }, usedFallback: false })
})

test('keeps a preset style in its medium, saying it once', () => {
  const guarded = resolveWorldStyleProfile({}).profile!
  expect(guarded.stylePrompt).toMatch(/^Live-action feature film photography, .*, One coherent live-action photographic medium /)
  expect(guarded.negativePrompt).toMatch(/, mixed visual media$/)

  const contract = guarded.stylePrompt.slice(realism.stylePrompt.length + 2)
  expect(resolveWorldStyleOverrideProfile({ preset: 'cinematic_realism', stylePrompt: contract })?.stylePrompt).toBe(contract)
})

test('an override without a style stays without one', () => {
  expect(resolveWorldStyleOverrideProfile(createNoPresetStyleOverride())).toEqual({
    id: 'asset-style-override:no_preset',
    name: 'Custom asset style',
    preset: 'no_preset',
    stylePrompt: '',
    negativePrompt: '',
    styleRefBlobs: [],
  })
  expect(resolveWorldStyleOverrideProfile({ preset: 'guofeng_ink', stylePrompt: '' })?.stylePrompt).toMatch(
    /^One coherent authored art medium/,
  )
})
