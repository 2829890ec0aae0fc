import { createTovanAssetUrl } from '../../blob-hash'
import { LOCAL_IMAGE_PROVIDERS } from '../../generation/media-requests'
import type { GeneratedImageAsset } from '../../generation/results'
import { isOneOf, isRecord, type JsonRecord, toText } from '../../record-reading'
import type { ImageGenerationData } from '../node-data'
import { NO_FAILURE } from './run-patches'

// An image that belongs to a character, scene or prop is done only when it is in its world. When that last step fails,
// only that step is repeated: the image has been paid for.

/** No provider reports this status. */
export const ASSET_MATERIALIZATION_RETRY_PROVIDER_STATUS = 'asset_materialization_retry'

const PAUSE_MS = 400

/** The save is queued again or running. It is pending then, too, so ask this first. */
export function isAssetMaterializationRetry({ status, generationProviderStatus }: JsonRecord): boolean {
  return (status === 'queued' || status === 'generating') && generationProviderStatus === ASSET_MATERIALIZATION_RETRY_PROVIDER_STATUS
}

/** The image is stored, but not yet in its world. */
export function hasPendingAssetMaterialization(state: JsonRecord): boolean {
  const isBound = isRecord(state.scriptAssetBinding) || isRecord(state.worldAssetBinding)
  return isBound && toText(state.imageBlobHash) !== '' && toText(state.assetStoreError) !== ''
}

export function createAssetMaterializationRetryPatch(state: JsonRecord, queuedAt = new Date().toISOString()): ImageGenerationData {
  return {
    ...NO_FAILURE,
    status: 'queued',
    queuedAt,
    generationRunId: toText(state.generationRunId) || `asset-materialization:${queuedAt}`,
    generationStage: 'storing',
    generationProviderStatus: ASSET_MATERIALIZATION_RETRY_PROVIDER_STATUS,
    startedAt: undefined,
    completedAt: undefined,
    generationTaskId: undefined,
    generationPollAttempt: undefined,
  }
}

/** The result as its run once delivered it. */
export function restoreGeneratedImageAsset(state: ImageGenerationData): GeneratedImageAsset | undefined {
  const { imageBlobHash, imageAssetFilePath = '', generationSource = {} } = state
  if (!imageBlobHash) return undefined
  const { provider, modelId } = generationSource
  return {
    blobHash: imageBlobHash,
    kind: 'image',
    mimeType: state.imageMimeType ?? null,
    sizeBytes: state.imageSizeBytes ?? 0,
    fileName: imageAssetFilePath.split(/[/\\]/).at(-1) || 'generated-image',
    filePath: imageAssetFilePath,
    createdAt: state.completedAt ?? new Date().toISOString(),
    provider: state.generationMode === 'cloud' ? 'cloud' : isOneOf(LOCAL_IMAGE_PROVIDERS, provider) ? provider : 'kie',
    model: typeof modelId === 'string' ? modelId : 'stored-result',
    prompt: state.prompt ?? '',
    imageUrl: state.imageUrl ?? '',
    previewUrl: createTovanAssetUrl(imageBlobHash),
    generationSource,
  }
}

interface RetryOptions {
  maxAttempts?: number
  /** Is told how many attempts have failed. */
  wait?: (attempt: number) => Promise<void>
}

/** Fails with the error of the last attempt. */
export async function retryAssetMaterialization<Result>(
  operation: () => Promise<Result>,
  { maxAttempts = 3, wait = waitBeforeAssetMaterializationRetry }: RetryOptions = {},
): Promise<Result> {
  for (let attempt = 1; attempt < maxAttempts; attempt++) {
    try {
      return await operation()
    } catch {
      await wait(attempt)
    }
  }
  return operation()
}

declare function setTimeout(callback: () => void, milliseconds: number): unknown

function waitBeforeAssetMaterializationRetry(attempt: number): Promise<void> {
  return new Promise((resolve) => void setTimeout(resolve, attempt * PAUSE_MS))
}
