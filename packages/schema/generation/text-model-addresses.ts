import { OWN_KEY_PROVIDERS } from './own-key-providers'
import type { TextProviderConfig } from './provider-configs'

/** Other programs write Gemini's models as "gemini/…" or "models/…". */
export function normalizeGeminiModel(model: string): string {
  const id = model
    .trim()
    .replace(/^gemini\//, '')
    .replace(/^models\//, '')
  return id || OWN_KEY_PROVIDERS.gemini.defaults.textModel
}

/** Of Gemini's own protocol, also when the address of its chat completions was entered. */
export function geminiBaseUrl({ baseUrl }: Pick<TextProviderConfig, 'baseUrl'>): string {
  return baseUrl.replace(/\/openai\/?$/i, '').replace(/\/$/, '')
}

/** The address holds the key: never log it. */
export function buildGeminiGenerateUrl(config: Pick<TextProviderConfig, 'baseUrl' | 'textModel' | 'apiKey'>): string {
  const model = encodeURIComponent(normalizeGeminiModel(config.textModel))
  return `${geminiBaseUrl(config)}/models/${model}:generateContent?key=${encodeURIComponent(config.apiKey)}`
}

export function buildTextOpenAIChatUrl(config: Pick<TextProviderConfig, 'provider' | 'baseUrl'>): string {
  const base = config.baseUrl.replace(/\/$/, '')
  return `${base}${config.provider === 'gemini' && /\/v1beta$/i.test(base) ? '/openai' : ''}/chat/completions`
}
