import { readString, toRecord } from '#schema/record-reading'
import { uploadFileToSignedUrl } from '../../media-providers'
import { DEFAULT_POLL_INTERVAL_MS } from '../cloud-config'
import { apiPath, type CloudGenerationClient } from './cloud-generation-client'
import { CloudGenerationError, hasCode, hasStatus } from './cloud-generation-error'
import { createFileForm, describeUpload, type UploadItem } from './task-asset-upload'

// The account's library in the cloud: files that were uploaded once, found again by their hash.

const REGISTRATION_WAIT_MS = 300_000

export async function findReusableUserAssetId(client: CloudGenerationClient, item: UploadItem): Promise<string | undefined> {
  try {
    const asset = toRecord((await client.requestJson('GET', apiPath`/v1/user-assets/by-hash/${item.sourceBlobHash}`)).asset)
    const isSame = asset.kind === item.kind && asset.upload_status === 'uploaded' && asset.source_blob_hash === item.sourceBlobHash
    return isSame ? readString(asset, 'id') : undefined
  } catch (error) {
    if (hasStatus(error, 404)) return undefined
    throw error
  }
}

export async function ensureReusableUserAsset(client: CloudGenerationClient, item: UploadItem): Promise<string> {
  const known = await findReusableUserAssetId(client, item)
  if (known) return known
  const answer = await client.requestJson('POST', '/v1/user-assets/init-upload', describeUpload(item))
  const assetId = readString(answer.asset, 'id')
  if (!assetId) throw new CloudGenerationError('Cloud user asset initialization returned no asset id.')
  const uploadPath = readString(answer, 'upload_path')
  if (uploadPath) {
    if (await uploadDirectly(client, assetId, item, answer.upload)) return assetId
    await client.requestForm(uploadPath, await createFileForm(item))
    await completeUpload(client, assetId)
  }
  if ((await findReusableUserAssetId(client, item)) !== assetId) {
    throw new CloudGenerationError('Cloud user asset was not confirmed after upload.')
  }
  return assetId
}

export async function getBaiduReferenceAssetStatus(client: CloudGenerationClient, blobHash: string, kind: string): Promise<boolean> {
  const path = `/v1/user-assets/provider-assets/baidu-seedance?${new URLSearchParams({ blob_hash: blobHash, kind }).toString()}`
  return (await client.requestJson('GET', path, undefined, 10_000)).uploaded === true
}

/** The id that the provider gave the asset, once it is active there. */
export async function registerBaiduReferenceAsset(client: CloudGenerationClient, assetId: string): Promise<string> {
  const deadline = Date.now() + REGISTRATION_WAIT_MS
  for (;;) {
    const answer = await client.requestJson('POST', apiPath`/v1/user-assets/${assetId}/provider-assets/baidu-seedance`, undefined, 90_000)
    const providerAssetId = readString(answer, 'provider_asset_id')
    if (providerAssetId && answer.status === 'active') return providerAssetId
    if (answer.status !== 'processing' || Date.now() >= deadline) {
      const facts = { code: 'PROVIDER_ASSET_REGISTRATION_PENDING', retryable: true }
      throw new CloudGenerationError('Baidu asset is still processing. Please try again later.', facts)
    }
    await client.pause(DEFAULT_POLL_INTERVAL_MS)
  }
}

/** False when no signed address is offered, or when the file hasn't arrived there. */
async function uploadDirectly(client: CloudGenerationClient, assetId: string, item: UploadItem, offer: unknown): Promise<boolean> {
  const { method, headers } = toRecord(offer)
  const url = readString(offer, 'url')
  if (method !== 'PUT' || !url) return false
  // A PUT whose answer was lost may have arrived: only the service can tell.
  const putFailed = await uploadFileToSignedUrl(url, toRecord(headers), item.currentPath(), item.contentType, item.sizeBytes).then(
    () => false,
    () => true,
  )
  try {
    await completeUpload(client, assetId)
    if ((await findReusableUserAssetId(client, item)) === assetId) return true
  } catch (error) {
    if (!hasCode(error, 'USER_ASSET_OBJECT_MISSING', 'USER_ASSET_DIRECT_UPLOAD_MISMATCH')) throw error
    console.warn('[TovanStudio][cloud-asset] Direct upload could not be confirmed; using API fallback.', { assetId, putFailed })
    return false
  }
  throw new CloudGenerationError('Directly uploaded user asset was not confirmed.')
}

function completeUpload(client: CloudGenerationClient, assetId: string) {
  return client.requestJson('POST', apiPath`/v1/user-assets/${assetId}/complete-upload`)
}
