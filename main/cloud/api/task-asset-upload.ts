import { stat } from 'node:fs/promises'
import type { ReferenceMediaKind } from '#schema/generation/media-requests'
import { failureMessage } from '#schema/generation/generation-error'
import { type JsonRecord, readString, toList, toRecord } from '#schema/record-reading'
import { FileForm } from '../../account'
import { uploadDirectTaskReferenceBatch, uploadFileToSignedUrl } from '../../media-providers'
import { readChunks } from '../../store'
import { apiPath, type CloudGenerationClient, REQUEST_TIMEOUT_MS, requireServicePath, UPLOAD_TIMEOUT_MS } from './cloud-generation-client'
import { CloudGenerationError, hasCode, hasStatus, isTransientCloudHttpError, notSubmitted } from './cloud-generation-error'

export interface UploadItem {
  fileName: string
  contentType: string
  kind: ReferenceMediaKind
  sizeBytes: number
  sourceBlobHash: string
  durationSeconds?: number
  originJson: JsonRecord
  /** Asked for at the moment of sending: the user may move the store's files at any time. */
  currentPath(): string
}

interface UploadTarget {
  asset_id: string
  uploaded: boolean
  /** It has a signed address for a PUT, or a path of the service for a form. */
  upload: { url?: string; path?: string; headers: JsonRecord; expires_at?: string }
}

/** Makes the files assets of the prepared task, and gives their ids in the same order. */
export async function uploadTaskAssets(client: CloudGenerationClient, taskId: string, items: readonly UploadItem[]): Promise<string[]> {
  const answer = await client.requestJson('POST', apiPath`/v1/generation-tasks/${taskId}/assets/init-upload-batch`, {
    items: items.map((item) => ({ prefer_direct_upload: true, purpose: 'generation_reference', ...describeUpload(item) })),
  })
  const assetIds = toList(answer.assets).map((asset) => readString(asset, 'id') ?? '')
  if (assetIds.length !== items.length || assetIds.includes('')) {
    throw new CloudGenerationError('Cloud batch upload init response did not include every asset id.')
  }
  const targets = readUploadTargets(answer.upload_targets ?? [], assetIds)
  const formPath = readString(answer.upload, 'path') ?? apiPath`/v1/generation-tasks/${taskId}/assets/batch-upload`
  if (targets.length > 0) await uploadToTargets(client, taskId, targets, new Map(assetIds.map((id, index) => [id, items[index]!])))
  else await uploadAsOneForm(client, formPath, assetIds, items)
  return assetIds
}

export function describeUpload(item: UploadItem): JsonRecord {
  return {
    file_name: item.fileName,
    content_type: item.contentType,
    kind: item.kind,
    size_bytes: item.sizeBytes,
    source_blob_hash: item.sourceBlobHash,
    duration_seconds: item.durationSeconds,
    origin_json: item.originJson,
  }
}

export async function createFileForm(item: UploadItem): Promise<FileForm> {
  return new FileForm(await openFile(item, item.currentPath()))
}

/** It is read from disk while it is sent. One that is missing is told before. */
async function openFile({ fileName, contentType }: UploadItem, path: string) {
  const { size: sizeBytes } = await stat(path)
  return { fileName, contentType, sizeBytes, content: readChunks(path) }
}

function readUploadTargets(value: unknown, assetIds: readonly string[]): UploadTarget[] {
  const targets = toList(value).map(readUploadTarget)
  const fit = targets.length === assetIds.length && assetIds.every((id) => targets.some((target) => target?.asset_id === id))
  if (!Array.isArray(value) || (targets.length > 0 && !fit)) {
    throw new CloudGenerationError('Cloud batch upload targets do not match the initialized assets.')
  }
  return targets.filter((target) => target !== undefined)
}

function readUploadTarget(value: unknown): UploadTarget | undefined {
  const target = toRecord(value)
  const upload = toRecord(target.upload)
  const url = upload.method === 'PUT' ? readString(upload, 'url') : undefined
  const path = upload.method === 'POST' ? requireServicePath(readString(upload, 'path') ?? '') : undefined
  if (!url && !path) return undefined
  return {
    asset_id: readString(target, 'asset_id') ?? '',
    uploaded: target.uploaded === true,
    upload: { url, path, headers: toRecord(upload.headers), expires_at: readString(upload, 'expires_at') },
  }
}

function uploadToTargets(client: CloudGenerationClient, taskId: string, targets: UploadTarget[], items: ReadonlyMap<string, UploadItem>) {
  const ask = (assetId: string, step: string, remainingMs: number) => {
    const path = apiPath`/v1/generation-tasks/${taskId}/assets/${assetId}/${step}`
    return client.requestJson('POST', path, undefined, Math.min(REQUEST_TIMEOUT_MS, remainingMs))
  }
  return uploadDirectTaskReferenceBatch({
    targets,
    fileSizes: [...items.values()].map(({ sizeBytes }) => sizeBytes),
    timeoutMs: UPLOAD_TIMEOUT_MS,
    signal: client.signal,
    onStage: (step) => console.info(JSON.stringify({ event: 'cloud_reference_upload', taskId, ...step })),
    isTransient: isTransientCloudHttpError,
    isPending: (error) => hasStatus(error, 409) && hasCode(error, 'ASSET_UPLOAD_PENDING'),
    async refresh(assetId, remainingMs) {
      const first = targets.find((target) => target.asset_id === assetId)!
      if (!first.upload.url) return first
      const answer = await ask(assetId, 'upload-target', remainingMs)
      if (answer.asset_id !== assetId) throw new CloudGenerationError('Refreshed upload target has a different asset id.')
      return readUploadTarget(answer) ?? { ...first, uploaded: answer.uploaded === true }
    },
    complete: (assetId, remainingMs) => ask(assetId, 'complete-upload', remainingMs),
    async upload({ asset_id, upload: { url, path = '', headers } }, signal, timeoutMs) {
      const item = items.get(asset_id)!
      if (url) await uploadFileToSignedUrl(url, headers, item.currentPath(), item.contentType, item.sizeBytes, { signal, timeoutMs })
      else await client.requestForm(path, await createFileForm(item), timeoutMs)
    },
  })
}

function uploadAsOneForm(client: CloudGenerationClient, formPath: string, assetIds: string[], items: readonly UploadItem[]) {
  const deadline = Date.now() + UPLOAD_TIMEOUT_MS
  return client.requestWithTransientRetry('Cloud generation reference batch upload', async () => {
    if (Date.now() >= deadline) throw notSubmitted('Reference upload timed out before generation submission.')
    const paths = items.map((item) => item.currentPath())
    try {
      const files = await Promise.all(items.map(async (item, index) => ['files', await openFile(item, paths[index]!)] as const))
      const form = new FileForm([['asset_ids_json', JSON.stringify(assetIds)], ...files])
      await client.requestForm(formPath, form, Math.max(1, deadline - Date.now()))
    } catch (error) {
      if (items.every((item, index) => item.currentPath() === paths[index])) throw error
      throw new CloudGenerationError('Reference media moved while it was being prepared; retrying its current path.', {
        code: 'CLOUD_REFERENCE_PATH_CHANGED',
        retryable: true,
        detail: failureMessage(error),
      })
    }
  })
}
