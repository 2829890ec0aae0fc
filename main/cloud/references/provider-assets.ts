import { providerAssetVideoDurationIssue } from '#schema/generation/provider-asset-limits'
import type { ReferenceAssetRegistration } from '#schema/generation/results'
import type { LocalStore } from '../../store'
import type { CloudGenerationClient } from '../api/cloud-generation-client'
import { CloudGenerationError } from '../api/cloud-generation-error'
import { ensureReusableUserAsset, registerBaiduReferenceAsset } from '../api/user-assets'
import { prepareUpload } from './prepare-upload'

const DURATION_REFUSALS = {
  unavailable: ['PROVIDER_ASSET_VIDEO_DURATION_UNAVAILABLE', 'The video duration could not be determined before asset library upload.'],
  too_long: ['PROVIDER_ASSET_VIDEO_DURATION_EXCEEDED', 'Videos longer than 30 seconds cannot be uploaded to the asset library.'],
} as const

/** Puts a stored picture or video into the account's library, and from there into the provider's. */
export async function registerProviderAsset(
  client: CloudGenerationClient,
  store: Pick<LocalStore, 'blobs'>,
  blobHash: string,
  kind: 'image' | 'video',
): Promise<ReferenceAssetRegistration> {
  if (!store.blobs.getAssetFile(blobHash)) throw new CloudGenerationError('The selected media file is unavailable locally.')
  const item = await prepareUpload(store, blobHash, kind)
  const issue = kind === 'video' && providerAssetVideoDurationIssue(item.durationSeconds)
  if (issue) {
    const [code, message] = DURATION_REFUSALS[issue]
    throw new CloudGenerationError(message, { code, category: 'validation', retryable: false })
  }
  const cloudAssetId = await ensureReusableUserAsset(client, { ...item, originJson: { source: 'desktop_manual_provider_asset' } })
  return { cloudAssetId, providerAssetId: await registerBaiduReferenceAsset(client, cloudAssetId), status: 'active' }
}
