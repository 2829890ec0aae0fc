import type { LocalByokProviderId } from '#schema/generation/own-key-providers'
import { readEnvProvider } from './environment-providers'
import { isProviderDisabled } from './key-document'
import type { KeySources } from './provider-lookup'
import { saveProvider } from './provider-saves'

export const ADOPTED_PROVIDERS = ['volcengine', 'gemini', 'kie', 'openai', 'openrouter', 'seedream'] as const

/** Saves the environment's key of a provider whose stored key is missing or can't be read. False when there was nothing to do. */
export async function adoptEnvProvider(sources: KeySources, provider: LocalByokProviderId): Promise<boolean> {
  const { document, secrets, env } = sources
  const { providers } = document
  // A key that the user removed must not return at the next start.
  if (isProviderDisabled(document, provider) || (provider === 'kie' && providers.kieImage === null && providers.kieVideo === null))
    return false
  const given = readEnvProvider(provider, env)
  if (!given || (await secrets.safelyDecryptStoredSecret(providers[provider]?.encryptedApiKey))) return false
  // One record would send the videos to the service of the images.
  if (provider === 'kie' && (given.videoApiKey !== given.apiKey || given.videoBaseUrl !== given.baseUrl)) return false
  await saveProvider(sources, { ...given, provider, mediaProtocol: 'kie' })
  return true
}
