import { isRecord, readString, toList, toRecord, type JsonRecord } from '../../record-reading'
import {
  builtinDefaultStyleProfileId,
  builtinDefaultStyleProfileName,
  migrateLegacyPresetProfile,
  upgradeLegacyBuiltinDefaultProfile,
} from './legacy-style-presets'
import { builtinDefaultStylePreset } from './live-action-style-presets'

/** A world's visual styles. The default profile is absent only when there is no profile. */
export interface WorldStyle {
  defaultProfileId?: string
  profiles: WorldStyleProfile[]
}

export interface WorldStyleProfile {
  id: string
  name: string
  /** A catalogue preset whose present texts the profile holds. */
  preset?: string
  stylePrompt: string
  negativePrompt?: string
  /** Blob hashes of style reference images. */
  styleRefBlobs: string[]
  params?: JsonRecord
  createdAt?: string
  updatedAt?: string
}

/** A style that replaces the world's for one request. An empty text stays empty and doesn't take the preset's. */
export interface WorldStyleOverride {
  preset?: string
  stylePrompt?: string
  negativePrompt?: string
  /** Older names of the two texts. */
  prompt?: string
  styleNegativePrompt?: string
  styleRefBlobs?: string[]
  params?: JsonRecord
}

/** The profile made of the single style that worlds once had. */
export const legacyDefaultStyleProfileId = 'legacy-default'

/** Reads the style that a world stores. Its older presets are replaced on every reading, never in the store. */
export function parseWorldStyle(value: unknown): WorldStyle {
  const profiles = toList(toRecord(value).profiles)
    .flatMap((item) => parseProfile(item) ?? [])
    .map((profile) => migrateLegacyPresetProfile(upgradeLegacyBuiltinDefaultProfile(profile)))
  if (profiles.length === 0) profiles.push(parseLegacyStyle(value))

  const defaultProfileId = readString(value, 'defaultProfileId')
  const defaultProfile = profiles.find((profile) => profile.id === defaultProfileId) ?? profiles[0]
  return { defaultProfileId: defaultProfile?.id, profiles }
}

function parseProfile(value: unknown): WorldStyleProfile | undefined {
  const id = readString(value, 'id')
  const name = readString(value, 'name')
  if (id === undefined || name === undefined) return undefined
  const createdAt = readString(value, 'createdAt')
  const updatedAt = readString(value, 'updatedAt')
  return {
    id,
    name,
    ...readStyleFields(value, ['stylePrompt', 'prompt'], ['negativePrompt']),
    ...(createdAt && { createdAt }),
    ...(updatedAt && { updatedAt }),
  }
}

/** The form in which a world stores its style. The default profile's fields are repeated for older readers. */
export function serializeWorldStyle(style: WorldStyle): JsonRecord {
  const profiles = style.profiles.map(profileToJson)
  const defaultProfile = style.profiles.find((profile) => profile.id === style.defaultProfileId) ?? style.profiles[0]
  if (!defaultProfile) return { profiles, styleRefBlobs: [] }
  const { id, preset, stylePrompt, styleRefBlobs, params } = defaultProfile
  return {
    defaultProfileId: id,
    profiles,
    ...(preset && { preset }),
    stylePrompt,
    styleRefBlobs: [...styleRefBlobs],
    ...(params && { params }),
  }
}

function profileToJson(profile: WorldStyleProfile): JsonRecord {
  const { id, name, preset, stylePrompt, negativePrompt, styleRefBlobs, params, createdAt, updatedAt } = profile
  return {
    id,
    name,
    ...(preset && { preset }),
    stylePrompt,
    ...(negativePrompt && { negativePrompt }),
    styleRefBlobs: [...styleRefBlobs],
    ...(params && { params }),
    ...(createdAt && { createdAt }),
    ...(updatedAt && { updatedAt }),
  }
}

export function normalizeStyleOverride(value: unknown): WorldStyleOverride | undefined {
  if (!isRecord(value)) return undefined
  const preset = readString(value, 'preset')
  const texts = (['stylePrompt', 'negativePrompt', 'prompt', 'styleNegativePrompt'] as const).flatMap((key) =>
    typeof value[key] === 'string' ? [[key, value[key]]] : [],
  )
  const override: WorldStyleOverride = {
    ...(preset && { preset }),
    ...Object.fromEntries(texts),
    ...(Array.isArray(value.styleRefBlobs) && { styleRefBlobs: readBlobHashes(value.styleRefBlobs) }),
    ...(isRecord(value.params) && { params: value.params }),
  }
  return Object.keys(override).length > 0 ? override : undefined
}

/** Every profile's style reference images, each once. */
export function collectWorldStyleReferenceBlobHashes(value: unknown): string[] {
  return [...new Set(parseWorldStyle(value).profiles.flatMap((profile) => profile.styleRefBlobs))]
}

/** The style of a world that stores a single one, or none. */
function parseLegacyStyle(value: unknown): WorldStyleProfile {
  const fields = readStyleFields(value, ['stylePrompt', 'prompt', 'visual'], ['negativePrompt', 'styleNegativePrompt', 'negative'])
  // A negative prompt alone makes no style.
  if (fields.preset || fields.stylePrompt || fields.styleRefBlobs.length > 0 || fields.params) {
    return migrateLegacyPresetProfile({ id: legacyDefaultStyleProfileId, name: fields.preset ?? 'Default style', ...fields })
  }
  const { id: preset, stylePrompt, negativePrompt } = builtinDefaultStylePreset
  return { id: builtinDefaultStyleProfileId, name: builtinDefaultStyleProfileName, preset, stylePrompt, negativePrompt, styleRefBlobs: [] }
}

function readStyleFields(value: unknown, promptKeys: string[], negativeKeys: string[]): Omit<WorldStyleProfile, 'id' | 'name'> {
  const { styleRefBlobs, params } = toRecord(value)
  const preset = readString(value, 'preset')
  const negativePrompt = readString(value, ...negativeKeys)
  return {
    ...(preset && { preset }),
    stylePrompt: readString(value, ...promptKeys) ?? '',
    ...(negativePrompt && { negativePrompt }),
    styleRefBlobs: readBlobHashes(styleRefBlobs),
    ...(isRecord(params) && { params }),
  }
}

function readBlobHashes(value: unknown): string[] {
  return toList(value).filter((item) => typeof item === 'string' && item !== '') as string[]
}
