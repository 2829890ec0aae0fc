import { isBlobHash } from '../blob-hash'
import { isOneOf, isRecord, type JsonRecord } from '../record-reading'
import { WORLD_ASSET_KINDS, type WorldBundle } from '../records/world'
import { validateAssetImageVersions, validateBundleMembership } from './world-bundle-contents'

type Check = (value: unknown) => boolean
type Checks = Readonly<Record<string, Check>>

interface Field {
  path: string
  value: unknown
  check: Check
}

const text: Check = (value) => typeof value === 'string'
const id: Check = (value) => typeof value === 'string' && value !== ''
const optionalText: Check = (value) => value === undefined || value === null || typeof value === 'string'

const record: Checks = { id, revision: Number.isInteger, createdAt: text, updatedAt: text }
const asset: Checks = { ...record, worldId: id, name: id, status: text }
const image: Checks = { ...record, blobHash: isBlobHash, label: optionalText, previewUrl: optionalText, generationSource: isRecord }
const attachment: Checks = { ...image, parentId: id, role: optionalText }
const sceneOrProp: Checks = { ...asset, description: optionalText, metadata: isRecord }

const WORLD: Checks = { ...record, workspaceId: id, name: id, status: text, lore: isRecord, style: isRecord }
const LISTS: Record<Exclude<keyof WorldBundle, 'world'>, Checks> = {
  characters: { ...asset, dna: isRecord, voiceProfile: isRecord, primarySheetBlobHash: optionalText },
  characterAssets: attachment,
  scenes: sceneOrProp,
  sceneAssets: attachment,
  props: sceneOrProp,
  propAssets: attachment,
  sharedAssets: { ...image, worldId: id, kind: text, styleProfileId: optionalText },
  assetImageVersions: {
    id,
    worldId: id,
    entityKind: (value) => isOneOf(WORLD_ASSET_KINDS, value),
    entityId: id,
    blobHash: isBlobHash,
    source: (value) => isOneOf(['generated', 'uploaded'], value),
    description: optionalText,
    basePrompt: optionalText,
    generationPrompt: optionalText,
    generationSource: isRecord,
    createdAt: text,
  },
}

/** The world of a package; undefined when it isn't whole, or when a part of it belongs to something else. */
export function readWorldBundle(value: unknown): WorldBundle | undefined {
  if (!isRecord(value)) return undefined
  const bundle = { assetImageVersions: [], ...value }
  if (listFields(bundle).some(({ value: field, check }) => !check(field))) return undefined
  try {
    validateBundleMembership(bundle as unknown as WorldBundle)
    validateAssetImageVersions(bundle as unknown as WorldBundle)
  } catch {
    return undefined
  }
  return bundle as unknown as WorldBundle
}

/** The path of the first field that holds something of another type, such as "world.revision". Absent ones don't count. */
export function findMistypedWorldField(bundle: JsonRecord): string | undefined {
  return listFields(bundle).find(({ value, check }) => value !== undefined && !check(value))?.path
}

function listFields(bundle: JsonRecord): Field[] {
  const fieldsOf = (path: string, value: unknown, checks: Checks): Field[] =>
    isRecord(value)
      ? Object.entries(checks).map(([key, check]) => ({ path: `${path}.${key}`, value: value[key], check }))
      : [{ path, value, check: isRecord }]
  const lists = Object.entries(LISTS).flatMap(([name, checks]): Field[] => {
    const items = bundle[name]
    return Array.isArray(items)
      ? items.flatMap((item, index) => fieldsOf(`${name}.${index}`, item, checks))
      : [{ path: name, value: items, check: Array.isArray }]
  })
  return [...fieldsOf('world', bundle.world, WORLD), ...lists]
}
