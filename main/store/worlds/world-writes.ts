import { readCharacterVoiceProfile } from '#schema/production/voices/voice-profile'
import type { WorldAssetKind } from '#schema/records/world'
import type { WorldRepository } from '../../db'
import type { BlobReferenceType } from '../blobs/blob-references'
import type { StoreCore } from '../store-core'

export interface WorldBlob {
  blobHash: string
  type: BlobReferenceType
  referenceId: string
  createdAt?: string
}

export type NewAttachment = Parameters<WorldRepository['attachSceneAsset']>[1]

/** Part of every write to a world. */
export function announceWorldChange(core: StoreCore, worldId: string, entityId?: string): void {
  core.enqueueWorldSync(worldId)
  core.emitChange('worlds', { worldId, ...(entityId && { entityId }) })
}

/**
 * For worlds and assets that arrive as records. A record that merely names a blob must not give access to it, so only those
 * that the account may read already are bound.
 */
export function bindArrivedBlobs({ blobReferences }: StoreCore, worldId: string, blobs: readonly WorldBlob[]): void {
  for (const { blobHash, type, referenceId, createdAt } of blobs) {
    if (blobReferences.canAccessBlob(blobHash)) blobReferences.bindWorldBlob(worldId, blobHash, type, referenceId, createdAt)
  }
}

/** The recording of a voice that is the user's own; those that ship with the program belong to nobody. */
export function findOwnVoiceSample(voiceProfile: unknown): string | undefined {
  const voice = readCharacterVoiceProfile(voiceProfile)
  return voice?.source === 'builtin' ? undefined : voice?.sampleBlobHash
}

/** What the three kinds of world assets have in common. */
export function operationsOf(worlds: WorldRepository, kind: WorldAssetKind) {
  return {
    character: {
      list: worlds.listCharacters,
      require: worlds.requireCharacter,
      update: worlds.updateCharacter,
      attach: worlds.attachCharacterAsset,
      removeRole: worlds.removeCharacterAssetRole,
    },
    scene: {
      list: worlds.listScenes,
      require: worlds.requireScene,
      update: worlds.updateScene,
      attach: worlds.attachSceneAsset,
      removeRole: worlds.removeSceneAssetRole,
    },
    prop: {
      list: worlds.listProps,
      require: worlds.requireProp,
      update: worlds.updateProp,
      attach: worlds.attachPropAsset,
      removeRole: worlds.removePropAssetRole,
    },
  }[kind]
}
