/*
 * Turns the untyped arguments of world requests into the typed values that the store takes, and
 * throws where one does not fit. The request readers first require a record and then mostly build
 * a new object from named fields, so keys they do not name are dropped. Creating and patching an
 * entity share one function for the optional facts: creation requires a name and fills some gaps
 * with null, while a patch keeps a field left out apart from one set to null. No state is kept
 * between calls.
 */
import type { NewAttachment, NewWorldSharedAsset } from '#bridge/local-store/worlds'
import { parseWorldStyle, type WorldStyleProfile } from '#schema/production/styles/world-style'
import type { JsonRecord } from '#schema/record-reading'
import type { NewCharacter, NewSceneOrProp, WorldAssetSelection, WorldPatch } from '#schema/records/new-world-records'
import { WORLD_ASSET_KINDS, type WorldAssetGenerationState, type WorldAssetKind } from '#schema/records/world'
import {
  optionalJsonObject,
  optionalNumber,
  optionalRequiredString,
  optionalString,
  requireNonEmptyArray,
  requireOneOf,
  requireRecord,
  requireString,
} from './argument-readers'

/**
 * Null is a gender that is not told. The reader below adds undefined for a request that does not
 * mention the gender.
 */
type Gender = 'male' | 'female' | null

/**
 * The accepted kinds come from the schema's list, but the message spells them out and has to be
 * kept in step with it.
 */
export function worldAssetEntityType(value: unknown): WorldAssetKind {
  return requireOneOf(WORLD_ASSET_KINDS, value, 'World asset kind must be character, scene, or prop.')
}

/** Scripts call a gender that they don't tell unknown. */
export function optionalCharacterGender(value: unknown): Gender | undefined {
  // Undefined and null are returned as they came, so that a patch can tell a gender left out from
  // one that is set to null.
  if (value === undefined || value === null || value === 'male' || value === 'female') return value
  // 'unknown' and null thus give the same result. The comparison is exact: 'Male' throws.
  if (value === 'unknown') return null
  throw new Error('Character gender must be male, female, or unknown.')
}

/** Deletion is a request of its own. */
export function optionalStatus(value: unknown): string | undefined {
  // Patches of worlds, characters, scenes and props pass through here, and so does the creation of
  // the latter three, so none of them can set 'deleted' through this field.
  const status = optionalRequiredString(value, 'Status')
  if (status === 'deleted') throw new Error('Status must not be deleted.')
  return status
}

export function createWorldInput(value: unknown) {
  const input = requireRecord(value, 'World input')
  // A workspace id that is read as null becomes undefined, so the receiver has one form of "not
  // named" to deal with.
  return {
    workspaceId: optionalString(input.workspaceId, 'Workspace id') ?? undefined,
    name: requireString(input.name, 'World name'),
    lore: optionalJsonObject(input.lore, 'World lore'),
    style: optionalJsonObject(input.style, 'World style'),
  }
}

export function updateWorldInput(value: unknown): WorldPatch {
  const patch = requireRecord(value, 'World patch')
  // The result has the same four keys whatever the patch names. A receiver has to look at the
  // values, not at whether a key is present.
  return {
    name: optionalRequiredString(patch.name, 'World name'),
    lore: optionalJsonObject(patch.lore, 'World lore'),
    style: optionalJsonObject(patch.style, 'World style'),
    status: optionalStatus(patch.status),
  }
}

export function createCharacterInput(value: unknown): NewCharacter {
  const input = requireRecord(value, 'Character input')
  const name = requireString(input.name, 'Character name')
  // The default applies to undefined alone: creation stores null for a sheet that was left out. A
  // patch skips this step, since null there would read as a wish to clear the sheet.
  const { primarySheetBlobHash = null, ...facts } = characterFacts(input)
  return { name, ...facts, primarySheetBlobHash }
}

export function updateCharacterInput(value: unknown): Partial<NewCharacter> {
  const patch = requireRecord(value, 'Character patch')
  return { name: optionalRequiredString(patch.name, 'Character name'), ...characterFacts(patch) }
}

/**
 * Leaves the name out because creation requires it and a patch does not. A field added here
 * reaches both.
 */
function characterFacts(input: JsonRecord): Omit<NewCharacter, 'name'> {
  return {
    gender: optionalCharacterGender(input.gender),
    dna: optionalJsonObject(input.dna, 'Character DNA'),
    primarySheetBlobHash: optionalString(input.primarySheetBlobHash, 'Primary sheet blob hash'),
    voiceProfile: optionalJsonObject(input.voiceProfile, 'Voice profile'),
    status: optionalStatus(input.status),
  }
}

/**
 * The kind ends up in the labels of error messages only, such as "Scene name". Scenes and props
 * pass the same checks and give the same shape.
 */
export const createSceneInput = (value: unknown) => newSceneOrProp(value, 'Scene')
export const createPropInput = (value: unknown) => newSceneOrProp(value, 'Prop')
export const updateSceneInput = (value: unknown) => sceneOrPropPatch(value, 'Scene')
export const updatePropInput = (value: unknown) => sceneOrPropPatch(value, 'Prop')

function newSceneOrProp(value: unknown, kind: 'Scene' | 'Prop'): NewSceneOrProp {
  const input = requireRecord(value, `${kind} input`)
  const name = requireString(input.name, `${kind} name`)
  const { description = null, ...facts } = sceneOrPropFacts(input, kind)
  return { name, description, ...facts }
}

function sceneOrPropPatch(value: unknown, kind: 'Scene' | 'Prop'): Partial<NewSceneOrProp> {
  const patch = requireRecord(value, `${kind} patch`)
  return { name: optionalRequiredString(patch.name, `${kind} name`), ...sceneOrPropFacts(patch, kind) }
}

function sceneOrPropFacts(input: JsonRecord, kind: 'Scene' | 'Prop'): Omit<NewSceneOrProp, 'name'> {
  return {
    description: optionalString(input.description, `${kind} description`),
    metadata: optionalJsonObject(input.metadata, `${kind} metadata`),
    status: optionalStatus(input.status),
  }
}

export function attachAssetInput(value: unknown): NewAttachment {
  const input = requireRecord(value, 'Asset input')
  // The fallbacks use ??, which replaces null and undefined but not 0, so a size that is read as 0
  // stays 0. An asset without a kind counts as 'image'.
  return {
    blobHash: requireString(input.blobHash, 'Blob hash'),
    previewUrl: optionalString(input.previewUrl, 'Asset preview url') ?? null,
    role: optionalString(input.role, 'Asset role') ?? null,
    label: optionalString(input.label, 'Asset label') ?? null,
    kind: optionalString(input.kind, 'Asset kind') ?? 'image',
    mimeType: optionalString(input.mimeType, 'Asset mime type') ?? null,
    sizeBytes: optionalNumber(input.sizeBytes, 'Asset size bytes') ?? null,
    width: optionalNumber(input.width, 'Asset width') ?? null,
    height: optionalNumber(input.height, 'Asset height') ?? null,
    durationSeconds: optionalNumber(input.durationSeconds, 'Asset duration seconds') ?? null,
    generationSource: optionalJsonObject(input.generationSource, 'Generation source'),
  }
}

export function characterAssetInput(value: unknown): NewAttachment & { role: string } {
  const asset = attachAssetInput(value)
  // The general reader has turned a missing role into null by now. Reading the role again makes it
  // mandatory and narrows its type to string.
  return { ...asset, role: requireString(asset.role, 'Asset role') }
}

export function worldSharedAssetInput(value: unknown): NewWorldSharedAsset {
  const { role: _role, ...asset } = attachAssetInput(value)
  // The kind is taken from the raw value, because the general reader has already put 'image' in
  // place of a missing one and the omission would go unnoticed.
  const { kind, styleProfileId } = requireRecord(value, 'Asset input')
  return {
    ...asset,
    kind: requireString(kind, 'Asset kind'),
    styleProfileId: optionalString(styleProfileId, 'Style profile id') ?? null,
  }
}

export function worldAssetSelections(value: unknown): WorldAssetSelection[] {
  const assets = requireNonEmptyArray(value, 'World asset batch deletion requires at least one asset.')
  // Order and duplicates are kept. One entry that does not fit throws, and with it the whole batch
  // is refused.
  return assets.map((asset) => {
    const { kind, entityId } = requireRecord(asset, 'World asset selection')
    return { kind: worldAssetEntityType(kind), entityId: requireString(entityId, 'World entity id') }
  })
}

export function worldStyleInput(value: unknown): WorldStyleProfile {
  const { id } = requireRecord(value, 'World style')
  // The parser takes a list of profiles, so the single style is wrapped in one. The result is
  // looked up by the id as it was sent: a profile that the parser leaves out, or returns under
  // another id, counts as missing.
  const style = parseWorldStyle({ profiles: [value] }).profiles.find((profile) => profile.id === id)
  if (!style) throw new Error('A World style needs an id and a name.')
  return style
}

export function deleteWorldAssetsInput(value: unknown): { worldId: string; assets: WorldAssetSelection[] } {
  const { worldId, assets } = requireRecord(value, 'World asset deletion')
  return { worldId: requireString(worldId, 'World id'), assets: worldAssetSelections(assets) }
}

/**
 * An updatedAt in the request is not carried over, as the result type leaves it out. State data
 * that is missing becomes an empty object.
 */
export function upsertWorldAssetGenerationStateInput(value: unknown): Omit<WorldAssetGenerationState, 'updatedAt'> {
  const input = requireRecord(value, 'World asset generation state')
  return {
    worldId: requireString(input.worldId, 'World id'),
    entityType: worldAssetEntityType(input.entityType),
    entityId: requireString(input.entityId, 'World entity id'),
    sourceProjectId: optionalString(input.sourceProjectId, 'Source project id') ?? null,
    sourceWindowId: optionalString(input.sourceWindowId, 'Source window id') ?? null,
    state: optionalJsonObject(input.state, 'World asset generation state data') ?? {},
  }
}
