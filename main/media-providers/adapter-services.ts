import type { FixedImageProviderId, MediaCapability, MediaProviderId } from '#schema/generation/own-key-providers'
import type {
  ImageProviderConfig,
  MediaProviderConfig,
  PlatformReferenceUploadConfig,
  VideoProviderConfig,
  VolcengineProviderConfig,
} from '#schema/generation/provider-configs'
import type { NetworkSession } from '../platform/network'
import type { MediaTaskStore, OrderedVideos } from '../provider-keys'
import type { LocalStore } from '../store'
import { isUnknownTask } from './provider-errors'

export type ProviderNetwork = Pick<NetworkSession, 'fetch' | 'resolveProxy'>

/** Read anew for every run, so that a change of settings counts from the next one. */
export interface MediaProviderKeys {
  mediaTasks: Pick<MediaTaskStore, 'create' | 'read' | 'write' | 'keepImage' | 'measureRoom'>
  orderedVideos: Pick<OrderedVideos, 'keep' | 'find'>
  getKieProviderConfig(capability: MediaCapability): Promise<MediaProviderConfig>
  getMediaProviderConfig(capability: MediaCapability, provider: MediaProviderId): Promise<MediaProviderConfig>
  getImageProviderConfig(provider: FixedImageProviderId): Promise<ImageProviderConfig>
  getRunwayProviderConfig(): Promise<VideoProviderConfig>
  getVolcengineProviderConfig(): Promise<VolcengineProviderConfig>
  getVolcengineAssetLibraryConfig(): Promise<{ scopeId: string }>
  getPlatformReferenceUploadConfig(): Promise<PlatformReferenceUploadConfig>
}

export interface AdapterServices {
  keys: MediaProviderKeys
  store: LocalStore
  network: ProviderNetwork
  /** The pauses between status reads and between tries. Real time when absent. */
  wait?: (milliseconds: number) => Promise<void>
}

/** The session, noting for every provider's host which way leads there. */
export function createProviderNetwork(
  session: ProviderNetwork,
  proxy: { logProxyResolutionForUrl(url: string): Promise<void> },
): ProviderNetwork {
  return {
    resolveProxy: (url) => session.resolveProxy(url),
    fetch(input, init) {
      void proxy.logProxyResolutionForUrl(input instanceof Request ? input.url : String(input))
      return session.fetch(input, init)
    },
  }
}

/** Five minutes. */
const UNKNOWN_TASK_ATTEMPTS = 30
const UNKNOWN_TASK_PAUSE_MS = 10_000

/** Asks for a paid task. Not every machine of a provider knows it at once, and one may have lost sight of it for a moment. */
export async function askForTask<Answer>(services: Pick<AdapterServices, 'wait'>, ask: () => Promise<Answer>): Promise<Answer> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await ask()
    } catch (error) {
      if (attempt === UNKNOWN_TASK_ATTEMPTS || !isUnknownTask(error)) throw error
      await pause(services, UNKNOWN_TASK_PAUSE_MS)
    }
  }
}

export function pause({ wait }: Pick<AdapterServices, 'wait'>, milliseconds: number): Promise<void> {
  return wait ? wait(milliseconds) : new Promise((resolve) => setTimeout(resolve, milliseconds))
}
