/*
 * Runs five normalisers over one full sample record each, taken from the records table. A sample
 * must come back equal to itself, which pins both the fields that are kept and the form they are
 * kept in. The same normaliser then goes to findNormaliserFault with the sample as its starting
 * point, and that must report nothing. The older single-look style has its own test, because it is
 * checked for faults alone and not for coming back unchanged.
 */
import { expect, test } from 'vitest'
import { findNormaliserFault } from '../hostile-values'
import { normalizeReferencePolicy } from './reference-policy'
import { readCharacterVoiceDirection } from './voices/voice-direction'
import { readCharacterVoiceProfile } from './voices/voice-profile'
import { normalizeStyleOverride, parseWorldStyle } from './styles/world-style'

/**
 * Names guofeng_ink without holding that preset's texts, so it comes back equal only if
 * normalizeStyleOverride leaves the preset in place, unlike the migration that world profiles go
 * through.
 */
const override = { preset: 'guofeng_ink', stylePrompt: '', negativePrompt: 'text', styleRefBlobs: ['sha256:a'], params: { seed: 4 } }
/**
 * Has no preset on purpose: migrateLegacyPresetProfile returns such a profile as it is, whereas a
 * preset with these texts would be taken off and params would gain two keys.
 */
const profile = {
  id: 'p1',
  name: '水墨',
  stylePrompt: 'Ink wash',
  negativePrompt: 'text',
  styleRefBlobs: ['sha256:a'],
  params: { seed: 4 },
}

/**
 * Each sample must already be in normal form, since it is also the expected output. A field
 * missing from the sample is not covered by the equality check. The world style names 'p2', the
 * second profile, as its default, so a reader that fell back to the first would answer 'p1' and
 * fail.
 */
const records: { name: string; sample: unknown; normalize: (value: unknown) => unknown }[] = [
  {
    name: 'reference policy',
    sample: {
      characterRefs: [{ id: 'character_1', revision: 3 }, { id: 'character_2' }],
      sceneRef: { id: 'scene_1' },
      propRefs: [{ id: 'prop_1', revision: 1 }],
      styleOverride: override,
      motionBoardBlobHash: 'sha256:b',
      voiceProfileRef: { id: 'character_1', revision: 2 },
      sceneLocation: '屋顶',
    },
    normalize: normalizeReferencePolicy,
  },
  { name: 'style override', sample: override, normalize: normalizeStyleOverride },
  { name: 'world style', sample: { defaultProfileId: 'p2', profiles: [profile, { ...profile, id: 'p2' }] }, normalize: parseWorldStyle },
  {
    name: 'voice profile',
    sample: {
      id: 'shared_1',
      name: '旁白',
      gender: 'male',
      source: 'uploaded',
      sampleBlobHash: 'sha256:c',
      sampleFileName: '旁白.mp3',
      mimeType: 'audio/mpeg',
      provider: 'seedance_reference',
      bindingSource: 'manual',
      revision: 1,
    },
    normalize: readCharacterVoiceProfile,
  },
  { name: 'voice direction', sample: { ageGroup: 'young', language: 'zh', traits: ['calm'] }, normalize: readCharacterVoiceDirection },
]

for (const { name, sample, normalize } of records) {
  test(`a ${name} survives any input, and its own output unchanged`, () => {
    // toEqual ignores keys that are undefined, so a normaliser may set an absent field to
    // undefined, but filling in a default value fails here.
    expect(normalize(sample)).toEqual(sample)
    expect(findNormaliserFault(normalize, sample)).toBeUndefined()
  })
}

test('an older style with a single look survives any input', () => {
  // The texts sit under visual and negative next to the current field names, so both shapes are
  // read from one object.
  expect(findNormaliserFault(parseWorldStyle, { ...override, visual: 'Ink wash', negative: 'text' })).toBeUndefined()
})
