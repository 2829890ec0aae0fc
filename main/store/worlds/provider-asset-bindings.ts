import { randomUUID } from 'node:crypto'
import type { VolcengineAssetBinding, VolcengineCharacterBinding } from '#schema/records/character-binding'
import type { StoreCore } from '../store-core'

type Optional = 'lastVerifiedAt' | 'errorMessage'
type Written<Binding, Key extends keyof Binding> = Omit<Binding, Key | 'id' | 'createdAt' | 'updatedAt'> & Partial<Pick<Binding, Key>>

/** What is left out is cleared. */
export type VolcengineCharacterBindingInput = Written<Omit<VolcengineCharacterBinding, 'asset'>, Optional | 'externalGroupId'> & {
  asset: Written<VolcengineAssetBinding, Optional | 'externalAssetId'>
}

const SELECT_BINDING = `SELECT id, provider_profile_id AS providerProfileId, world_id AS worldId, character_id AS characterId,
  binding_mode AS bindingMode, character_type AS characterType, external_group_id AS externalGroupId, status,
  last_verified_at AS lastVerifiedAt, error_message AS errorMessage, created_at AS createdAt, updated_at AS updatedAt
  FROM provider_character_bindings WHERE provider = 'volcengine'`

const SELECT_ASSET = `SELECT id, attachment_id AS attachmentId, attachment_revision AS attachmentRevision,
  entity_revision AS entityRevision, blob_hash AS blobHash, external_asset_id AS externalAssetId, status,
  last_verified_at AS lastVerifiedAt, error_message AS errorMessage, created_at AS createdAt, updated_at AS updatedAt
  FROM provider_asset_bindings WHERE character_binding_id = ? ORDER BY updated_at DESC, rowid DESC LIMIT 1`

const BOUND_ASSETS = `FROM provider_asset_bindings AS assets
  JOIN provider_character_bindings AS characters ON characters.id = character_binding_id AND provider = 'volcengine'`

/** Which characters' images are registered in the user's asset libraries. */
export class ProviderAssetBindings {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  getVolcengineCharacterBinding(providerProfileId: string, characterId: string): VolcengineCharacterBinding | null {
    return this.#find('AND provider_profile_id = ? AND character_id = ?', providerProfileId, characterId)
  }

  /** The one that was written last, whatever its scope. */
  getAnyVolcengineCharacterBinding(characterId: string): VolcengineCharacterBinding | null {
    return this.#find('AND character_id = ? ORDER BY updated_at DESC, rowid DESC LIMIT 1', characterId)
  }

  /** An image that is registered once serves every character that uses it. */
  findReusableVolcengineAsset(image: { providerScopeId: string; blobHash: string }): { groupId: string | null; assetId: string } | null {
    const row = this.#core.db
      .prepare<[object], { groupId: string | null; assetId: string }>(
        `SELECT external_group_id AS groupId, external_asset_id AS assetId ${BOUND_ASSETS}
        WHERE provider_profile_id = @providerScopeId AND blob_hash = @blobHash
          AND assets.status = 'active' AND external_asset_id IS NOT NULL
        ORDER BY assets.updated_at DESC, assets.rowid DESC LIMIT 1`,
      )
      .get(image)
    return row ?? null
  }

  findActiveVolcengineAssetUri(image: {
    providerProfileId: string
    characterId: string
    blobHash: string
    attachmentId?: string
    entityRevision?: number
  }): string | null {
    const assetId = this.#core.db
      .prepare<[object], string | null>(
        `SELECT external_asset_id ${BOUND_ASSETS}
        WHERE provider_profile_id = @providerProfileId AND character_id = @characterId AND blob_hash = @blobHash
          AND characters.status IN ('active', 'read_only') AND assets.status = 'active'
          AND attachment_id = coalesce(@attachmentId, attachment_id) AND entity_revision = coalesce(@entityRevision, entity_revision)
        ORDER BY assets.updated_at DESC, assets.rowid DESC LIMIT 1`,
      )
      .pluck()
      .get({ attachmentId: null, entityRevision: null, ...image })
    return assetId ? `asset://${assetId}` : null
  }

  upsertVolcengineCharacterBinding({ asset, ...binding }: VolcengineCharacterBindingInput): VolcengineCharacterBinding {
    return this.#core.write(() => {
      const now = new Date().toISOString()
      const bindingId = this.#core.db
        .prepare<[object], string>(
          `INSERT INTO provider_character_bindings (id, provider, provider_profile_id, world_id, character_id, binding_mode,
            character_type, external_group_id, status, last_verified_at, error_message, created_at, updated_at)
          VALUES (@id, 'volcengine', @providerProfileId, @worldId, @characterId, @bindingMode,
            @characterType, @externalGroupId, @status, @lastVerifiedAt, @errorMessage, @now, @now)
          ON CONFLICT (provider, provider_profile_id, character_id) DO UPDATE SET world_id = excluded.world_id,
            binding_mode = excluded.binding_mode, character_type = excluded.character_type,
            external_group_id = excluded.external_group_id, status = excluded.status,
            last_verified_at = excluded.last_verified_at, error_message = excluded.error_message, updated_at = excluded.updated_at
          RETURNING id`,
        )
        .pluck()
        .get({ externalGroupId: null, lastVerifiedAt: null, errorMessage: null, ...binding, id: randomUUID(), now })
      this.#core.db
        .prepare(
          `INSERT INTO provider_asset_bindings (id, character_binding_id, attachment_id, attachment_revision, entity_revision,
            blob_hash, external_asset_id, status, last_verified_at, error_message, created_at, updated_at)
          VALUES (@id, @bindingId, @attachmentId, @attachmentRevision, @entityRevision,
            @blobHash, @externalAssetId, @status, @lastVerifiedAt, @errorMessage, @now, @now)
          ON CONFLICT (character_binding_id, attachment_id, blob_hash) DO UPDATE SET
            attachment_revision = excluded.attachment_revision, entity_revision = excluded.entity_revision,
            external_asset_id = excluded.external_asset_id, status = excluded.status,
            last_verified_at = excluded.last_verified_at, error_message = excluded.error_message, updated_at = excluded.updated_at`,
        )
        .run({ externalAssetId: null, lastVerifiedAt: null, errorMessage: null, ...asset, id: randomUUID(), bindingId, now })
      const stored = this.getVolcengineCharacterBinding(binding.providerProfileId, binding.characterId)
      if (!stored) throw new Error('Failed to persist Volcengine character binding.')
      return stored
    }, 'none')
  }

  removeVolcengineCharacterBinding(providerProfileId: string, characterId: string): void {
    this.#core.write(() => {
      const binding = this.getVolcengineCharacterBinding(providerProfileId, characterId)
      if (!binding) return
      this.#core.db.prepare('DELETE FROM provider_character_bindings WHERE id = ?').run(binding.id)
      this.#core.emitChange('assets', { worldId: binding.worldId, entityId: characterId })
    }, 'none')
  }

  #find(condition: string, ...values: string[]): VolcengineCharacterBinding | null {
    const { db } = this.#core
    const binding = db.prepare<string[], Omit<VolcengineCharacterBinding, 'asset'>>(`${SELECT_BINDING} ${condition}`).get(...values)
    if (!binding) return null
    return { ...binding, asset: db.prepare<[string], VolcengineAssetBinding>(SELECT_ASSET).get(binding.id) ?? null }
  }
}
