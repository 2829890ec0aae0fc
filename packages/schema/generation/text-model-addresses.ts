import type { TextProviderConfig } from './provider-configs'
import { PROVIDER_DEFAULTS } from './provider-defaults'

/** Other programs write Gemini's models as "gemini/…" or "models/…". */
export function normalizeGeminiModel(model: string): string {
  const id = model
    .trim()
    .replace(/^gemini\//, '')
    .replace(/^models\//, '')
  return id || PROVIDER_DEFAULTS.gemini.textModel
}

/** The address holds the key: never log it. */
export function buildGeminiGenerateUrl(config: Pick<TextProviderConfig, 'baseUrl' | 'textModel' | 'apiKey'>): string {
  const base = config.baseUrl.replace(/\/openai\/?$/i, '').replace(/\/$/, '')
  const model = encodeURIComponent(normalizeGeminiModel(config.textModel))
  return `${base}/models/${model}:generateContent?key=${encodeURIComponent(config.apiKey)}`
}

export function buildTextOpenAIChatUrl(config: Pick<TextProviderConfig, 'provider' | 'baseUrl'>): string {
  const base = config.baseUrl.replace(/\/$/, '')
  return `${base}${config.provider === 'gemini' && /\/v1beta$/i.test(base) ? '/openai' : ''}/chat/completions`
}
