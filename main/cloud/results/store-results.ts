import { failureMessage } from '#schema/generation/generation-error'
import { withoutImageBatch } from '#schema/generation/image-batch'
import type { GeneratedMediaAsset } from '#schema/generation/results'
import type { JsonRecord } from '#schema/record-reading'
import { withPlayableVideo } from '../../media'
import { compactJsonObject } from '../../media-providers'
import { apiPath } from '../api/cloud-generation-client'
import { hasCode } from '../api/cloud-generation-error'
import type { IncomingFile } from '../../store'
import { mediaExtension } from '../references/prepare-upload'
import type { MediaRun } from '../runs/cloud-run'
import type { CompletedCloudTask } from '../tasks/wait-for-task'
import { downloadGeneratedTaskAsset } from './deliver-asset'
import { throwStoreFailure } from './download-media'
import { type GeneratedAssetReference, readGeneratedAssets, type ResultKind } from './generated-assets'

/** What the run has to tell about its results. */
export interface ResultDescription {
  kind: ResultKind
  prompt: string
  /** For a video whose length the service doesn't tell. */
  durationSeconds?: number
  generationSource: JsonRecord
}

/** Of a video task only the first result counts. The service is told only when all are safe here, since it may delete them then. */
export async function storeTaskResults(run: MediaRun, task: CompletedCloudTask, description: ResultDescription) {
  const { kind } = description
  const assets = readGeneratedAssets(task, kind).slice(0, kind === 'video' ? 1 : undefined)
  const cloudOwnerId = await run.services.connection.resolveCloudOwnerId(run.client.config)
  const results: GeneratedMediaAsset[] = []
  for (const asset of assets) {
    const result = await storeResult(run, task, asset, description).catch((error: unknown) => {
      if (hasCode(error, 'CLOUD_ASSET_STORE_FAILED')) {
        const failure = { errorCode: 'CLOUD_ASSET_STORE_FAILED', errorMessage: failureMessage(error), retryable: true }
        run.emit({ stage: 'failed', taskId: task.id, providerStatus: 'succeeded', ...failure })
      }
      throw error
    })
    const { assetId: cloudAssetId, storageKey: cloudStorageKey, provider, providerGroupId, providerAssetId, providerAssetStatus } = asset
    run.services.store.cloudAssetBindings.upsertCloudAssetBinding({
      ...{ blobHash: result.blobHash, cloudOwnerId, cloudAssetId, cloudTaskId: task.id, cloudStorageKey },
      ...{ provider, providerGroupId, providerAssetId, providerAssetStatus },
    })
    results.push(result)
  }
  for (const [index, { assetId }] of assets.entries()) await acknowledge(run, kind, task.id, assetId, results[index]!.blobHash)
  return results
}

async function storeResult(
  run: MediaRun,
  task: CompletedCloudTask,
  asset: GeneratedAssetReference,
  { kind, prompt, durationSeconds, generationSource: given }: ResultDescription,
): Promise<GeneratedMediaAsset> {
  const { client, emit, services } = run
  const taskId = task.id
  const modelId = task.modelId ?? run.modelId
  const origin = { provider: 'cloud', model: task.modelName ?? modelId, prompt } as const
  const generationSource = compactJsonObject({
    ...withoutImageBatch(given),
    ...origin,
    modelId,
    taskId,
    ...describeCloudAsset(asset),
    ...run.ownership,
    executionMode: 'cloud_account',
  })
  emit({ stage: 'downloading', taskId })
  const file = await services.store.assets.openIncomingFile().catch(throwStoreFailure)
  try {
    const told = await downloadGeneratedTaskAsset({ client, routes: services.routes, emit, taskId, asset, kind, file })
    emit({ stage: 'storing', taskId })
    const fileName = told.fileName ?? `cloud-${taskId}${mediaExtension(told.mimeType, kind)}`
    const media = { ...told, kind, fileName, durationSeconds: told.durationSeconds ?? durationSeconds, generationSource }
    const store = (content: IncomingFile | AsyncIterable<Uint8Array>) => services.store.assets.storeGeneratedMedia({ ...media, content })
    const stored = await (kind === 'video' ? withPlayableVideo(file, store) : store(file)).catch(throwStoreFailure)
    return { ...stored, ...origin, generationSource }
  } finally {
    await file.discard()
  }
}

function describeCloudAsset(asset: GeneratedAssetReference): JsonRecord {
  return {
    cloudAssetId: asset.assetId,
    cloudAssetSha256: asset.sha256,
    cloudAssetSizeBytes: asset.sizeBytes,
    cloudStorageKey: asset.storageKey,
    providerAssetProvider: asset.provider,
    providerAssetGroupId: asset.providerGroupId,
    providerAssetId: asset.providerAssetId,
    providerAssetStatus: asset.providerAssetStatus,
  }
}

/** The user has the result, whatever becomes of this. */
async function acknowledge({ client }: MediaRun, kind: ResultKind, taskId: string, assetId: string, blobHash: string): Promise<void> {
  const path = apiPath`/v1/generation-tasks/${taskId}/assets/${assetId}/materialized`
  const request = () => client.requestJson('POST', path, { blob_hash: blobHash })
  await client.requestWithTransientRetry('Cloud generated asset materialization acknowledgement', request).catch((error: unknown) => {
    const facts = { taskId, assetId, message: failureMessage(error) }
    console.warn(`[TovanStudio][cloud-${kind}] Local materialization acknowledgement was deferred.`, facts)
  })
}
