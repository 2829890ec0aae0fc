import type { CharacterRecord, SceneRecord, WorldAssetImageVersion, WorldAssetKind, WorldBundle } from '#schema/records/world'
import { canonicalImageRole } from '#schema/records/canonical-image-role'
import { listTextsAfterReturn, listTextVersions } from '#schema/worlds/earlier-texts'
import { restoreAssetTexts, sourceOfImage } from '#schema/worlds/image-version-texts'
import type { StoreCore } from '../store-core'
import { announceWorldChange, operationsOf } from './world-writes'

/** The images that the characters, scenes and props of a world have had. */
export class WorldImageHistory {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  /** Shows an earlier image again, together with the texts that went with it. Of an asset that had no image, only the texts come back. */
  activateWorldAssetImageVersion(key: { worldId: string; entityKind: WorldAssetKind; entityId: string; versionId: string }): {
    version: WorldAssetImageVersion
    world: WorldBundle
  } {
    const { worldId, entityKind, entityId, versionId } = key
    return this.#core.write(() => {
      const { worlds } = this.#core.repositories
      worlds.requireWorld(worldId)
      const entity = operationsOf(worlds, entityKind).require(entityId)
      const texts = listTextVersions(entityKind, entity).find(({ id }) => id === versionId)
      if (texts) {
        this.#restoreTexts(entity, texts)
        worlds.storeEarlierTexts(entityKind, entityId, listTextsAfterReturn(entity, texts))
        return { version: texts, world: this.#announce(worldId, entityId) }
      }
      const earlier = worlds.requireAssetImageVersion(key)
      const { blobHash, generationSource } = earlier
      this.#core.blobReferences.requireAccessibleBlob(blobHash)
      worlds.keepAssetInHistory(entityKind, entity, blobHash)
      this.#restoreTexts(entity, earlier)
      const image = { blobHash, kind: 'image', role: canonicalImageRole(entityKind), label: entity.name }
      operationsOf(worlds, entityKind).attach(entityId, { ...image, generationSource: sourceOfImage(generationSource) })
      const version = worlds.markAssetImageVersionCurrent(earlier)
      this.#core.blobReferences.bindWorldBlob(worldId, blobHash, 'world_asset_history', version.id)
      return { version, world: this.#announce(worldId, entityId) }
    })
  }

  #announce(worldId: string, entityId: string): WorldBundle {
    announceWorldChange(this.#core, worldId, entityId)
    const world = this.#core.repositories.worlds.getWorld(worldId)
    if (!world) throw new Error(`World ${worldId} was not found after activating image history.`)
    return world
  }

  #restoreTexts(entity: CharacterRecord | SceneRecord, version: WorldAssetImageVersion): void {
    const { worlds } = this.#core.repositories
    const texts = restoreAssetTexts(entity, version)
    // Past the choice of a voice: another picture is no reason for a character to sound different.
    if (version.entityKind === 'character') worlds.updateCharacter(entity.id, texts)
    else if (version.entityKind === 'scene') worlds.updateScene(entity.id, texts)
    else worlds.updateProp(entity.id, texts)
  }
}
