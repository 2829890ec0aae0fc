import type { MessageKey } from '../../foundation/texts/messages'

const IMAGE_PROVIDERS = new Map<unknown, MessageKey>([
  ['openrouter', 'settings.providers.provider.openrouter.name'],
  ['openai', 'canvas.prompt.providers.openaiImage'],
  ['seedream', 'canvas.prompt.providers.seedreamImage'],
])

const VIDEO_PROVIDERS = new Map<unknown, MessageKey>([
  ['openrouter', 'settings.providers.provider.openrouter.name'],
  ['volcengine', 'canvas.prompt.providers.volcengineVideo'],
  ['runway', 'canvas.prompt.providers.runwayVideo'],
  ['cloud', 'canvas.prompt.providers.cloudVideo'],
])

export function getImageProviderLabelKey(provider: string | undefined): MessageKey {
  return IMAGE_PROVIDERS.get(provider) ?? 'canvas.prompt.providers.kieImage'
}

export function getVideoProviderLabelKey(provider: string | undefined): MessageKey {
  return VIDEO_PROVIDERS.get(provider) ?? 'canvas.prompt.providers.kieVideo'
}
