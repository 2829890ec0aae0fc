import {
  type ByokCapability,
  capabilitiesOf,
  type LocalByokProviderId,
  type MediaCapability,
  mediaProtocolOf,
} from '#schema/generation/own-key-providers'
import type { ProviderSummary } from '#schema/generation/provider-settings'
import { isMediaCapability } from './key-document'
import { type KeySources, lookUpProvider } from './provider-lookup'
import { readErrorMessage } from './provider-messages'
import { completeSettings } from './provider-settings-rules'

export function refuseKieText(provider: LocalByokProviderId, capability: ByokCapability | undefined): void {
  if (provider === 'kie' && capability === 'text') throw new Error('Other media providers do not support text.')
}

/** Without a capability, "kie" and "openrouter" are summarised over all of theirs. */
export async function summarizeProvider(
  sources: KeySources,
  provider: LocalByokProviderId,
  capability?: ByokCapability,
): Promise<ProviderSummary> {
  refuseKieText(provider, capability)
  if (provider === 'openrouter' && isMediaCapability(capability)) return summarizeOpenRouterMedia(sources, capability)
  if (capability || (provider !== 'kie' && provider !== 'openrouter')) return summarizeStoredSecretProvider(sources, provider, capability)

  const image = await summarizeProvider(sources, provider, 'image')
  const video = await summarizeProvider(sources, provider, 'video')
  const text = provider === 'openrouter' ? await summarizeProvider(sources, provider, 'text') : undefined
  const capabilities = capabilitiesOf(provider)
  const configuredCapabilities = capabilities.filter((each) => ({ text, image, video })[each]?.configured)
  return {
    ...(text ?? image),
    capabilities,
    configured: configuredCapabilities.length > 0,
    configuredCapabilities,
    mediaProtocol: image.mediaProtocol,
    imageModel: image.imageModel,
    imageResolution: image.imageResolution,
    videoMediaProtocol: video.mediaProtocol,
    videoModel: video.videoModel,
    videoResolution: video.videoResolution,
  }
}

async function summarizeOpenRouterMedia(sources: KeySources, capability: MediaCapability): Promise<ProviderSummary> {
  const { apiMode: _apiMode, ...summary } = await summarizeStoredSecretProvider(sources, 'openrouter', capability)
  return {
    ...summary,
    capabilities: [capability],
    mediaProtocol: 'openrouter',
    imageResolution: summary.imageResolution || 'auto',
    videoResolution: summary.videoResolution || 'auto',
    textModel: '',
    maxOutputTokens: 0,
  }
}

async function summarizeStoredSecretProvider(
  sources: KeySources,
  provider: LocalByokProviderId,
  capability?: ByokCapability,
): Promise<ProviderSummary> {
  const { stored, usable, failure } = await lookUpProvider(sources, provider, capability)
  const shown = usable ?? stored
  // Field by field: the records hold keys.
  const { baseUrl, imageModel, imageResolution, videoModel, videoResolution, textModel, maxOutputTokens, apiMode, profileId } =
    completeSettings(provider, shown)
  const summary: ProviderSummary = {
    provider,
    capabilities: provider === 'openrouter' ? ['text'] : capabilitiesOf(provider),
    configured: usable !== undefined,
    safeStorageAvailable: await sources.secrets.isAvailable(),
    baseUrl,
    imageModel,
    imageResolution,
    videoModel,
    videoResolution,
    textModel,
    maxOutputTokens,
    updatedAt: shown?.updatedAt ?? null,
    source: shown?.source ?? null,
  }
  if (summary.capabilities.includes('text')) summary.apiMode = apiMode ?? 'openai-compatible'
  if (profileId) summary.profileId = profileId
  if (shown?.contextWindow) summary.contextWindow = shown.contextWindow
  if (provider === 'kie') Object.assign(summary, { imageApiMode: stored?.imageApiMode ?? 'kie', mediaProtocol: mediaProtocolOf(stored) })
  if (failure) summary.configurationError = `${readErrorMessage(failure)}${usable ? ' Using environment provider instead.' : ''}`
  return summary
}
