import { randomUUID } from 'node:crypto'
import type { WorldAssetDeletionResult } from '#bridge/local-store/worlds'
import { auditWorldAssetReferences, type WorldAssetReferenceAudit } from '#schema/production/asset-reference-audit'
import type { JsonRecord } from '#schema/record-reading'
import type { WorldAssetSelection } from '#schema/records/new-world-records'
import type { WorldBundle } from '#schema/records/world'
import { type WorldAssetDeletionEntry, type WorldAssetDeletionSnapshot } from '../../db'
import type { StoreCore } from '../store-core'
import { noteDeletedParts } from '../synced/deleted-parts'
import { announceWorldChange, bindArrivedBlobs, findOwnVoiceSample } from './world-writes'

interface DeletionInput {
  worldId: string
  assets: readonly WorldAssetSelection[]
}

/** Deletes characters, scenes and props so that they can come back as they were. */
export class WorldAssetDeletion {
  readonly #core: StoreCore
  /** By their tokens, until the program ends. */
  readonly #undoable = new Map<string, WorldAssetDeletionSnapshot>()

  constructor(core: StoreCore) {
    this.#core = core
  }

  deleteWorldAssetsWithSnapshot({ worldId, assets }: DeletionInput): {
    snapshot: WorldAssetDeletionSnapshot
    result: WorldAssetDeletionResult
  } {
    const snapshot = this.#core.write(() => {
      announceWorldChange(this.#core, worldId)
      const { worlds } = this.#core.repositories
      const readSnapshot = () => ({ bundle: worlds.getTravellingWorld(worldId) })
      const before = readSnapshot()
      const deleted = worlds.deleteWorldAssets(worldId, assets)
      noteDeletedParts(this.#core, 'world', worldId, before, readSnapshot())
      return deleted
    })
    const undoToken = `world_asset_delete_${randomUUID()}`
    this.#undoable.set(undoToken, snapshot)
    const deletedAssets = snapshot.assets.map(({ selection }) => selection)
    return { snapshot, result: { worldId, deletedAt: snapshot.deletedAt, deletedAssets, undoToken } }
  }

  deleteWorldAssets(input: DeletionInput): WorldAssetDeletionResult {
    return this.deleteWorldAssetsWithSnapshot(input).result
  }

  undoWorldAssetDeletion(undoToken: string): WorldBundle {
    const snapshot = this.#undoable.get(undoToken)
    if (!snapshot)
      throw new Error('This World asset deletion can no longer be undone. The user can restore the assets from the recycle bin.')
    this.#restore(snapshot)
    this.#undoable.delete(undoToken)
    const bundle = this.#core.repositories.worlds.getWorld(snapshot.worldId)
    if (!bundle) throw new Error(`World ${snapshot.worldId} was not found after restoring assets.`)
    return bundle
  }

  /** A name replaces that of every asset in the snapshot, so it is meant for a single one. */
  restoreWorldAssetsFromRecycleBin(snapshot: WorldAssetDeletionSnapshot, name?: string): void {
    this.#core.write(() => {
      this.#restore(snapshot, name)
      for (const asset of snapshot.assets) {
        const { entityId } = asset.selection
        const blobs = listBlobs(asset).map((blobHash) => ({ blobHash, type: 'world_asset_restore' as const, referenceId: entityId }))
        bindArrivedBlobs(this.#core, snapshot.worldId, blobs)
      }
    })
  }

  /** How much of the canvases would lose its asset. */
  inspectWorldAssetReferences(selections: readonly WorldAssetSelection[]): WorldAssetReferenceAudit {
    return auditWorldAssetReferences(selections, this.#listCanvasesNaming(selections.map(({ entityId }) => entityId)))
  }

  #listCanvasesNaming(entityIds: readonly string[]): { projectId: string; document: JsonRecord }[] {
    const { canvasDocuments, projects } = this.#core.repositories
    const projectIds = projects.list().map(({ id }) => id)
    return canvasDocuments.listNaming(projectIds, entityIds)
  }

  #restore(snapshot: WorldAssetDeletionSnapshot, name?: string): void {
    this.#core.write(() => {
      announceWorldChange(this.#core, snapshot.worldId)
      this.#core.repositories.worlds.restoreWorldAssets(snapshot, name)
    })
  }
}

function listBlobs({ entity, attachments = [], imageVersions, revisionSnapshots = [] }: WorldAssetDeletionEntry): string[] {
  const ofCharacter = entity && 'dna' in entity ? [entity.primarySheetBlobHash, findOwnVoiceSample(entity.voiceProfile)] : []
  const recorded = [...attachments, ...imageVersions, ...revisionSnapshots].map(({ blobHash }) => blobHash)
  return [...new Set([...recorded, ...ofCharacter])].filter((blobHash) => typeof blobHash === 'string')
}
