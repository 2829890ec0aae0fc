import {
  BYOK_CAPABILITIES,
  type ByokCapability,
  IMAGE_API_MODES,
  LOCAL_BYOK_PROVIDER_IDS,
  type LocalByokProviderId,
  MEDIA_PROTOCOLS,
  MEDIA_PROVIDER_IDS,
  ROUTABLE_PROVIDERS,
  TEXT_API_MODES,
} from '#schema/generation/own-key-providers'
import {
  type MediaModelListInput,
  PROVIDER_MODEL_FIELDS,
  type ProviderInput,
  type ProviderModelsUpdate,
  type TextModelListInput,
} from '#schema/generation/provider-settings'
import { toRecord } from '#schema/record-reading'
import { answer, type Handlers } from '../platform/bridge'
import { optionalOneOf, plainString, requireOneOf, requireRecord } from '../store/requests/argument-readers'
import type { ByokKeyStore } from './byok-key-store'
import { readNumberValue } from './provider-messages'
import { cleanString } from './provider-values'

export function byokRequests(keys: ByokKeyStore): Handlers<'byok'> {
  return {
    getProvider: answer(readProviderChoice, (provider, capability) => keys.getProviderSummary(provider, capability)),
    setProvider: answer(setProviderInput, (input) => keys.setProvider(input)),
    updateProviderModels: answer(
      (input) => [readModels(input)],
      (update) => keys.updateProviderModels(update),
    ),
    clearProvider: answer(readProviderChoice, (provider, capability) => keys.clearProvider(provider, capability)),
    testProvider: answer(readProviderChoice, (provider, capability) => keys.testProvider(provider, capability)),
    getRouting: () => keys.getRouting(),
    setRoute: answer(
      (capability, provider) => [requireByokCapability(capability), requireProviderId(provider)],
      (capability, provider) => keys.setRoute(capability, provider),
    ),
    listTextModels: answer(readTextModelListInput, (input) => keys.listTextModels(input)),
    listMediaModels: answer(readMediaModelListInput, (input) => keys.listMediaModels(input)),
  }
}

function readProviderChoice(provider: unknown, capability?: unknown): [LocalByokProviderId, ByokCapability | undefined] {
  return [requireProviderId(provider), optionalCapability(capability)]
}

function readModels(input: unknown): ProviderModelsUpdate {
  const given = toRecord(input)
  const update: ProviderModelsUpdate = { provider: requireProviderId(given.provider) }
  for (const field of PROVIDER_MODEL_FIELDS) update[field] = cleanString(given[field])
  return update
}

/** The store keeps only the fields that the provider has. */
function setProviderInput(value: unknown): [ProviderInput] {
  const given = requireRecord(value, 'BYOK provider input')
  const input: ProviderInput = {
    ...readModels(given),
    capability: optionalCapability(given.capability),
    mediaProtocol: optionalMediaProtocol(given.mediaProtocol),
    imageApiMode: optionalOneOf(IMAGE_API_MODES, given.imageApiMode, 'Unsupported image API mode.'),
    apiKey: plainString(given.apiKey, 'BYOK API key'),
    baseUrl: cleanString(given.baseUrl),
    maxOutputTokens: optionalNumber(given.maxOutputTokens),
    contextWindow: optionalNumber(given.contextWindow),
    apiMode: TEXT_API_MODES.find((mode) => mode === given.apiMode),
  }
  return [input]
}

function readTextModelListInput(value: unknown): [TextModelListInput] {
  const given = requireRecord(value, 'Text model list input')
  const provider = requireOneOf(ROUTABLE_PROVIDERS.text, requireProviderId(given.provider), 'Provider does not support text models.')
  return [{ provider, baseUrl: cleanString(given.baseUrl), apiKey: cleanString(given.apiKey) }]
}

function readMediaModelListInput(value: unknown): [MediaModelListInput] {
  const given = toRecord(value)
  const input = {
    capability: requireOneOf(['image', 'video'], given.capability, 'Invalid media capability.'),
    protocol: optionalMediaProtocol(given.protocol),
    provider: optionalOneOf(MEDIA_PROVIDER_IDS, given.provider, 'Invalid media provider.'),
    baseUrl: cleanString(given.baseUrl),
    apiKey: cleanString(given.apiKey),
    includeUnverified: given.includeUnverified === true,
  }
  return [input]
}

function requireProviderId(value: unknown): LocalByokProviderId {
  return requireOneOf(LOCAL_BYOK_PROVIDER_IDS, value, 'Unsupported BYOK provider.')
}

function requireByokCapability(value: unknown): ByokCapability {
  return requireOneOf(BYOK_CAPABILITIES, value, 'Unsupported BYOK capability.')
}

function optionalCapability(value: unknown): ByokCapability | undefined {
  return value === undefined || value === null ? undefined : requireByokCapability(value)
}

function optionalMediaProtocol(value: unknown) {
  return optionalOneOf(MEDIA_PROTOCOLS, value, 'Unsupported media protocol.')
}

function optionalNumber(value: unknown): number | undefined {
  if (value === undefined || value === null || value === '') return undefined
  const number = readNumberValue(typeof value === 'string' ? cleanString(value) : value)
  if (number === null) throw new Error('BYOK numeric option must be a finite number.')
  return number
}
