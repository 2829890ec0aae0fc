import { isSameBaseUrl } from '#schema/generation/media-api-address'
import type { VideoProviderConfig } from '#schema/generation/provider-configs'
import { toRecord } from '#schema/record-reading'
import type { MediaProviderKeys } from './adapter-services'

interface Access {
  apiKey: string
  baseUrl: string
}

/**
 * Fetches what is paid for with the settings that it was ordered with, whatever the user has chosen since. Only a key that the service
 * no longer takes gives way to the one that stands in its place now.
 */
export async function fetchWithOrderedSettings<Config extends Access, Result>(
  ordered: Config,
  readPresent: () => Promise<Access>,
  fetch: (config: Config) => Promise<Result>,
): Promise<Result> {
  try {
    return await fetch(ordered)
  } catch (error) {
    if (toRecord(error).status !== 401) throw error
    const present = await readPresent().catch(() => ordered)
    if (present.apiKey === ordered.apiKey || !isSameBaseUrl(present.baseUrl, ordered.baseUrl)) throw error
    return fetch({ ...ordered, apiKey: present.apiKey })
  }
}

/** The same for a video that is known only by its provider's own id of the task. */
export async function fetchOrderedVideo<Result>(
  { orderedVideos }: Pick<MediaProviderKeys, 'orderedVideos'>,
  taskId: string,
  readPresent: () => Promise<VideoProviderConfig>,
  fetch: (config: VideoProviderConfig) => Promise<Result>,
): Promise<Result> {
  const ordered = (await orderedVideos.find(taskId))?.config ?? (await readPresent())
  return fetchWithOrderedSettings(ordered, readPresent, fetch)
}
