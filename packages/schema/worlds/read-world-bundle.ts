import { isBlobHash } from '../blob-hash'
import { isOneOf, isRecord, type JsonRecord } from '../record-reading'
import { type TravellingWorldBundle, WORLD_ASSET_KINDS, type WorldBundle } from '../records/world'
import { validateAssetImageVersions, validateBundleMembership } from './world-bundle-contents'

type Check = (value: unknown) => boolean
type Checks = Readonly<Record<string, Check>>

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

const SNAPSHOT: Checks = {
  entityKind: (value) => isOneOf(WORLD_ASSET_KINDS, value),
  entityId: id,
  entityRevision: Number.isInteger,
  assetRole: id,
  blobHash: isBlobHash,
  label: optionalText,
  createdAt: text,
}

/** Files of earlier versions don't tell what shots may have locked. */
export type WrittenWorldBundle = WorldBundle & Partial<TravellingWorldBundle>

/** The world of a file; undefined when it isn't whole, or when a part of it belongs to something else. */
export function readWorldBundle(value: unknown): WrittenWorldBundle | undefined {
  if (!isRecord(value)) return undefined
  const bundle = { assetImageVersions: [], ...value }
  if (!isWhole(bundle)) return undefined
  try {
    validateBundleMembership(bundle as unknown as WorldBundle)
    validateAssetImageVersions(bundle as unknown as WorldBundle)
  } catch {
    return undefined
  }
  return bundle as unknown as WrittenWorldBundle
}

function isWhole(bundle: JsonRecord): boolean {
  const fits = (value: unknown, checks: Checks) => isRecord(value) && Object.entries(checks).every(([key, check]) => check(value[key]))
  const allFit = (items: unknown, checks: Checks) => Array.isArray(items) && items.every((item) => fits(item, checks))
  const { revisionSnapshots = [] } = bundle
  const isEachFit = Object.entries(LISTS).every(([name, checks]) => allFit(bundle[name], checks))
  return fits(bundle.world, WORLD) && isEachFit && allFit(revisionSnapshots, SNAPSHOT)
}
