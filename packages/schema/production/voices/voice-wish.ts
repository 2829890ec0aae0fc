import { readString, toRecord, toTexts } from '../../record-reading'
import type { TextLanguage } from '../../text-language'
import { inferLifeStage, readAgeInYears } from '../life-stages'
import { type CatalogueVoice, DEFAULT_VOICE_CATALOG, findCatalogueVoice, isTeenageVoice } from './voice-catalogue'
import { readCharacterVoiceDirection } from './voice-direction'
import { readCharacterVoiceProfile } from './voice-profile'

/** A character's dna has it under this name. */
export const VOICE_WISH = 'voiceWish'

/** How somebody has asked a character to sound, as far as their recording doesn't. It is told in words, and holds for that recording alone. */
export interface VoiceWish {
  sampleBlobHash: string
  tags: string[]
}

/** What each can be told as. Anything else that somebody asks for, such as "deeper", is told in their own words. */
const WORDS: Readonly<Partial<Record<string, Readonly<Record<TextLanguage, string>>>>> = {
  child: { zh: '稚嫩', en: 'childlike' },
  young: { zh: '年轻', en: 'young' },
  mature: { zh: '成熟', en: 'mature' },
  elderly: { zh: '苍老', en: 'aged' },
  gentle: { zh: '温柔', en: 'gentle' },
  authoritative: { zh: '威严', en: 'commanding' },
  calm: { zh: '沉稳', en: 'calm' },
  villain: { zh: '阴险', en: 'menacing' },
  monster: { zh: '可怖', en: 'monstrous' },
}
const AGES = ['child', 'young', 'mature', 'elderly']
const NO_SOUNDS = ['unknown', 'lead']

/**
 * What is left to tell of a voice direction that somebody asks for. Nothing when the recording has it all, unless the look would have it sound
 * otherwise.
 */
export function wishForVoice(direction: unknown, voiceProfile: unknown, look = ''): VoiceWish | undefined {
  const asked = readCharacterVoiceDirection(direction)
  const voice = readCharacterVoiceProfile(voiceProfile)
  if (!asked || !voice) return undefined
  const recording = findCatalogueVoice(voice.id)
  const isOfAge = findUnheardAge(look, recording) === undefined
  const heard: readonly string[] = (recording?.tags ?? []).filter((tag) => isOfAge || !AGES.includes(tag))
  const told = [asked.ageGroup, ...toTexts(toRecord(direction).traits).map((trait) => trait.replace(/\s+/gu, '_'))]
  const tags = told.filter((tag) => !NO_SOUNDS.includes(tag) && !heard.includes(tag))
  return tags.length > 0 ? { sampleBlobHash: voice.sampleBlobHash, tags } : undefined
}

/** The wish for that recording, as a reference carries it: "elderly gentle". Whoever looks old is told to sound aged without one. */
export function readVoiceWish(dna: unknown, sampleBlobHash: string | undefined, look = ''): string | undefined {
  const wish = toRecord(toRecord(dna)[VOICE_WISH])
  if (sampleBlobHash === undefined || readString(wish, 'sampleBlobHash') !== sampleBlobHash) return undefined
  const voice = DEFAULT_VOICE_CATALOG.find((candidate) => candidate.sampleBlobHash === sampleBlobHash)
  const tags = toTexts(wish.tags).filter((tag) => tag !== 'elderly' || findUnheardAge(look, voice) !== 'elderly')
  return tags.join(' ') || undefined
}

/** A teenager's recording passes for somebody of that age. */
const TEENAGE_FROM_YEARS = 10

/**
 * How old somebody looks and doesn't sound: there are recordings of few children and old people, so that somebody else's stands in. Of a
 * user's own recording nobody knows the age.
 */
export function findUnheardAge(look: string, voice: CatalogueVoice | undefined): 'child' | 'elderly' | undefined {
  const age = inferLifeStage(look)
  if (!voice || (age !== 'child' && age !== 'elderly')) return undefined
  const passes = !isTeenageVoice(voice) || (readAgeInYears(look) ?? 0) >= TEENAGE_FROM_YEARS
  return voice.tags.includes(age) && passes ? undefined : age
}

export const wishesAge = (wish = ''): boolean => AGES.some((age) => wish.split(' ').includes(age))

/** Such as "deeper", which may contradict what else tells somebody's voice from the recording. */
export const wishesInOwnWords = (wish = ''): boolean => wish.split(' ').some((tag) => tag !== '' && !(tag in WORDS))

export function tellVoiceWish(wish: string, language: TextLanguage): string {
  const words = wish
    .split(' ')
    .flatMap((tag) => WORDS[tag]?.[language] ?? tag.replaceAll('_', ' '))
    .filter(Boolean)
  if (language === 'zh') return words.join('、')
  return words.length > 1 ? `${words.slice(0, -1).join(', ')} and ${words.at(-1)}` : words.join('')
}
