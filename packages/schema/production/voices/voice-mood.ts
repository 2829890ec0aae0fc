import type { CharacterRecord } from '../../records/world'
import type { CatalogueVoice } from './voice-catalogue'
import { readCharacterVoiceDirection } from './voice-direction'
import { readCharacterVoiceProfile } from './voice-profile'

/** Which recordings have the mood of somebody who is said to be so, by the words of the catalogue. A leading part has any. */
const MOODS: Readonly<Partial<Record<string, RegExp>>> = {
  gentle: /柔和|温暖|友善|乖巧|依恋|恭敬|朴实/u,
  calm: /冷静|平稳|沉稳|稳重|克制|恭敬|叙述/u,
  authoritative: /威严|威压|命令|强硬|严肃|正式|审视|官员/u,
  villain: /邪恶|狠|残酷|冷酷|威胁|阴/u,
  monster: /邪恶|狠|残酷|冷酷|威胁|阴/u,
}

const listMoods = (traits: readonly string[]) => traits.flatMap((trait) => MOODS[trait] ?? [])

/** All of them: a tyrant is commanding, but no respectful official. Of whom nothing is said, nobody threatens. */
export function suitsTraits(voice: CatalogueVoice, traits: readonly string[]): boolean {
  const moods = listMoods(traits)
  return moods.length === 0 ? !isHarsh(voice) : countSuitedTraits(voice, traits) === moods.length
}

export function countSuitedTraits({ description }: CatalogueVoice, traits: readonly string[]): number {
  return listMoods(traits).filter((mood) => mood.test(description)).length
}

export const isHarsh = ({ description }: CatalogueVoice) => /狠|残酷|冷酷|威胁|愤怒|激烈/u.test(description)

/**
 * What the story said of somebody when they first came up, as a reference to their voice carries it: "lead gentle". So each clip tells the
 * same of their voice, also where a later chapter gives them another look. Who chose a recording wants it as it is.
 */
export function readVoiceTraits(looks: readonly CharacterRecord[], voiceProfile: unknown): string | undefined {
  if (readCharacterVoiceProfile(voiceProfile)?.bindingSource !== 'automatic') return undefined
  const ageOf = ({ createdAt, name }: CharacterRecord) => `${createdAt} ${name}`
  const oldestFirst = looks.toSorted((one, other) => (ageOf(one) < ageOf(other) ? -1 : 1))
  const [first] = oldestFirst.flatMap(({ dna }) => readCharacterVoiceDirection(dna.voiceDirection) ?? [])
  return first?.traits.join(' ') || 'none'
}
