-- Also run over databases that already have an older binding table, so nothing here may assume a free name.
CREATE TABLE IF NOT EXISTS cloud_asset_bindings (
  blob_hash TEXT NOT NULL REFERENCES asset_blobs (hash) ON DELETE CASCADE,
  cloud_owner_id TEXT NOT NULL,
  cloud_asset_id TEXT NOT NULL,
  cloud_task_id TEXT NOT NULL,
  cloud_storage_key TEXT,
  provider TEXT,
  provider_group_id TEXT,
  provider_asset_id TEXT,
  provider_asset_status TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (blob_hash, cloud_owner_id)
);

CREATE UNIQUE INDEX IF NOT EXISTS idx_cloud_asset_bindings_provider_asset
ON cloud_asset_bindings (cloud_owner_id, provider, provider_asset_id)
WHERE provider_asset_id IS NOT NULL;

CREATE INDEX IF NOT EXISTS idx_cloud_asset_bindings_cloud_asset ON cloud_asset_bindings (cloud_owner_id, cloud_asset_id);
