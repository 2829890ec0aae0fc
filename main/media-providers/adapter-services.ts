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

export type ProviderNetwork = Pick<NetworkSession, 'fetch' | 'resolveProxy'>

/** Read anew for every run, so that a change of settings counts from the next one. */
export interface MediaProviderKeys {
  mediaTasks: Pick<MediaTaskStore, 'create' | 'read' | 'write'>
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

export function pause({ wait }: Pick<AdapterServices, 'wait'>, milliseconds: number): Promise<void> {
  return wait ? wait(milliseconds) : new Promise((resolve) => setTimeout(resolve, milliseconds))
}
