import { expect, test } from 'vitest'
import { createUploadedCharacterVoiceProfile, inferVoiceMimeType, voiceNameFromFileName } from './uploaded-voices'
import { findCatalogueVoice } from './voice-catalogue'
import { readCharacterVoiceDirection } from './voice-direction'
import { createCharacterVoiceProfile, readCharacterVoiceProfile } from './voice-profile'

const reads: { name: string; stored: unknown; expected: unknown }[] = [
  { name: 'no voice in an empty object', stored: {}, expected: null },
  {
    name: 'no voice where automatic choice found none',
    stored: { bindingSource: 'automatic', matchRuleVersion: 'builtin-voice-v8', status: 'unresolved' },
    expected: null,
  },
  {
    name: 'an older form that is only a hash',
    stored: { blobHash: ' sha256:a ' },
    expected: { name: 'Voice', source: 'uploaded', sampleBlobHash: 'sha256:a' },
  },
  {
    name: 'a built-in voice under its present name',
    stored: { id: 'builtin-voice-male-001', sampleBlobHash: 'sha256:a', name: 'Old name' },
    expected: {
      id: 'builtin-voice-male-001',
      name: '中年男',
      gender: 'male',
      source: 'builtin',
      sampleBlobHash: 'sha256:a',
      sampleFileName: '中年男.mp3',
    },
  },
  {
    name: 'a custom voice under its own name',
    stored: { id: 'builtin-voice-male-001', sampleBlobHash: 'sha256:a', name: 'Mine', source: 'custom' },
    expected: { id: 'builtin-voice-male-001', name: 'Mine', gender: 'male', source: 'custom', sampleBlobHash: 'sha256:a' },
  },
  {
    name: 'no gender from a stored one that is neither',
    stored: { id: 'builtin-voice-male-001', sampleBlobHash: 'sha256:a', name: 'Mine', source: 'custom', gender: 'unknown' },
    expected: { id: 'builtin-voice-male-001', name: 'Mine', source: 'custom', sampleBlobHash: 'sha256:a' },
  },
]
for (const { name, stored, expected } of reads) {
  test(`reads ${name}`, () => expect(readCharacterVoiceProfile(stored)).toEqual(expected))
}

test('marks only automatic choices with the rules that made them', () => {
  const voice = findCatalogueVoice('builtin-voice-female-006')!
  expect(createCharacterVoiceProfile(voice)).not.toHaveProperty('matchRuleVersion')
  expect(createCharacterVoiceProfile(voice, 'automatic').matchRuleVersion).toBe('builtin-voice-v8')
  expect(readCharacterVoiceProfile(createCharacterVoiceProfile(voice))).toEqual(createCharacterVoiceProfile(voice))
})

const directions: { stored: unknown; expected: unknown }[] = [
  {
    stored: { age_group: 'young', language: 'en', traits: ['calm', 'calm', 'shy'] },
    expected: { ageGroup: 'young', language: 'en', traits: ['calm'] },
  },
  { stored: { ageGroup: 'ancient', age_group: 'young', language: 'zh' }, expected: undefined },
  { stored: { ageGroup: 'young', traits: ['calm'] }, expected: undefined },
]
for (const { stored, expected } of directions) {
  test(`reads the voice direction ${JSON.stringify(stored)}`, () => expect(readCharacterVoiceDirection(stored)).toEqual(expected))
}

test('names and types an uploaded voice after its file', () => {
  const asset = { id: 'shared_1', label: ' ', blobHash: 'sha256:a', generationSource: { fileName: 'Narrator.m4a' }, revision: 2 }
  expect(createUploadedCharacterVoiceProfile(asset)).toEqual({
    id: 'shared_1',
    name: 'Narrator',
    source: 'uploaded',
    sampleBlobHash: 'sha256:a',
    sampleFileName: 'Narrator.m4a',
    mimeType: 'audio/mp4',
    provider: 'seedance_reference',
    bindingSource: 'manual',
    revision: 2,
  })
  expect([' take.02.WAV ', '.mp3'].map(voiceNameFromFileName)).toEqual(['take.02', 'Custom voice'])
  expect(['a.MP3', 'a.opus', 'a'].map(inferVoiceMimeType)).toEqual(['audio/mpeg', undefined, undefined])
})
