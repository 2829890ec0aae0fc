import {
  type ByokCapability,
  type LocalByokProviderId,
  type MediaCapability,
  OWN_KEY_PROVIDERS,
} from '#schema/generation/own-key-providers'
import { type Environment, readEnvProvider } from './environment-providers'
import {
  isMediaCapability,
  isProviderDisabled,
  type KeyDocument,
  kieProviderForCapability,
  MEDIA_SLOTS,
  type StoredProvider,
  type UsableProvider,
} from './key-document'
import { logByokWarning } from './provider-messages'
import { completeSettings } from './provider-settings-rules'
import type { StoredSecrets } from './stored-secrets'

/** Everywhere that a key can come from. */
export interface KeySources {
  document: KeyDocument
  secrets: StoredSecrets
  env: Environment
}

export interface ProviderLookup {
  stored?: StoredProvider
  /** The stored record when its key decrypts, else the environment's. */
  usable?: UsableProvider
  /** Why the stored key doesn't decrypt. */
  failure?: unknown
}

/** The capability matters only for "kie" (images without one) and "openrouter" (text without one). */
export async function lookUpProvider(
  sources: KeySources,
  provider: LocalByokProviderId,
  capability?: ByokCapability,
): Promise<ProviderLookup> {
  const { stored, environment } = candidates(sources, provider, capability)
  if (!stored?.encryptedApiKey) return { usable: environment?.() }
  try {
    const apiKey = await sources.secrets.decryptStoredSecret(stored.encryptedApiKey, OWN_KEY_PROVIDERS[provider].keyLabel)
    return { stored, usable: { ...stored, apiKey } }
  } catch (failure) {
    return { stored, usable: environment?.(), failure }
  }
}

/** The key and all settings of a provider. Fails when there is no key that can be used. */
export async function requireProvider(sources: KeySources, provider: LocalByokProviderId, capability?: ByokCapability) {
  const { usable, failure } = await lookUpProvider(sources, provider, capability)
  if (!usable) throw failure ?? new Error(notConfiguredMessage(provider, capability))
  if (failure) logByokWarning(`${provider}-stored-secret-unusable-env-fallback`, failure)
  const { apiKey, videoApiKey = apiKey, videoBaseUrl = usable.baseUrl } = usable
  return { ...completeSettings(provider, usable), apiKey, videoApiKey, videoBaseUrl }
}

/** The environment is read only where it counts: a mistyped address there mustn't hide a saved key. */
function candidates({ document, env }: KeySources, provider: LocalByokProviderId, capability?: ByokCapability) {
  if (provider === 'kie') {
    const medium = capability === 'video' ? capability : 'image'
    return { stored: kieProviderForCapability(document, medium), environment: () => kieEnvironmentForCapability(document, env, medium) }
  }
  if (provider === 'openrouter' && isMediaCapability(capability)) {
    return { stored: document.providers[MEDIA_SLOTS.openrouter[capability]] ?? undefined }
  }
  return {
    stored: document.providers[provider],
    environment: () => (isProviderDisabled(document, provider) ? undefined : readEnvProvider(provider, env)),
  }
}

function kieEnvironmentForCapability(document: KeyDocument, env: Environment, capability: MediaCapability) {
  if (document.providers[MEDIA_SLOTS.kie[capability]] === null || isProviderDisabled(document, 'kie')) return undefined
  const kie = readEnvProvider('kie', env)
  if (!kie || capability === 'image') return kie
  return { ...kie, apiKey: kie.videoApiKey ?? kie.apiKey, baseUrl: kie.videoBaseUrl ?? kie.baseUrl }
}

function notConfiguredMessage(provider: LocalByokProviderId, capability?: ByokCapability): string {
  if (provider === 'custom') return 'Custom text BYOK is not configured.'
  if (provider === 'openrouter' && isMediaCapability(capability)) return 'OpenRouter media key is not configured.'
  return `${OWN_KEY_PROVIDERS[provider].keyLabel} BYOK key is not configured.`
}
