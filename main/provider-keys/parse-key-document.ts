import { LIBRARY_TEST_STATUSES } from '#bridge/volcengine-assets'
import { isOfficialOpenRouterUrl } from '#schema/generation/media-api-address'
import {
  defaultProviderRouting,
  isLocalByokProviderId,
  isMediaProtocol,
  LOCAL_BYOK_PROVIDER_IDS,
  type LocalByokProviderId,
  OWN_KEY_PROVIDERS,
  type ProviderRouting,
  ROUTABLE_PROVIDERS,
} from '#schema/generation/own-key-providers'
import type { ProviderSource } from '#schema/generation/provider-settings'
import { isOneOf, isRecord, type JsonRecord, readEnum, toList, toRecord } from '#schema/record-reading'
import {
  type KeyDocument,
  kieProviderForCapability,
  MEDIA_SLOTS,
  type StoredAssetLibrary,
  type StoredProvider,
  storeVersion,
} from './key-document'
import { normalizeSettings } from './provider-settings-rules'
import { cleanString, legacyVolcengineProfileId, normalizeHttpUrl, normalizeLibraryPlace } from './provider-values'

const supportedStoreVersions: unknown[] = [1, 2, storeVersion]

/** A record without one of these is dropped. */
const REQUIRED_TEXTS: Partial<Record<StoredProvider['provider'], string[]>> = {
  kie: ['imageModel', 'imageResolution'],
  openai: ['imageModel', 'imageResolution'],
  gemini: ['textModel'],
  openrouter: ['textModel'],
}

/** In the present version. Null for anything that this version of the program doesn't know. */
export function parseKeyDocument(value: unknown): KeyDocument | null {
  if (!isRecord(value) || !supportedStoreVersions.includes(value.version) || !isRecord(value.providers)) return null
  const stored = value.providers
  const providers: KeyDocument['providers'] = { seedance: parseStoredLegacySeedanceProvider(stored.seedance) }
  for (const id of LOCAL_BYOK_PROVIDER_IDS)
    providers[id] = id === 'kie' ? parseStoredKieProvider(stored.kie) : parseStoredProvider(id, stored[id])
  for (const slot of Object.values(MEDIA_SLOTS).flatMap(({ image, video }) => [image, video])) {
    providers[slot] = stored[slot] === null ? null : parseStoredKieProvider(stored[slot])
  }
  const disabledProviders = [...new Set(toList(value.disabledProviders).filter(isLocalByokProviderId))]
  const document = { version: storeVersion, providers, disabledProviders, routing: parseProviderRouting(value.routing) }
  if (value.version === 1) raiseTextTokenLimits(document)
  if (value.version !== storeVersion) moveOpenRouterMedia(document)
  return document
}

function parseProviderRouting(value: unknown): ProviderRouting {
  return {
    text: readEnum(value, ROUTABLE_PROVIDERS.text, 'text') ?? defaultProviderRouting.text,
    image: readEnum(value, ROUTABLE_PROVIDERS.image, 'image') ?? defaultProviderRouting.image,
    video: readEnum(value, ROUTABLE_PROVIDERS.video, 'video') ?? defaultProviderRouting.video,
  }
}

function parseStoredProvider(provider: LocalByokProviderId, value: unknown): StoredProvider | undefined {
  const record = toRecord(value)
  const common = parseCommonFields(provider, record)
  if (!common || (provider === 'custom' && !(cleanString(record.baseUrl) && cleanString(record.textModel)))) return undefined
  const stored = { ...common, ...normalizeSettings(provider, record) }
  if (provider !== 'volcengine') return stored
  const profileId = cleanString(record.profileId) ?? legacyVolcengineProfileId(stored.encryptedApiKey)
  return { ...stored, profileId, assetLibrary: parseStoredVolcengineAssetLibrary(toRecord(record.assetLibrary), profileId) }
}

function parseStoredKieProvider(value: unknown): StoredProvider | undefined {
  const record = toRecord(value)
  const common = parseCommonFields('kie', record)
  if (!common) return undefined
  const imageApiMode = record.imageApiMode === 'openai-compatible' ? record.imageApiMode : 'kie'
  return {
    ...common,
    imageApiMode,
    mediaProtocol: isMediaProtocol(record.mediaProtocol) ? record.mediaProtocol : imageApiMode,
    imageModel: textOr(record.imageModel, ''),
    imageResolution: textOr(record.imageResolution, ''),
    ...parseKieVideoSettings(record),
  }
}

function parseStoredLegacySeedanceProvider(value: unknown): StoredProvider | undefined {
  const record = toRecord(value)
  const common = parseCommonFields('seedance', record)
  if (!common) return undefined
  const baseUrl = normalizeHttpUrl(record.baseUrl, OWN_KEY_PROVIDERS.kie.defaults.baseUrl, 'Legacy Seedance base URL')
  return { ...common, baseUrl, ...parseKieVideoSettings(record) }
}

function parseKieVideoSettings(record: JsonRecord) {
  const { videoModel, videoResolution } = OWN_KEY_PROVIDERS.kie.defaults
  return { videoModel: textOr(record.videoModel, videoModel), videoResolution: textOr(record.videoResolution, videoResolution) }
}

function parseCommonFields(provider: StoredProvider['provider'], record: JsonRecord): StoredProvider | undefined {
  const { encryptedApiKey, baseUrl, updatedAt } = record
  if (record.provider !== provider || REQUIRED_TEXTS[provider]?.some((field) => typeof record[field] !== 'string')) return undefined
  if (typeof encryptedApiKey !== 'string' || typeof baseUrl !== 'string' || typeof updatedAt !== 'string') return undefined
  return { provider, encryptedApiKey, baseUrl, updatedAt, source: parseSource(record.source) }
}

function parseSource(value: unknown): ProviderSource | null {
  const { kind, fileName } = toRecord(value)
  return kind === 'manual' || kind === 'env' ? { kind, fileName: cleanString(fileName) } : null
}

function parseStoredVolcengineAssetLibrary(record: JsonRecord, profileId: string): StoredAssetLibrary | undefined {
  const { encryptedAccessKeyId, encryptedSecretAccessKey, updatedAt, accessStatus } = record
  if (typeof encryptedAccessKeyId !== 'string' || typeof encryptedSecretAccessKey !== 'string' || typeof updatedAt !== 'string')
    return undefined
  return {
    scopeId: cleanString(record.scopeId) ?? profileId,
    encryptedAccessKeyId,
    encryptedSecretAccessKey,
    encryptedSessionToken: cleanString(record.encryptedSessionToken),
    ...normalizeLibraryPlace(record),
    groupId: cleanString(record.groupId),
    groupName: cleanString(record.groupName),
    accessStatus: isOneOf(LIBRARY_TEST_STATUSES, accessStatus) ? accessStatus : undefined,
    lastCheckedAt: cleanString(record.lastCheckedAt),
    updatedAt,
  }
}

/** The limits of the first version cut scripts off. */
function raiseTextTokenLimits({ providers }: KeyDocument) {
  for (const id of ['gemini', 'openrouter'] as const) {
    if (providers[id]) providers[id].maxOutputTokens = OWN_KEY_PROVIDERS[id].defaults.maxOutputTokens
  }
}

/** Earlier versions kept OpenRouter's images and videos under "kie". */
function moveOpenRouterMedia(document: KeyDocument) {
  for (const capability of ['image', 'video'] as const) {
    const record = kieProviderForCapability(document, capability)
    const slot = MEDIA_SLOTS.openrouter[capability]
    if (record?.mediaProtocol !== 'openrouter' || !isOfficialOpenRouterUrl(record.baseUrl) || document.providers[slot] !== undefined)
      continue
    document.providers[slot] = record
    document.providers[MEDIA_SLOTS.kie[capability]] = null
    if (document.routing[capability] === 'kie') document.routing[capability] = 'openrouter'
  }
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === 'string' ? value : fallback
}
