ALTER TABLE legacy_account_store_imports ADD COLUMN source_snapshot_sha256 TEXT CHECK (
  source_snapshot_sha256 IS NULL
  OR (length(source_snapshot_sha256) = 64 AND source_snapshot_sha256 NOT GLOB '*[^0-9a-f]*')
);
