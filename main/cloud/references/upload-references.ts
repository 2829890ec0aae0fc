import { runWithConcurrency } from '#schema/run-with-concurrency'
import type { LocalStore } from '../../store'
import type { CloudGenerationClient } from '../api/cloud-generation-client'
import { type UploadItem, uploadTaskAssets } from '../api/task-asset-upload'
import { checkPreparedPrompt } from '../api/task-endpoints'
import { findReusableUserAssetId } from '../api/user-assets'
import { throwCloudReferencePreparationFailure } from '../tasks/submission'
import { type CloudReference, describeReferenceOrigin } from './cloud-references'
import { type ImageUploadCache, type UploadCopyLease, WORTH_ENCODING_ABOVE_BYTES } from './image-upload-cache'
import { createReferenceUploadFileName, prepareUpload } from './prepare-upload'

export interface ReferenceUpload {
  client: CloudGenerationClient
  store: Pick<LocalStore, 'blobs'>
  taskId: string
  references: readonly CloudReference[]
  /** Given when the run may send smaller copies of large pictures. */
  copies?: Pick<ImageUploadCache, 'acquire'>
  onUploadStart?: () => void
}

export interface UploadedReferences {
  /** One for each reference, in their order. */
  assetIds: string[]
  /** By blob hash. */
  videoSeconds: Map<string, number | undefined>
}

const CONCURRENCY = 4
/** A world's own pictures are sent as they are: they are what a face must stay like. */
const ORDINARY_SOURCES = ['manual-upload', 'canvas-external-reference', 'image-generation']

/** The prompt is screened first, so that nothing is uploaded for one that will be refused. */
export async function prepareScreenedReferences(upload: ReferenceUpload): Promise<UploadedReferences> {
  try {
    await checkPreparedPrompt(upload.client, upload.taskId)
    upload.onUploadStart?.()
    return await uploadCloudReferenceAssetBatch(upload)
  } catch (error) {
    throwCloudReferencePreparationFailure(error)
  }
}

/** What the account has uploaded before isn't sent again. */
async function uploadCloudReferenceAssetBatch(upload: ReferenceUpload): Promise<UploadedReferences> {
  const { client, store, taskId, references } = upload
  const items = await runWithConcurrency(references, CONCURRENCY, async (reference, index): Promise<UploadItem> => {
    const item = await prepareUpload(store, reference.blobHash, reference.mediaKind ?? 'image')
    const fileName = createReferenceUploadFileName(reference.label ?? item.fileName, index + 1, item)
    return { ...item, fileName, originJson: describeReferenceOrigin(reference, item.kind, index + 1) }
  })
  const known = await runWithConcurrency(items, CONCURRENCY, (item) => findReusableUserAssetId(client, item))
  const missing = [...items.keys()].filter((index) => !known[index])
  const leases: UploadCopyLease[] = []
  try {
    const sent = await runWithConcurrency(missing, 2, async (index) => {
      const item = items[index]!
      if (!upload.copies || !canOptimizeCloudImageReference(references[index]!, item)) return item
      const lease = await upload.copies.acquire(item.sourceBlobHash, item.currentPath(), item.sizeBytes)
      leases.push(lease)
      return withCopy(item, lease, taskId)
    })
    const newIds = sent.length > 0 ? await uploadTaskAssets(client, taskId, sent) : []
    return {
      assetIds: known.map((id, index) => id ?? newIds[missing.indexOf(index)]!),
      videoSeconds: new Map(items.filter(({ kind }) => kind === 'video').map((item) => [item.sourceBlobHash, item.durationSeconds])),
    }
  } finally {
    await Promise.all(leases.map((lease) => lease.release()))
  }
}

function canOptimizeCloudImageReference({ worldId, sourceKind = 'manual-upload' }: CloudReference, item: UploadItem): boolean {
  const isLarge = ['image/png', 'image/jpeg'].includes(item.contentType) && item.sizeBytes > WORTH_ENCODING_ABOVE_BYTES
  return isLarge && !worldId && ORDINARY_SOURCES.includes(sourceKind)
}

function withCopy(item: UploadItem, { copy }: UploadCopyLease, taskId: string): UploadItem {
  if (!copy) return item
  const { originJson, sourceBlobHash: originalBlobHash, sizeBytes: originalSizeBytes } = item
  const sizes = { referenceIndex: originJson.referenceIndex, originalSizeBytes, uploadSizeBytes: copy.sizeBytes }
  console.info(JSON.stringify({ event: 'cloud_image_reference_optimized', taskId, ...sizes }))
  return {
    ...item,
    fileName: item.fileName.replace(/\.[^.]+$/, '.webp'),
    contentType: 'image/webp',
    sizeBytes: copy.sizeBytes,
    sourceBlobHash: copy.hash,
    originJson: { ...originJson, originalBlobHash, originalSizeBytes, transportEncoding: 'webp-q90-v1' },
    currentPath: () => copy.filePath,
  }
}
