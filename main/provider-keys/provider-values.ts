import { createHash } from 'node:crypto'
import type { VolcengineAssetLibraryPlace } from '#bridge/volcengine-assets'
import { type LocalByokProviderId, OWN_KEY_PROVIDERS, TEXT_API_MODES, type TextApiMode } from '#schema/generation/own-key-providers'
import { VOLCENGINE_ASSET_DEFAULTS } from '#schema/generation/provider-defaults'
import { clamp, isOneOf, toText } from '#schema/record-reading'
import { readNumberValue } from './provider-messages'

export function cleanString(value: unknown): string | undefined {
  return toText(value) || undefined
}

export function firstCleanString(...values: unknown[]): string | undefined {
  return values.map(cleanString).find((text) => text !== undefined)
}

export function normalizeHttpUrl(value: unknown, fallback: string, label: string = OWN_KEY_PROVIDERS.kie.addressLabel): string {
  const url = new URL(cleanString(value) ?? fallback)
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error(`${label} must be an absolute http(s) URL.`)
  return url.href.replace(/\/$/, '')
}

export function providerBaseUrl(provider: LocalByokProviderId, value: unknown): string {
  return normalizeHttpUrl(value, OWN_KEY_PROVIDERS[provider].defaults.baseUrl, OWN_KEY_PROVIDERS[provider].addressLabel)
}

export function normalizeGeminiApiMode(value: unknown, baseUrl: string): TextApiMode {
  if (isOneOf(TEXT_API_MODES, value)) return value
  return /\/openai\/?$/i.test(baseUrl.trim()) ? 'openai-compatible' : OWN_KEY_PROVIDERS.gemini.defaults.apiMode
}

export function normalizeMaxOutputTokens(value: unknown, fallback: number): number {
  const tokens = value === null ? 0 : readNumberValue(value)
  return tokens === null ? fallback : clamp(Math.round(tokens), 1024, 200_000)
}

/** Nothing where the user hasn't told it. A smaller one than the least holds no tools. */
export function normalizeContextWindow(value: unknown): number | undefined {
  const tokens = readNumberValue(value) ?? 0
  return tokens > 0 ? clamp(Math.round(tokens), 16_384, 10_000_000) : undefined
}

export function normalizeLibraryPlace(given: Partial<Record<keyof VolcengineAssetLibraryPlace, unknown>>): VolcengineAssetLibraryPlace {
  const defaults = VOLCENGINE_ASSET_DEFAULTS
  return {
    apiBaseUrl: normalizeHttpUrl(given.apiBaseUrl, defaults.apiBaseUrl, 'Volcengine asset API base URL'),
    region: cleanString(given.region) ?? defaults.region,
    service: cleanString(given.service) ?? defaults.service,
    apiVersion: cleanString(given.apiVersion) ?? defaults.apiVersion,
    projectName: cleanString(given.projectName) ?? defaults.projectName,
  }
}

export function volcengineProfileId(apiKey: string): string {
  return `volcengine-${shortDigest(apiKey)}`
}

/** For a record from before profile ids. */
export function legacyVolcengineProfileId(encryptedApiKey: string): string {
  return `volcengine-legacy-${shortDigest(encryptedApiKey)}`
}

export function volcengineAssetScopeId(library: Omit<VolcengineAssetLibraryPlace, 'apiVersion'> & { accessKeyId: string }): string {
  const { accessKeyId, apiBaseUrl, region, service, projectName } = library
  return `volcengine-assets-${shortDigest([accessKeyId, apiBaseUrl, region, service, projectName].join('\n'))}`
}

function shortDigest(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 24)
}
