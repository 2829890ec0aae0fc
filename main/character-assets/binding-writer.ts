import type { CharacterImage } from '#bridge/volcengine-assets'
import { isEqual } from '#schema/is-equal'
import type { VolcengineAssetBinding, VolcengineCharacterBinding } from '#schema/records/character-binding'
import type { LocalStore } from '../store'

type Bindings = LocalStore['providerAssetBindings']

/** Where an image is in the library, as far as that is known. */
export interface LibraryAsset {
  groupId: string | null
  assetId: string | null
}

const BINDING_STATUS = { pending: 'processing', processing: 'processing', active: 'active', failed: 'unavailable' } as const

/** Records the steps of one character's registration, unless something newer has taken its place meanwhile. */
export class BindingWriter {
  readonly #bindings: Bindings
  readonly #scopeId: string
  readonly #image: CharacterImage
  #seen: VolcengineCharacterBinding | null

  constructor(bindings: Bindings, scopeId: string, image: CharacterImage) {
    this.#bindings = bindings
    this.#scopeId = scopeId
    this.#image = image
    this.#seen = this.read()
  }

  read(): VolcengineCharacterBinding | null {
    return this.#bindings.getVolcengineCharacterBinding(this.#scopeId, this.#image.characterId)
  }

  /** Returns the binding that counts now: none once the user has unlinked the character. */
  write(
    status: VolcengineAssetBinding['status'],
    { groupId, assetId }: LibraryAsset,
    errorMessage?: string,
  ): VolcengineCharacterBinding | null {
    const current = this.read()
    if (!current && this.#seen) return null
    // The user has bound an asset by hand, or a later image is being registered.
    if (
      current &&
      !isEqual(current, this.#seen) &&
      (current.bindingMode === 'manual' || current.asset?.blobHash !== this.#image.blobHash)
    ) {
      return current
    }
    const { character, image } = bindingFields(this.#scopeId, this.#image)
    const outcome = { errorMessage: errorMessage ?? null, lastVerifiedAt: status === 'active' ? new Date().toISOString() : null }
    this.#seen = this.#bindings.upsertVolcengineCharacterBinding({
      ...character,
      ...outcome,
      bindingMode: 'managed',
      externalGroupId: groupId,
      status: BINDING_STATUS[status],
      asset: { ...image, ...outcome, externalAssetId: assetId, status },
    })
    return this.#seen
  }
}

/** The asset id is taken on trust. */
export function bindByHand(bindings: Bindings, scopeId: string, given: CharacterImage, { groupId, assetId }: LibraryAsset) {
  const { character, image } = bindingFields(scopeId, given)
  return bindings.upsertVolcengineCharacterBinding({
    ...character,
    bindingMode: 'manual',
    externalGroupId: groupId,
    status: 'read_only',
    asset: { ...image, externalAssetId: assetId, status: 'active', lastVerifiedAt: new Date().toISOString() },
  })
}

function bindingFields(providerProfileId: string, given: CharacterImage) {
  const { worldId, characterId, characterType = 'virtual', attachmentId, attachmentRevision, entityRevision, blobHash } = given
  return {
    character: { providerProfileId, worldId, characterId, characterType },
    image: { attachmentId, attachmentRevision, entityRevision, blobHash },
  }
}
