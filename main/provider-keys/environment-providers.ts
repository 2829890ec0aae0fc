import { basename } from 'node:path'
import { type LocalByokProviderId, OWN_KEY_PROVIDERS } from '#schema/generation/own-key-providers'
import type { ProviderSource } from '#schema/generation/provider-settings'
import type { UsableProvider } from './key-document'
import { normalizeSettings } from './provider-settings-rules'
import { cleanString, firstCleanString, providerBaseUrl, volcengineProfileId } from './provider-values'

export type Environment = Readonly<Record<string, string | undefined>>

/** Nothing when the provider's key isn't set. Throws for an address that isn't usable, naming its variable. */
export function readEnvProvider(provider: LocalByokProviderId, env: Environment): UsableProvider | undefined {
  const given: Record<string, string | undefined> = {}
  const variables = Object.entries<readonly string[]>(OWN_KEY_PROVIDERS[provider].variables)
  for (const [field, names] of variables) {
    given[field] = firstCleanString(...names.map((name) => env[name]))
  }
  const { apiKey, videoApiKey, videoBaseUrl } = given
  if (!apiKey) return undefined
  for (const [field, names] of variables.filter(([name]) => /baseUrl$/i.test(name))) {
    if (given[field] && !/^https?:\/\/[^/]/i.test(given[field]))
      throw new Error(`${names.find((name) => cleanString(env[name]))} must be an absolute http(s) URL.`)
  }
  return {
    apiKey,
    ...normalizeSettings(provider, given),
    ...(provider === 'kie' && { videoApiKey, videoBaseUrl: providerBaseUrl(provider, videoBaseUrl) }),
    ...(provider === 'volcengine' && { profileId: volcengineProfileId(apiKey) }),
    updatedAt: null,
    source: envSource(env),
  }
}

function envSource(env: Environment): ProviderSource {
  const file = cleanString(env.TOVAN_DESKTOP_ENV_FILE)
  return file ? { kind: 'env', fileName: basename(file) } : { kind: 'env' }
}
