import type { LibraryTestStatus, VolcengineAssetLibraryPlace } from '#bridge/volcengine-assets'
import {
  type ByokCapability,
  defaultProviderRouting,
  type LocalByokProviderId,
  type MediaCapability,
  type MediaProviderId,
  type ProviderRouting,
} from '#schema/generation/own-key-providers'
import type { ProviderSummary } from '#schema/generation/provider-settings'

export const storeVersion = 3

type Choices = 'imageModel' | 'imageResolution' | 'videoModel' | 'videoResolution' | 'textModel' | 'maxOutputTokens' | 'contextWindow'
type Modes = 'apiMode' | 'imageApiMode' | 'mediaProtocol' | 'profileId'

/** What is set for a provider beside its key. Each provider has only some of the optional fields. */
export type ProviderSettings = Pick<ProviderSummary, 'baseUrl'> & Partial<Pick<ProviderSummary, Choices | Modes>>

export interface StoredProvider extends ProviderSettings, Pick<ProviderSummary, 'source'> {
  /** The media records of OpenRouter are of the kind "kie". */
  provider: LocalByokProviderId | 'seedance'
  encryptedApiKey: string
  updatedAt: string
  assetLibrary?: StoredAssetLibrary
}

/** With its key in the clear. */
export interface UsableProvider extends ProviderSettings, Pick<ProviderSummary, 'source' | 'updatedAt'> {
  apiKey: string
  /** The environment may name another service for Kie's videos than for its images. */
  videoApiKey?: string
  videoBaseUrl?: string
}

export interface StoredAssetLibrary extends VolcengineAssetLibraryPlace {
  scopeId: string
  encryptedAccessKeyId: string
  encryptedSecretAccessKey: string
  encryptedSessionToken?: string
  groupId?: string
  groupName?: string
  accessStatus?: LibraryTestStatus
  lastCheckedAt?: string
  updatedAt: string
}

export const MEDIA_SLOTS = {
  kie: { image: 'kieImage', video: 'kieVideo' },
  openrouter: { image: 'openrouterImage', video: 'openrouterVideo' },
} as const
type MediaSlot = (typeof MEDIA_SLOTS)[MediaProviderId][MediaCapability]

/** What `byok-providers.json` holds. */
export interface KeyDocument {
  version: number
  /**
   * Null in a media slot: the user has cleared it, and neither the shared "kie" record nor the environment stands in.
   * "seedance" is from earlier versions; it is kept and never used.
   */
  providers: Partial<Record<LocalByokProviderId | 'seedance', StoredProvider> & Record<MediaSlot, StoredProvider | null>>
  /** Cleared by the user: their environment variables no longer count. */
  disabledProviders: LocalByokProviderId[]
  routing: ProviderRouting
}

export function emptyStore(): KeyDocument {
  return { version: storeVersion, providers: {}, disabledProviders: [], routing: { ...defaultProviderRouting } }
}

export function isMediaCapability(capability: ByokCapability | undefined): capability is MediaCapability {
  return capability === 'image' || capability === 'video'
}

export function kieProviderForCapability({ providers }: KeyDocument, capability: MediaCapability): StoredProvider | undefined {
  const own = providers[MEDIA_SLOTS.kie[capability]]
  return own === undefined ? providers.kie : (own ?? undefined)
}

export function isProviderDisabled(document: KeyDocument, provider: LocalByokProviderId): boolean {
  return document.disabledProviders.includes(provider)
}

export function disableProvider(document: KeyDocument, provider: LocalByokProviderId): void {
  if (!isProviderDisabled(document, provider)) document.disabledProviders.push(provider)
}

export function enableProvider(document: KeyDocument, provider: LocalByokProviderId): void {
  document.disabledProviders = document.disabledProviders.filter((id) => id !== provider)
}
