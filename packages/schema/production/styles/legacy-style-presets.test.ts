/*
 * Checks what happens to stored style profiles whose preset has changed or gone. The first two
 * groups call migrateLegacyPresetProfile directly, once for profiles that move to a successor and
 * once for profiles that lose their preset but keep their look. The last two tests go through
 * parseWorldStyle, which shows that current presets pass unchanged and that the default profile is
 * renewed before the general migration can take its preset away.
 */
import { expect, test } from 'vitest'
import { migrateLegacyPresetProfile } from './legacy-style-presets'
import { parseWorldStyle, type WorldStyleProfile } from './world-style'
import { findWorldStylePreset, selectableWorldStylePresets } from './world-style-catalogue'

/**
 * Leaves negativePrompt out, and the texts in moved have the right fingerprints only that way. A
 * default added here would change every fingerprint and turn those cases into detached ones. The
 * seed and the blob hash are there to show that migration keeps them.
 */
const profile = (fields: Partial<WorldStyleProfile>): WorldStyleProfile => ({
  id: 'p1',
  name: 'Mine',
  stylePrompt: '',
  styleRefBlobs: ['sha256:a'],
  params: { seed: 4 },
  ...fields,
})

// Each text has the fingerprint of a definition that the preset once had.
const moved = [
  { preset: 'costume_romance_live_action', stylePrompt: 'Old texts 74546咿', successor: 'costume_film' },
  { preset: 'urban_romance', stylePrompt: 'Old texts 380025渞', successor: 'urban_romance' },
  { preset: 'urban_romance', stylePrompt: 'Old texts 22193灒', successor: 'urban_romance' },
]
// urban_romance appears as its own successor: the id stayed while its texts changed, so the
// profile must still receive the new texts.
for (const { preset, stylePrompt, successor } of moved) {
  test(`moves an untouched profile of the old ${preset} to ${successor} (${stylePrompt})`, () => {
    // Reads the expected texts from the catalogue, so rewording a preset does not break this test.
    const current = findWorldStylePreset(successor)!
    // The name 'Mine' gives way to the successor's id, while the profile's own id, image hashes
    // and seed stay.
    expect(migrateLegacyPresetProfile(profile({ preset, stylePrompt }))).toEqual({
      id: 'p1',
      name: successor,
      preset: successor,
      stylePrompt: current.stylePrompt,
      negativePrompt: current.negativePrompt,
      styleRefBlobs: ['sha256:a'],
      params: { seed: 4, legacyPresetId: preset, stylePresetMigrationVersion: 2 },
    })
  })
}

/**
 * Four ways to have no successor. The edited guofeng_ink differs from the current text by one
 * exclamation mark, which is enough. The name constructor guards the lookup of old presets: a
 * plain object would return an inherited function for it, and a Map returns undefined.
 */
const detached = [
  { name: 'a retired preset', preset: 'surreal_dream', stylePrompt: 'Old texts 49911犗' },
  { name: 'an unknown preset', preset: 'lib_gone', stylePrompt: 'Any' },
  {
    name: 'a preset whose texts the user changed',
    preset: 'guofeng_ink',
    stylePrompt: `${findWorldStylePreset('guofeng_ink')?.stylePrompt}!`,
  },
  { name: 'a preset that is called like a property of every object', preset: 'constructor', stylePrompt: 'Any' },
]
for (const { name, preset, stylePrompt } of detached) {
  test(`takes ${name} off a profile and keeps its look`, () => {
    // Splits the preset off, so the expected profile keeps the name 'Mine' and both the texts and
    // images it came with.
    const { preset: removed, ...custom } = profile({ preset, stylePrompt })
    expect(migrateLegacyPresetProfile(profile({ preset, stylePrompt }))).toEqual({
      ...custom,
      params: { seed: 4, legacyPresetId: removed, stylePresetMigrationVersion: 2 },
    })
  })
}

test('every preset keeps its profiles when a world is read', () => {
  // Both texts are copied because both are compared. If a preset did not match its own texts, its
  // profile would come back without the preset and with migration params.
  const profiles = selectableWorldStylePresets.map(({ id, stylePrompt, negativePrompt }) => ({
    id,
    name: id,
    preset: id,
    stylePrompt,
    negativePrompt,
    styleRefBlobs: [],
  }))
  expect(parseWorldStyle({ profiles }).profiles).toEqual(profiles)
})

test('renews the default profile of earlier releases, unless the user renamed it', () => {
  // Has no negativePrompt, so the general migration finds no known fingerprint for it. Only the
  // special upgrade of the default profile can renew it.
  const old = {
    id: 'builtin-default-cinematic-realism',
    preset: 'cinematic_realism',
    stylePrompt:
      'Cinematic live-action realism, natural skin texture, physically accurate materials and lighting, restrained production design, subtle 35mm film grain, controlled contrast, realistic depth of field, motivated camera movement, premium narrative film finish.',
  }
  const read = (name: string) => parseWorldStyle({ profiles: [{ ...old, name }] }).profiles[0]
  // Holds only if the upgrade runs before the migration. The other way round, the profile would
  // lose its preset first and no longer be recognised as the default.
  expect(read('电影级写实')).toEqual(parseWorldStyle({}).profiles[0])
  // With another name the same profile fails the upgrade's check and falls through to the
  // migration, which keeps the old text and records the old preset.
  expect(read('Mine')).toMatchObject({ name: 'Mine', stylePrompt: old.stylePrompt, params: { legacyPresetId: 'cinematic_realism' } })
})
