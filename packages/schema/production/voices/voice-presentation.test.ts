import { expect, test } from 'vitest'
import { DEFAULT_VOICE_CATALOG } from './voice-catalogue'
import { voiceDescription, voiceDisplayName, voiceNameInAllLanguages } from './voice-presentation'

test('every built-in voice has an English name of its own and an English description', () => {
  const names = DEFAULT_VOICE_CATALOG.map((voice) => voiceDisplayName(voice, 'en'))
  const descriptions = DEFAULT_VOICE_CATALOG.map((voice) => voiceDescription(voice, 'en'))
  expect([...names, ...descriptions].filter((text) => /\p{Script=Han}/u.test(text))).toEqual([])
  expect(new Set(names).size).toBe(names.length)
})

test('an old voice is called one, whatever the catalogue counts it among', () => {
  const names = DEFAULT_VOICE_CATALOG.filter(({ tags }) => tags.includes('elderly')).map(voiceNameInAllLanguages)
  expect(names).toEqual(['Elderly man (zh 老年男, ja 老年男性)'])
})

test('an uploaded voice keeps its name, also one that a built-in voice has', () => {
  const upload = { id: 'upload', name: '少女-2' }
  expect([voiceDisplayName(upload, 'en'), voiceNameInAllLanguages(upload)]).toEqual(['少女-2', '少女-2'])
})
