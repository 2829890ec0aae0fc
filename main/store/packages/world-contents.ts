/*
 * Turns a world into the JSON files of a package and back. Writing and reading both go through the
 * same table of file names and the same path function, so the two sides agree on where each part
 * lies. On the way in, the parts are gathered as unchecked values, pass through the filter for
 * outside addresses and are then parsed with the schema. The manifest is built separately from the
 * world's id and revision.
 */
import { z } from 'zod'
import { type ArrivingWorldBundle, type TravellingWorldBundle, WORLD_ASSET_KINDS, type WorldBundle } from '#schema/records/world'
import { withoutOutsideAddresses } from './outside-addresses'
import { parsePackageValue } from './package-manifest'
import type { StoredZip } from './stored-zip-reader'

/** The JSON files that hold the parts of a world. */
const FILE_NAMES = {
  world: 'world',
  characters: 'characters',
  characterAssets: 'character-assets',
  scenes: 'scenes',
  sceneAssets: 'scene-assets',
  props: 'props',
  propAssets: 'prop-assets',
  sharedAssets: 'shared-assets',
  assetImageVersions: 'asset-image-versions',
  revisionSnapshots: 'asset-revisions',
} satisfies Record<keyof TravellingWorldBundle, string>

/** Older packages lack them. */
const LATER_FILES: readonly string[] = [FILE_NAMES.assetImageVersions, FILE_NAMES.revisionSnapshots]

const text = z.string()
const object = z.record(text, z.unknown())
/**
 * A missing value and null both become null, while an empty string stays as it is.
 */
const optionalText = text.nullish().transform((value) => value ?? null)
const optionalObject = object.nullish().transform((value) => value ?? {})

/**
 * Zod objects drop keys that they do not name, so a new field of a record has to be added to these
 * shapes or it is lost on import.
 */
const record = { id: text.min(1), revision: z.int(), createdAt: text, updatedAt: text }
const asset = { ...record, worldId: text, name: text, status: text }
const sceneOrProp = z.object({ ...asset, description: optionalText, metadata: optionalObject })
const image = { ...record, label: optionalText, blobHash: text, generationSource: optionalObject }
const attachment = z.object({ ...image, parentId: text, role: optionalText })

/**
 * Two character fields are lenient: a gender other than the two listed reads as null instead of
 * failing the package, and an empty primary sheet hash becomes null too.
 */
const worldBundle = z.object({
  world: z.object({ ...record, name: text, status: text, lore: optionalObject, style: optionalObject }),
  characters: z.array(
    z.object({
      ...asset,
      gender: z.enum(['male', 'female']).nullable().catch(null),
      dna: optionalObject,
      primarySheetBlobHash: text.nullish().transform((value) => value || null),
      voiceProfile: optionalObject,
    }),
  ),
  characterAssets: z.array(attachment),
  scenes: z.array(sceneOrProp),
  sceneAssets: z.array(attachment),
  props: z.array(sceneOrProp),
  propAssets: z.array(attachment),
  sharedAssets: z.array(z.object({ ...image, worldId: text, kind: text, styleProfileId: optionalText })),
  assetImageVersions: z.array(
    z.object({
      id: text.min(1),
      worldId: text,
      entityKind: z.enum(WORLD_ASSET_KINDS),
      entityId: text,
      blobHash: text,
      source: z.enum(['generated', 'uploaded']),
      description: text.nullish(),
      basePrompt: text.nullish(),
      generationPrompt: text.nullish(),
      generationSource: optionalObject,
      isCurrent: z.boolean(),
      createdAt: text,
    }),
  ),
  revisionSnapshots: z.array(
    z.object({
      entityKind: z.enum(WORLD_ASSET_KINDS),
      entityId: text,
      entityRevision: z.int(),
      assetRole: text,
      blobHash: text,
      label: optionalText,
      createdAt: text,
    }),
  ),
})

export function worldManifest({ world }: WorldBundle): object {
  return {
    schemaVersion: 1,
    packageType: 'world',
    worldId: world.id,
    worldRevision: world.revision,
    createdAt: new Date().toISOString(),
  }
}

/**
 * The prefix has to bring its own slash: 'a/' gives 'a/data/world.json'.
 */
export function worldFiles(bundle: TravellingWorldBundle, prefix = ''): [path: string, value: unknown][] {
  return Object.entries(FILE_NAMES).map(([part, name]) => [filePath(prefix, name), bundle[part as keyof TravellingWorldBundle]])
}

export async function readWorldFiles(zip: StoredZip, prefix = ''): Promise<ArrivingWorldBundle> {
  const parts: Record<string, unknown> = {}
  for (const [part, name] of Object.entries(FILE_NAMES)) {
    const path = filePath(prefix, name)
    // Only the later files may be absent and then count as empty lists. Any other file is read
    // without asking whether it is there.
    parts[part] = LATER_FILES.includes(name) && !zip.has(path) ? [] : await zip.readJson(path)
  }
  return parsePackageValue(worldBundle, withoutOutsideAddresses(parts))
}

function filePath(prefix: string, name: string): string {
  return `${prefix}data/${name}.json`
}
