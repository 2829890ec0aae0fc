import { isLocalByokProviderId } from '#schema/generation/own-key-providers'
import type { MessageKey } from '../../foundation/texts/messages'

/** Where a picture or a video names a provider otherwise than the settings. */
const IMAGE_PROVIDERS = new Map<unknown, MessageKey>([['kie', 'canvas.prompt.providers.kieImage']])
const VIDEO_PROVIDERS = new Map<unknown, MessageKey>([
  ['kie', 'canvas.prompt.providers.kieVideo'],
  ['volcengine', 'canvas.prompt.providers.volcengineVideo'],
  ['runway', 'canvas.prompt.providers.runwayVideo'],
  ['cloud', 'canvas.prompt.providers.cloudVideo'],
])

export function getImageProviderLabelKey(provider: string | undefined): MessageKey {
  return IMAGE_PROVIDERS.get(provider) ?? settingsName(provider) ?? 'canvas.prompt.providers.kieImage'
}

export function getVideoProviderLabelKey(provider: string | undefined): MessageKey {
  return VIDEO_PROVIDERS.get(provider) ?? settingsName(provider) ?? 'canvas.prompt.providers.kieVideo'
}

function settingsName(provider: string | undefined): MessageKey | undefined {
  return isLocalByokProviderId(provider) ? `settings.providers.provider.${provider}.name` : undefined
}
