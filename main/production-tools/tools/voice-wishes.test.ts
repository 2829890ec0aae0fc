import { expect, test } from 'vitest'
import { DEFAULT_VOICE_CATALOG } from '#schema/production/voices/voice-catalogue'
import { createCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import type { CharacterRecord } from '#schema/records/world'
import { openTestTools } from '../test-tools'

test.each([
  {
    who: { visualDescription: 'A woman of thirty', gender: 'female', ageGroup: 'mature', language: 'en' },
    asks: [
      ['an older one', { ageGroup: 'elderly' }, '欧美中年女'],
      ['another one', { ageGroup: 'elderly' }, '温柔母亲'],
      ['deeper', { traits: ['a bit deeper'] }, '温柔母亲', 'sound aged and a bit deeper. Others are free'],
      ['younger', { ageGroup: 'young' }, /欧美温柔女声/],
    ],
  },
  {
    who: { visualDescription: '人类，青年男性，二十五岁', gender: 'male', ageGroup: 'young', language: 'zh' },
    asks: [
      ['换一个老一点的', { ageGroup: 'elderly' }, '中年男-6'],
      ['再换一个', { ageGroup: 'elderly' }, '中年男'],
      ['再换一个', { ageGroup: 'elderly' }, '中年男-2'],
    ],
  },
  {
    who: { visualDescription: '三十岁的寡妇，素衣', gender: 'female', ageGroup: 'mature', language: 'zh' },
    asks: [
      ['换一个老一点的', { ageGroup: 'elderly' }, '欧美御姐'],
      ['再换一个', { ageGroup: 'elderly' }, '欧美中年女'],
    ],
  },
  {
    who: { visualDescription: '八歳の男の子', gender: 'male', ageGroup: 'child', language: 'other' },
    asks: [
      ['別の声に', { ageGroup: 'child' }, '少年男', 'No other of that age is free'],
      ['もっと年上の声に', { ageGroup: 'mature' }, /中年男/],
    ],
  },
  {
    who: { visualDescription: 'A grey cat', subjectForm: 'animal', ageGroup: 'mature', language: 'en' },
    asks: [
      ['an older one', { ageGroup: 'elderly' }, '中年男-6'],
      ['another one', { ageGroup: 'elderly' }, '欧美中年男-2'],
    ],
  },
] as const)(
  '$who.visualDescription sounds otherwise each time that somebody asks, in all looks, until that is taken back',
  async (story) => {
    const { store, call } = await openTestTools()
    const { id: worldId } = await call('create_world', { name: 'Harbour' })
    const { ageGroup, language, visualDescription, ...facts } = { subjectForm: 'human', gender: undefined, ...story.who }
    const dna = { ...facts, visualDescription, persona: 'Lou', voiceDirection: { ageGroup, language, traits: [] } }
    const [{ id: characterId }] = ['Lou', 'Lou·wet'].map((name) => store.worlds.createCharacter(worldId, { name, dna })) as [
      CharacterRecord,
    ]
    const read = () => store.worlds.getWorld(worldId)!.characters.map(({ voiceProfile, dna }) => ({ voice: voiceProfile.name, dna }))
    const states = [read()]
    const changes: object[] = []
    for (const [request, voiceDirection, voice, told = ''] of story.asks) {
      const { replaced, warning = '' } = await call('update_character', { characterId, dna: { voiceDirection } })
      const heard = typeof voice === 'string' ? voice : expect.stringMatching(voice)
      expect([request, ...read().map((look) => look.voice)]).toEqual([request, heard, heard])
      expect(warning).toContain(told)
      states.push(read())
      changes.push(replaced ?? {})
    }
    for (const replaced of changes.reverse()) {
      states.pop()
      await call('update_character', { characterId, ...replaced })
      expect(read()).toEqual(states.at(-1))
    }
  },
)

test('a voice that the user has chosen stays, and the answer names others', async () => {
  const { store, call, createFilm } = await openTestTools()
  const { characterId } = await createFilm()
  store.worlds.updateCharacter(characterId, { voiceProfile: { ...createCharacterVoiceProfile(DEFAULT_VOICE_CATALOG[0]!) } })
  const { voiceProfile, warning } = await call('update_character', { characterId, dna: { voiceDirection: { ageGroup: 'mature' } } })
  expect(voiceProfile.id).toBe(DEFAULT_VOICE_CATALOG[0]!.id)
  expect(warning).toMatch(/The user has chosen it, and can choose Gentle mother \(zh 温柔母亲, .* or upload another in the World\./)
})
