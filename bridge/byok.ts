import type { ByokCapability, LocalByokProviderId, ProviderRouting } from '#schema/generation/own-key-providers'
import type {
  MediaModelInfo,
  MediaModelListInput,
  ProviderInput,
  ProviderModelsUpdate,
  ProviderSummary,
  ProviderTestResult,
  TextModelListInput,
} from '#schema/generation/provider-settings'
import { request } from './method'

/** The user's own accounts with providers. Keys go in; none ever comes back. */
export const byok = {
  getProvider: request<(provider: LocalByokProviderId, capability?: ByokCapability) => Promise<ProviderSummary>>(),
  setProvider: request<(input: ProviderInput) => Promise<ProviderSummary>>(),
  updateProviderModels: request<(update: ProviderModelsUpdate) => Promise<ProviderSummary>>(),
  clearProvider: request<(provider: LocalByokProviderId, capability?: ByokCapability) => Promise<ProviderSummary>>(),
  /** A test that fails is an answer. */
  testProvider: request<(provider: LocalByokProviderId, capability?: ByokCapability) => Promise<ProviderTestResult>>(),
  getRouting: request<() => Promise<ProviderRouting>>(),
  setRoute: request<(capability: ByokCapability, provider: LocalByokProviderId) => Promise<ProviderRouting>>(),
  listTextModels: request<(input: TextModelListInput) => Promise<string[]>>(),
  listMediaModels: request<(input: MediaModelListInput) => Promise<MediaModelInfo[]>>(),
}
