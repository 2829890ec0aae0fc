import type { NewCharacter } from '#bridge/local-store/worlds'
import { createId } from '#schema/canvas/create-id'
import { createAutomaticCharacterVoiceProfile, resolveCharacterGender } from '#schema/production/voice-choice'
import { DEFAULT_VOICE_MATCH_RULE_VERSION, readCharacterVoiceProfile } from '#schema/production/voice-profile'
import type { CharacterRecord, WorldBundle } from '#schema/records/world'
import type { ContentStore } from '../local-store'
import { requireFreeAssetName } from './scenes-and-props'
import { now } from './timestamps'
import { changeAsset, changeWorld } from './world-state'

export const characters = {
  async createCharacter(worldId, input) {
    return changeWorld(worldId, (bundle) => addCharacter(bundle, input))
  },
  async updateCharacter(characterId, patch) {
    return changeAsset('character', characterId, (asset, bundle) => reviseCharacter(bundle, asset as CharacterRecord, patch))
  },
} satisfies Partial<ContentStore>

export function addCharacter(bundle: WorldBundle, input: NewCharacter): CharacterRecord {
  const createdAt = now()
  const character: CharacterRecord = {
    id: createId('character'),
    worldId: bundle.world.id,
    name: requireFreeAssetName(bundle, input.name),
    gender: input.gender ?? null,
    dna: input.dna ?? {},
    primarySheetBlobHash: input.primarySheetBlobHash ?? null,
    voiceProfile: input.voiceProfile ?? {},
    revision: 1,
    status: input.status ?? 'draft',
    createdAt,
    updatedAt: createdAt,
  }
  settleVoice(bundle, character, null)
  bundle.characters.push(character)
  return character
}

/** Of the patch, null clears the gender and the sheet, and leaves the rest as it is. */
export function reviseCharacter(bundle: WorldBundle, character: CharacterRecord, patch: Partial<NewCharacter>): CharacterRecord {
  const stored = { ...character }
  const { name, gender, dna, primarySheetBlobHash, voiceProfile, status } = patch
  Object.assign(character, {
    name: name === undefined ? stored.name : requireFreeAssetName(bundle, name, stored.id),
    dna: dna ?? stored.dna,
    primarySheetBlobHash: primarySheetBlobHash === undefined ? stored.primarySheetBlobHash : primarySheetBlobHash,
    voiceProfile: voiceProfile ?? stored.voiceProfile,
    status: status ?? stored.status,
    revision: stored.revision + 1,
    updatedAt: now(),
  })
  const voice = readCharacterVoiceProfile(character.voiceProfile)
  // Earlier rules that matched a voice also guessed the gender.
  const isOutdated = voice?.bindingSource === 'automatic' && voice.matchRuleVersion !== DEFAULT_VOICE_MATCH_RULE_VERSION
  if (gender !== undefined) character.gender = gender
  else if (isOutdated) character.gender = null
  const isSame = name === undefined && !dna && !voiceProfile && !isOutdated
  settleVoice(bundle, character, stored.gender, isSame)
  return character
}

/**
 * A voice that the user chose stays, and tells the gender where nothing else does. Any other follows the character, and
 * differs from those of its world as long as there are enough.
 */
function settleVoice(bundle: WorldBundle, character: CharacterRecord, storedGender: CharacterRecord['gender'], isSame = false): void {
  const voice = readCharacterVoiceProfile(character.voiceProfile)
  character.gender = resolveCharacterGender(character)
  if (voice && voice.bindingSource !== 'automatic') {
    character.gender ??= storedGender ?? voice.gender ?? null
    return
  }
  if (isSame && voice && character.gender === storedGender && voice.gender === storedGender) return
  const others = bundle.characters.filter(({ id }) => id !== character.id)
  const excludedVoiceIds = others.flatMap((other) => readCharacterVoiceProfile(other.voiceProfile)?.id ?? [])
  character.voiceProfile = { ...createAutomaticCharacterVoiceProfile({ ...character, excludedVoiceIds }) }
}
