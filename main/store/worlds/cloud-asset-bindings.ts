import type { StoreCore } from '../store-core'

/** Which asset of the cloud service, of which account, a stored result came from. */
export interface CloudAssetBinding {
  blobHash: string
  cloudOwnerId: string
  cloudAssetId: string
  cloudTaskId: string
  cloudStorageKey: string | null
  provider: string | null
  providerGroupId: string | null
  providerAssetId: string | null
  providerAssetStatus: string | null
}

export class CloudAssetBindings {
  readonly #core: StoreCore

  constructor(core: StoreCore) {
    this.#core = core
  }

  upsertCloudAssetBinding(binding: CloudAssetBinding): void {
    if (!this.#isActive(binding.cloudOwnerId)) throw new Error('Cloud asset binding owner must be the active account.')
    this.#core.blobReferences.requireAccessibleBlob(binding.blobHash)
    const statement = this.#core.db.prepare(
      `INSERT INTO cloud_asset_bindings (blob_hash, cloud_owner_id, cloud_asset_id, cloud_task_id, cloud_storage_key,
        provider, provider_group_id, provider_asset_id, provider_asset_status, created_at, updated_at)
      VALUES (@blobHash, @cloudOwnerId, @cloudAssetId, @cloudTaskId, @cloudStorageKey,
        @provider, @providerGroupId, @providerAssetId, @providerAssetStatus, @now, @now)
      ON CONFLICT (blob_hash, cloud_owner_id) DO UPDATE SET
        cloud_asset_id = excluded.cloud_asset_id, cloud_task_id = excluded.cloud_task_id,
        cloud_storage_key = excluded.cloud_storage_key, provider = excluded.provider,
        provider_group_id = excluded.provider_group_id, provider_asset_id = excluded.provider_asset_id,
        provider_asset_status = excluded.provider_asset_status, updated_at = excluded.updated_at`,
    )
    this.#core.write(() => statement.run({ ...binding, now: new Date().toISOString() }), 'media')
  }

  /** Null for another account's asset. */
  getCloudAssetBinding(blobHash: string, cloudOwnerId: string): CloudAssetBinding | null {
    if (!this.#isActive(cloudOwnerId) || !this.#core.blobReferences.canAccessBlob(blobHash)) return null
    const binding = this.#core.db
      .prepare<[string, string], CloudAssetBinding>(
        `SELECT blob_hash AS blobHash, cloud_owner_id AS cloudOwnerId, cloud_asset_id AS cloudAssetId, cloud_task_id AS cloudTaskId,
          cloud_storage_key AS cloudStorageKey, provider, provider_group_id AS providerGroupId,
          provider_asset_id AS providerAssetId, provider_asset_status AS providerAssetStatus
        FROM cloud_asset_bindings WHERE blob_hash = ? AND cloud_owner_id = ?`,
      )
      .get(blobHash, cloudOwnerId)
    return binding ?? null
  }

  #isActive(cloudOwnerId: string): boolean {
    return cloudOwnerId === this.#core.getAccessContext().userId
  }
}
