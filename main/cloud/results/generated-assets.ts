import { normalizeMimeType } from '#schema/media-types'
import { readString, toRecord } from '#schema/record-reading'
import { CloudGenerationError } from '../api/cloud-generation-error'
import type { CompletedCloudTask } from '../tasks/wait-for-task'

export type ResultKind = 'image' | 'video'

/** One result of a task, as it lies in the cloud. */
export interface GeneratedAssetReference {
  assetId: string
  contentType: string | null
  sha256: string | null
  sizeBytes: number | null
  storageKey: string | null
  provider: string | null
  providerGroupId: string | null
  providerAssetId: string | null
  providerAssetStatus: string | null
}

/** At least one. */
export function readGeneratedAssets({ outputJson }: CompletedCloudTask, kind: ResultKind): GeneratedAssetReference[] {
  const entries = outputJson.generated_assets
  if (!Array.isArray(entries)) throw missing('Cloud generation task succeeded without generated assets.')
  const assets = entries.flatMap((entry) => {
    const text = (key: string) => readString(entry, key) ?? null
    const assetId = text('asset_id')
    if (!assetId || (text('kind') ?? kind) !== kind) return []
    return {
      assetId,
      contentType: normalizeMimeType(text('content_type')),
      sha256: text('sha256'),
      sizeBytes: readMeasure(toRecord(entry).size_bytes),
      storageKey: text('storage_key'),
      provider: text('provider'),
      providerGroupId: text('provider_group_id'),
      providerAssetId: text('provider_asset_id'),
      providerAssetStatus: text('provider_asset_status'),
    }
  })
  if (assets.length === 0) throw missing(`Cloud generation task did not include a ${kind} asset.`)
  return assets
}

export function readMeasure(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null
}

const missing = (message: string) => new CloudGenerationError(message, { code: 'CLOUD_GENERATION_ASSET_MISSING', retryable: false })
