import type { AdapterServices } from '../adapter-services'
import { PlatformReferenceUploadClient } from './platform-reference-upload'
import type { ReferenceUploader } from './reference-upload'

/** The cloud service where the build has one. Else the provider's own means, if it has any. */
export async function chooseUploader<Own extends ReferenceUploader>(
  { keys, network, store, wait }: AdapterServices,
  ownMeans?: Own,
): Promise<PlatformReferenceUploadClient | Own> {
  const config = await keys.getPlatformReferenceUploadConfig()
  if (config.baseUrl === null && ownMeans) return ownMeans
  return new PlatformReferenceUploadClient({ config, fetch: network.fetch, userDataFolder: store.userDataFolder, wait })
}
