import { createTovanAssetUrl } from '#schema/blob-hash'
import type { MediaGenerationRequest } from '#schema/generation/media-requests'
import type { GeneratedImageAsset, GeneratedMediaAsset, GeneratedVideoAsset } from '#schema/generation/results'
import type { JsonRecord } from '#schema/record-reading'
import type { ProgressUpdate } from '../media-submission'
import type { LocalStore } from '../store'
import { ResultStorageError } from './provider-errors'

/** Who made a result, and from what. */
export type ResultOrigin = Pick<GeneratedMediaAsset, 'provider' | 'model' | 'prompt' | 'generationSource'>

/**
 * The request's source, which names the workspace that gets the result, with the adapter's fields over it. `defaultKind` counts
 * unless the request names its own `source`.
 */
export function describeResult(
  request: MediaGenerationRequest,
  fields: Omit<ResultOrigin, 'generationSource'> & JsonRecord,
  defaultKind?: string,
): ResultOrigin {
  const given = request.generationSource ?? {}
  const source = typeof given.source === 'string' ? given.source : defaultKind
  const { provider, model, prompt } = fields
  return { provider, model, prompt, generationSource: compactJsonObject({ ...given, source, ...fields }) }
}

export function compactJsonObject(record: object): JsonRecord {
  const entries = Object.entries(record).map(([key, value]) => [key, toLocalJsonValue(value)] as const)
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
}

function toLocalJsonValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(toLocalJsonValue).filter((item) => item !== undefined)
  if (typeof value === 'object') return value && compactJsonObject(value)
  return ['string', 'number', 'boolean'].includes(typeof value) ? value : undefined
}

export async function storeImageResult(
  store: LocalStore,
  origin: ResultOrigin,
  image: { data: Uint8Array; mimeType: string | null; fileName: string },
): Promise<GeneratedImageAsset> {
  const { data: content, ...file } = image
  const asset = await store.assets.storeGeneratedMedia({ kind: 'image', content, ...file, generationSource: origin.generationSource })
  return { ...asset, ...origin, imageUrl: createTovanAssetUrl(asset.blobHash) }
}

/** For a provider from which the image can be fetched again. */
export function storeFetchableImage(...image: Parameters<typeof storeImageResult>): Promise<GeneratedImageAsset> {
  return storeImageResult(...image).catch((cause: unknown) => Promise.reject(new ResultStorageError(cause)))
}

export function imageCompletion({ imageUrl, blobHash, mimeType, sizeBytes, filePath }: GeneratedImageAsset): ProgressUpdate {
  return {
    stage: 'complete',
    imageUrl,
    imageBlobHash: blobHash,
    imageMimeType: mimeType,
    imageSizeBytes: sizeBytes,
    imageAssetFilePath: filePath,
  }
}

export function videoCompletion({ videoUrl, blobHash, mimeType, sizeBytes, width, height, filePath }: GeneratedVideoAsset): ProgressUpdate {
  return {
    stage: 'complete',
    videoUrl,
    videoBlobHash: blobHash,
    videoMimeType: mimeType,
    videoSizeBytes: sizeBytes,
    videoWidth: width,
    videoHeight: height,
    videoAssetFilePath: filePath,
  }
}
