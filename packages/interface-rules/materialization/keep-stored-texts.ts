import { findDuplicateName } from '#schema/entity-names'
import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import { readString } from '#schema/record-reading'
import type { MaterializationInput } from '#schema/records/generated-world-asset'
import type { WorldBundle } from '#schema/records/world'
import { factsOf } from '#schema/worlds/materialized-facts'
import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'

/** The store overwrites whatever it is given. Of an asset that exists, this leaves only what the asset lacks. */
export function keepStoredTexts(input: MaterializationInput, bundle: WorldBundle | null): MaterializationInput {
  const entities = bundle ? listWorldEntities(bundle, input.kind) : []
  const entity =
    entities.find(({ id }) => id === input.entityId) ?? (input.reuseByName ? findDuplicateName(entities, input.name) : undefined)
  if (!entity) return input
  const facts = factsOf(entity)
  const unless = <Value>(stored: unknown, value: Value) => (stored ? undefined : value)
  const description = unless('dna' in entity ? facts.profile : entity.description, input.description)
  const storedLook = readString(facts, 'visualDescription')
  // A new direction would choose another voice.
  const hasVoice = 'dna' in entity && readCharacterVoiceProfile(entity.voiceProfile) !== null
  return {
    ...input,
    entityId: entity.id,
    description,
    // A description that comes alone would be taken for the look as well.
    visualDescription: storedLook ? description && storedLook : input.visualDescription,
    imagePrompt: unless(facts.imagePrompt || facts.sourcePrompt || storedLook, input.imagePrompt),
    persona: unless(facts.persona, input.persona),
    // Empty clothes are those that the look tells.
    clothing: unless('wardrobe' in facts, input.clothing),
    subjectForm: unless(facts.subjectForm, input.subjectForm),
    species: unless(facts.species, input.species),
    voiceDirection: unless(facts.voiceDirection || hasVoice, input.voiceDirection),
    gender: unless('dna' in entity && entity.gender, input.gender),
  }
}
