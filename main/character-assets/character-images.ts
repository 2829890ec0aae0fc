import type { CharacterImage, CharacterRegistration } from '#bridge/volcengine-assets'
import type { VolcengineCharacterBinding } from '#schema/records/character-binding'
import type { WorldBundle } from '#schema/records/world'

/** Null for a character without a primary sheet. */
export function resolveRegistrationInput(bundle: WorldBundle | null, characterId: string): CharacterRegistration | null {
  const character = bundle?.characters.find(({ id }) => id === characterId)
  if (!bundle || !character) return null
  const holders = bundle.characterAssets.filter(
    ({ parentId, blobHash }) => parentId === characterId && blobHash === character.primarySheetBlobHash,
  )
  const attachment = holders.find(({ role }) => role === 'character_sheet') ?? holders[0]
  if (!attachment) return null
  return {
    worldId: bundle.world.id,
    characterId,
    characterName: character.name,
    attachmentId: attachment.id,
    attachmentRevision: attachment.revision,
    entityRevision: character.revision,
    blobHash: attachment.blobHash,
    characterType: 'virtual',
  }
}

export function requireCurrentCharacterAsset(bundle: WorldBundle | null, image: CharacterImage): void {
  const character = bundle?.characters.find(({ id }) => id === image.characterId)
  const attachment = bundle?.characterAssets.find(({ id }) => id === image.attachmentId)
  if (!character || !attachment) throw new Error('The selected World character asset no longer exists.')
  const isCurrent =
    character.revision === image.entityRevision &&
    attachment.revision === image.attachmentRevision &&
    attachment.blobHash === image.blobHash &&
    attachment.parentId === character.id
  if (!isCurrent) throw new Error('The character image changed. Reopen the character and try again.')
}

/** The asset that is bound to exactly this image, when it is in the given state. */
export function boundAssetId(binding: VolcengineCharacterBinding | null, image: CharacterImage, status: 'active' | 'processing') {
  const asset = binding?.asset
  const isSameImage = (['attachmentId', 'attachmentRevision', 'entityRevision', 'blobHash'] as const).every(
    (field) => asset?.[field] === image[field],
  )
  return isSameImage && asset?.status === status ? asset.externalAssetId : null
}

export function isCurrentActiveBinding(binding: VolcengineCharacterBinding, image: CharacterImage): boolean {
  return binding.status === 'active' && boundAssetId(binding, image, 'active') !== null
}
