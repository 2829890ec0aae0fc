import { SEEDREAM_IMAGE_MODEL_LITE, SEEDREAM_IMAGE_MODEL_PRO, seedreamImageResolutions } from '#schema/generation/image-models'
import { type ByokCapability, type LocalByokProviderId, OWN_KEY_PROVIDERS } from '#schema/generation/own-key-providers'
import { isOneOf } from '#schema/record-reading'
import type { MessageKey } from '../../foundation/texts/messages'
import { fixedVideoModelOptions, OPENAI_TEXT_MODEL_OPTIONS } from '../../generation-controls'
import type { ProviderFormValues } from './provider-form-values'

export interface FieldOption {
  value: string
  labelKey?: MessageKey
  /** A name that is the same in every language. Without either, the value is shown. */
  label?: string
}

export interface ProviderFieldConfig {
  id: keyof ProviderFormValues
  options?: readonly FieldOption[]
}

const labelled = (values: readonly string[], labelKeys: MessageKey[]) =>
  values.map((value, index) => ({ value, labelKey: labelKeys[index] }))

/** What can be chosen in place of typed. */
const FIELD_OPTIONS: Partial<Record<LocalByokProviderId, Partial<Record<ProviderFieldConfig['id'], readonly FieldOption[]>>>> = {
  gemini: {
    apiMode: labelled(
      ['native', 'openai-compatible'],
      ['settings.providers.fields.apiModeNative', 'settings.providers.fields.apiModeOpenAI'],
    ),
  },
  openai: { textModel: OPENAI_TEXT_MODEL_OPTIONS },
  seedream: {
    imageModel: labelled(
      [SEEDREAM_IMAGE_MODEL_LITE, SEEDREAM_IMAGE_MODEL_PRO],
      ['settings.providers.models.seedream5Lite', 'settings.providers.models.seedream5Pro'],
    ),
  },
  volcengine: { videoModel: fixedVideoModelOptions('volcengine') },
  kie: { videoModel: fixedVideoModelOptions('kie') },
}

/** A key, an address, and what the provider has defaults for. Where the user names the service, its address comes first. */
function fieldsOf(provider: LocalByokProviderId): ProviderFieldConfig[] {
  const { baseUrl: _baseUrl, ...settings } = OWN_KEY_PROVIDERS[provider].defaults
  const leading = isOneOf(['openrouter', 'custom', 'kie'], provider) ? (['baseUrl', 'apiKey'] as const) : (['apiKey', 'baseUrl'] as const)
  const ids = [...leading, ...(provider === 'kie' ? ['mediaProtocol'] : []), ...Object.keys(settings)] as ProviderFieldConfig['id'][]
  return ids.map((id) => ({ id, options: FIELD_OPTIONS[provider]?.[id] }))
}

/** Fields that belong to one capability. */
const FIELD_CAPABILITY: Partial<Record<ProviderFieldConfig['id'], ByokCapability>> = {
  textModel: 'text',
  maxOutputTokens: 'text',
  contextWindow: 'text',
  imageModel: 'image',
  imageResolution: 'image',
  videoModel: 'video',
  videoResolution: 'video',
}

/** Whether the models come from the service's own catalogue. */
export function hasDynamicMedia(provider: LocalByokProviderId, capability: ByokCapability, { mediaProtocol }: ProviderFormValues): boolean {
  if (capability === 'text') return false
  return provider === 'openrouter' || (provider === 'kie' && (mediaProtocol === 'openrouter' || mediaProtocol === 'aipai'))
}

export function visibleFields(
  provider: LocalByokProviderId,
  capability: ByokCapability,
  values: ProviderFormValues,
): ProviderFieldConfig[] {
  const shown = hasDynamicMedia(provider, capability, values) ? undefined : capability
  return fieldsOf(provider)
    .filter(({ id }) => !FIELD_CAPABILITY[id] || FIELD_CAPABILITY[id] === shown)
    .map((field) => {
      if (field.id === 'mediaProtocol') return { ...field, options: protocolOptions(values) }
      if (provider !== 'seedream' || field.id !== 'imageResolution') return field
      return { ...field, options: seedreamImageResolutions(values.imageModel).map((value) => ({ value })) }
    })
}

/** "openai-compatible" is offered only to keep it. */
function protocolOptions({ mediaProtocol }: ProviderFormValues): FieldOption[] {
  return [...new Set(['kie', 'openrouter', 'aipai', mediaProtocol] as const)].map((value) => ({
    value,
    labelKey: `settings.providers.protocols.${value}`,
  }))
}
