import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import { splitFormName } from '#schema/entity-names'
import type { GeneratedScript, GeneratedScriptAsset, GeneratedScriptMentionRef } from '#schema/production/generated-script'
import { setFields } from '#schema/production/set-fields'
import { resolveCharacterGender } from '#schema/production/voices/voice-choice'
import { findNonOverlappingAssetNames, holdsAssetName, normalizeMentionText } from '#schema/prompts/mentions/asset-name-search'
import { readString } from '#schema/record-reading'
import { WORLD_ASSET_KINDS, type WorldAssetKind, type WorldBundle } from '#schema/records/world'
import { listMentionableNames } from '#schema/scripts/mentions/mention-candidates'
import { getAllScriptAssets, getLinkedEntityId } from '../script-state/script-assets'
import { createEmptyScriptAsset } from './asset-edits'
import { mirrorWorldEntity } from './canonical-snapshot'

interface NamingText {
  text: string
  /** Absent where nothing can be mentioned. */
  mentionRefs?: GeneratedScriptMentionRef[] | undefined
}

/**
 * The storyboard with those of the World's assets that a new text of it names and that it lacks. Only its own are sent with its shots, and
 * keep their mentions when they are renamed.
 */
export function takeUpNamedAssets(script: GeneratedScript, { text, mentionRefs }: NamingText, world: WorldBundle | null) {
  if (!mentionRefs || !world) return { script, mentionRefs }
  const known = getAllScriptAssets(script)
  const knownIds = new Set(known.map(getLinkedEntityId))
  const missing = WORLD_ASSET_KINDS.flatMap((kind) =>
    listWorldEntities(world, kind).flatMap(({ id, name }) => (knownIds.has(id) ? [] : { kind, id, name })),
  )
  const names = known.flatMap(listMentionableNames)
  const written = findNonOverlappingAssetNames(text, [...names, ...missing.map(({ name }) => name)]).map(({ label }) => label)
  // Without an "@", only what would be taken for somebody or something of the storyboard: "Mara (in mourning)" for Mara.
  const isWritten = (name: string) => written.includes(name) && !names.includes(name) && names.some((own) => holdsAssetName(name, own))
  const isMarked = (id: string) => mentionRefs.some(({ source, entityId }) => source === 'world_asset' && entityId === id)
  const added = missing.flatMap(({ kind, id, name }) => (isMarked(id) || isWritten(name) ? (mirror(kind, id, world) ?? []) : []))
  if (added.length === 0) return { script, mentionRefs }
  const listOf = (kind: WorldAssetKind) => [...script[`${kind}s`], ...added.filter((asset) => asset.kind === kind)]
  const assetIdOf = ({ scriptAssetId, entityId }: GeneratedScriptMentionRef) =>
    scriptAssetId ?? added.find(({ promotedEntityId }) => promotedEntityId === entityId)?.id
  return {
    script: { ...script, characters: listOf('character'), scenes: listOf('scene'), props: listOf('prop') },
    mentionRefs: mentionRefs.map((ref) => setFields<GeneratedScriptMentionRef>({ ...ref, scriptAssetId: assetIdOf(ref) })),
  }
}

function mirror(kind: WorldAssetKind, entityId: string, world: WorldBundle): GeneratedScriptAsset | null {
  const name = listWorldEntities(world, kind).find(({ id }) => id === entityId)?.name ?? ''
  const persona = kind === 'character' ? tellPersona(entityId, world) : undefined
  const asset = setFields<GeneratedScriptAsset>({ ...createEmptyScriptAsset(kind), name, persona })
  return mirrorWorldEntity(asset, world, { entityId, confidence: 1, reason: 'Named in the storyboard.' })
}

/** "Tanaka (wife)" isn't Tanaka in another look. */
function tellPersona(entityId: string, { characters }: WorldBundle): string | undefined {
  const own = characters.find(({ id }) => id === entityId)
  const person = normalizeMentionText(splitFormName(own?.name ?? '')?.person)
  const usual = characters.find(({ name }) => normalizeMentionText(name) === person)
  const genders = new Set([own, usual].flatMap((one) => (one && resolveCharacterGender(one)) ?? []))
  return readString(own?.dna, 'persona') ?? (genders.size > 1 ? own?.name : undefined)
}
