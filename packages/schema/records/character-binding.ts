/** What the user's Volcengine asset library knows about a character. */
export interface VolcengineCharacterBinding {
  id: string
  /** The scope of the library: an account has its own. */
  providerProfileId: string
  worldId: string
  characterId: string
  /** "managed": registered by the program. "manual": an asset that the user named. */
  bindingMode: 'managed' | 'manual'
  characterType: 'virtual' | 'real_person'
  externalGroupId: string | null
  status: 'processing' | 'active' | 'unavailable' | 'read_only'
  lastVerifiedAt: string | null
  errorMessage: string | null
  createdAt: string
  updatedAt: string
  /** The image that was written last. */
  asset: VolcengineAssetBinding | null
}

export interface VolcengineAssetBinding {
  id: string
  attachmentId: string
  attachmentRevision: number
  /** The character's. */
  entityRevision: number
  blobHash: string
  externalAssetId: string | null
  status: 'pending' | 'processing' | 'active' | 'failed'
  lastVerifiedAt: string | null
  errorMessage: string | null
  createdAt: string
  updatedAt: string
}
