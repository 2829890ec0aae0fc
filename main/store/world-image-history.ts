import type { CharacterRecord, SceneRecord, WorldAssetImageVersion, WorldAssetKind, WorldBundle } from '#schema/records/world'
import type { StoreCore } from './store-core'
import { announceWorldChange, canonicalImageRole, operationsOf } from './world-writes'

/** The images that the characters, scenes and props of a world have had. */
export class WorldImageHistory {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  /** Shows an earlier image again, together with the texts that went with it. */
  activateWorldAssetImageVersion(key: { worldId: string; entityKind: WorldAssetKind; entityId: string; versionId: string }): {
    version: WorldAssetImageVersion
    world: WorldBundle
  } {
    const { worldId, entityKind, entityId } = key
    return this.#core.write(() => {
      const { worlds } = this.#core.repositories
      worlds.requireWorld(worldId)
      const earlier = worlds.requireAssetImageVersion(key)
      const { blobHash, generationSource } = earlier
      this.#core.blobReferences.requireAccessibleBlob(blobHash)
      const entity = operationsOf(worlds, entityKind).require(entityId)
      this.#restoreTexts(entity, earlier)
      const image = { blobHash, kind: 'image', role: canonicalImageRole(entityKind), label: entity.name, generationSource }
      operationsOf(worlds, entityKind).attach(entityId, image)
      const version = worlds.markAssetImageVersionCurrent(earlier)
      this.#core.blobReferences.bindWorldBlob(worldId, blobHash, 'world_asset_history', version.id)
      announceWorldChange(this.#core, worldId, entityId)
      const world = worlds.getWorld(worldId)
      if (!world) throw new Error(`World ${worldId} was not found after activating image history.`)
      return { version, world }
    })
  }

  /** Null, for a text that isn't known, leaves the stored one. An empty text empties it. */
  #restoreTexts(entity: CharacterRecord | SceneRecord, { entityKind, description, basePrompt }: WorldAssetImageVersion): void {
    if (description === null && basePrompt === null) return
    const { worlds } = this.#core.repositories
    const prompts = basePrompt === null ? {} : { sourcePrompt: basePrompt, imagePrompt: basePrompt }
    if ('dna' in entity) {
      const texts = description === null ? {} : { profile: description, visualDescription: description }
      // Past the choice of a voice: another picture is no reason for a character to sound different.
      worlds.updateCharacter(entity.id, { dna: { ...entity.dna, ...texts, ...prompts } })
      return
    }
    const texts = description === null ? {} : { visualDescription: description }
    const update = entityKind === 'scene' ? worlds.updateScene : worlds.updateProp
    update(entity.id, {
      ...(description !== null && { description: description || null }),
      metadata: { ...entity.metadata, ...texts, ...prompts },
    })
  }
}
