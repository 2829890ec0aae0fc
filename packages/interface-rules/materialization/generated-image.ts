import type { CanvasDocument } from '#schema/canvas/canvas-document'
import { getImageGenerationTaskData } from '#schema/canvas/generation-state/index'
import type { ImageGenerationData } from '#schema/canvas/node-data'
import type { GeneratedImageAsset } from '#schema/generation/results'
import type { JsonRecord } from '#schema/record-reading'
import type { MaterializationInput } from '#schema/records/generated-world-asset'
import { resolveGeneratedImageSubmittedPrompt } from '../world-assets/submitted-prompt'

/** An image that has arrived, and the run that made it. */
export interface FinishedImageRun {
  windowId: string
  /** Runs of older versions have none. */
  runId: string | undefined
  image: GeneratedImageAsset
}

/** The node's generation as complete; nothing when the node is gone or has begun another run. */
export function completeImageRun(document: CanvasDocument, { windowId, runId, image }: FinishedImageRun): ImageGenerationData | undefined {
  const generation = getImageGenerationTaskData(document.windows.find(({ id }) => id === windowId))
  if (!generation || generation.generationRunId !== runId) return undefined
  return {
    ...generation,
    status: 'complete',
    generationStage: 'complete',
    completedAt: new Date().toISOString(),
    imageUrl: image.imageUrl,
    imageBlobHash: image.blobHash,
    imageMimeType: image.mimeType ?? undefined,
    imageSizeBytes: image.sizeBytes ?? undefined,
    imageAssetFilePath: image.filePath,
    failedAt: undefined,
    assetStoreError: undefined,
    generationError: undefined,
    generationTaskId: undefined,
    generationProviderStatus: undefined,
    generationPollAttempt: undefined,
  }
}

/** Adds the image to a request for its asset, with an entry in the asset's history. */
export function withGeneratedImage(
  asset: MaterializationInput,
  image: GeneratedImageAsset,
  generation: ImageGenerationData,
  provenance: JsonRecord,
): MaterializationInput {
  return {
    ...asset,
    reuseByName: false,
    label: asset.name,
    blobHash: image.blobHash,
    mimeType: image.mimeType ?? null,
    sizeBytes: image.sizeBytes ?? null,
    generationSource: { ...image.generationSource, ...provenance },
    imageVersion: {
      source: 'generated',
      description: asset.description ?? '',
      basePrompt: asset.imagePrompt,
      generationPrompt: resolveGeneratedImageSubmittedPrompt(image, generation.prompt),
    },
  }
}
