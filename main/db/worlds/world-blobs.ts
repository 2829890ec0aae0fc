import { createTovanAssetUrl, isBlobHash } from '#schema/blob-hash'
import type { JsonRecord } from '#schema/record-reading'
import { readJsonObject, toJsonText } from '../json-column'
import { timestamp } from '../timestamp'
import type { WorldConnection } from './world-connection'

export interface AssetBlobFacts {
  blobHash: string
  kind?: string | null
  mimeType?: string | null
  sizeBytes?: number | null
  width?: number | null
  height?: number | null
  durationSeconds?: number | null
  generationSource?: JsonRecord | null
}

/** Makes sure that a blob has its row. What is known about it already stays; the facts given here fill the gaps. */
export function ensureAssetBlob(connection: WorldConnection, blob: AssetBlobFacts): void {
  // Blob hashes become file names, and those of bundles and recycle-bin records were written elsewhere.
  if (!isBlobHash(blob.blobHash)) throw new Error(`"${String(blob.blobHash)}" is not a blob hash.`)
  connection
    .prepare(
      `INSERT INTO asset_blobs
         (hash, kind, mime_type, size_bytes, width, height, duration_seconds, generation_source_json, created_at, updated_at)
       VALUES (@blobHash, @kind, @mimeType, @sizeBytes, @width, @height, @durationSeconds, @generationSource, @now, @now)
       ON CONFLICT (hash) DO UPDATE SET
         mime_type = coalesce(mime_type, excluded.mime_type),
         size_bytes = coalesce(size_bytes, excluded.size_bytes),
         width = coalesce(width, excluded.width),
         height = coalesce(height, excluded.height),
         duration_seconds = coalesce(duration_seconds, excluded.duration_seconds),
         generation_source_json = CASE generation_source_json
           WHEN '{}' THEN excluded.generation_source_json ELSE generation_source_json END,
         updated_at = excluded.updated_at`,
    )
    .run({
      blobHash: blob.blobHash,
      kind: blob.kind ?? 'image',
      mimeType: blob.mimeType ?? null,
      sizeBytes: blob.sizeBytes ?? null,
      width: blob.width ?? null,
      height: blob.height ?? null,
      durationSeconds: blob.durationSeconds ?? null,
      generationSource: toJsonText(blob.generationSource),
      now: timestamp(),
    })
}

export function getAssetGenerationSource(connection: WorldConnection, blobHash: string): JsonRecord {
  const row = connection
    .prepare<{ text: string }>('SELECT generation_source_json AS text FROM asset_blobs WHERE hash = @blobHash')
    .get({ blobHash })
  return readJsonObject(row?.text ?? null)
}

/** An address that the interface can load. What a generation source names as its preview counts only when it is the blob's own address. */
export function normalizePreviewUrl(blobHash: string, isStored: boolean, generationSource: JsonRecord): string | null {
  const address = createTovanAssetUrl(blobHash)
  return isStored || generationSource.previewUrl === address ? address : null
}
