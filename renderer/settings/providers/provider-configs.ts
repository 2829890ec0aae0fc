import { SEEDREAM_IMAGE_MODEL_LITE, SEEDREAM_IMAGE_MODEL_PRO, seedreamImageResolutions } from '#schema/generation/image-models'
import type { ByokCapability, LocalByokProviderId } from '#schema/generation/own-key-providers'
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
const plain = (...ids: ProviderFieldConfig['id'][]): ProviderFieldConfig[] => ids.map((id) => ({ id }))

/** The fields of each provider's form, in their order. */
const providerConfigs: Record<LocalByokProviderId, readonly ProviderFieldConfig[]> = {
  gemini: [
    ...plain('apiKey', 'baseUrl'),
    {
      id: 'apiMode',
      options: labelled(
        ['native', 'openai-compatible'],
        ['settings.providers.fields.apiModeNative', 'settings.providers.fields.apiModeOpenAI'],
      ),
    },
    ...plain('textModel', 'maxOutputTokens'),
  ],
  openrouter: plain('baseUrl', 'apiKey', 'textModel', 'maxOutputTokens'),
  openai: [
    ...plain('apiKey', 'baseUrl'),
    { id: 'textModel', options: OPENAI_TEXT_MODEL_OPTIONS },
    ...plain('maxOutputTokens', 'imageModel', 'imageResolution'),
  ],
  seedream: [
    ...plain('apiKey', 'baseUrl'),
    {
      id: 'imageModel',
      options: labelled(
        [SEEDREAM_IMAGE_MODEL_LITE, SEEDREAM_IMAGE_MODEL_PRO],
        ['settings.providers.models.seedream5Lite', 'settings.providers.models.seedream5Pro'],
      ),
    },
    ...plain('imageResolution'),
  ],
  runway: plain('apiKey', 'baseUrl', 'videoModel', 'videoResolution'),
  volcengine: [
    ...plain('apiKey', 'baseUrl'),
    { id: 'videoModel', options: fixedVideoModelOptions('volcengine') },
    ...plain('videoResolution'),
  ],
  custom: plain('baseUrl', 'apiKey', 'textModel', 'maxOutputTokens'),
  kie: [
    ...plain('baseUrl', 'apiKey', 'mediaProtocol', 'imageModel', 'imageResolution'),
    { id: 'videoModel', options: fixedVideoModelOptions('kie') },
    ...plain('videoResolution'),
  ],
}

/** Fields that belong to one capability. */
const FIELD_CAPABILITY: Partial<Record<ProviderFieldConfig['id'], ByokCapability>> = {
  textModel: 'text',
  maxOutputTokens: 'text',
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
  return providerConfigs[provider]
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
