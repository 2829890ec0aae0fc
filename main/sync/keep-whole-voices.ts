import { isEqual } from '#schema/is-equal'
import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'

/** Where both have given a character another voice, it has one of the two whole: the one that a user has chosen, before any other. */
export function keepWholeVoices(base: JsonRecord, sides: readonly [theirs: JsonRecord, ours: JsonRecord], united: JsonRecord): JsonRecord {
  const { bundle } = united
  if (!isRecord(bundle)) return united
  const [known, theirs, ours] = [base, ...sides].map(indexVoices)
  const characters = toList(bundle.characters)
    .map(toRecord)
    .map((character) => {
      const [before, other, own] = [known, theirs, ours].map((voices) => voices?.get(character.id))
      if (!other || !own || [other, own].some((voice) => isEqual(voice, before))) return character
      return { ...character, voiceProfile: isOfUser(other) && !isOfUser(own) ? other : own }
    })
  return { ...united, bundle: { ...bundle, characters } }
}

const indexVoices = ({ bundle }: JsonRecord) =>
  new Map(
    toList(toRecord(bundle).characters)
      .map(toRecord)
      .map(({ id, voiceProfile }) => [id, voiceProfile]),
  )

const isOfUser = (voiceProfile: unknown) => {
  const voice = readCharacterVoiceProfile(voiceProfile)
  return voice !== null && voice.bindingSource !== 'automatic'
}
