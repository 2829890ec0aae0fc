import type { GeneratedScriptAsset } from '#schema/production/generated-script'
import { isSingleCharacter } from '#schema/prompts/asset-name-search'
import type { WorldBundle } from '#schema/records/world'
import {
  getScriptAssetIdentityNames,
  getWorldEntitiesByScriptAssetKind,
  normalizeReferenceName,
  worldEntityExists,
} from '../script-state/asset-names'
import { getLinkedEntityId } from '../script-state/script-assets'

/** The entities of its world that a script may take over. Anything else in it becomes a new entity. */
export interface ScriptWorldReuseScope {
  /** The user pointed at them. */
  explicitEntityIds: ReadonlySet<string>
  /** The script that is being replaced was linked to them. */
  previousEntityIds: ReadonlySet<string>
  /** The story has their names. */
  sourceNamedEntityIds: ReadonlySet<string>
  allowedEntityIds: ReadonlySet<string>
  /** The one node that was prepared for an entity from the story's text. */
  preferredWindowIdByEntityId: ReadonlyMap<string, string>
}

const minimumAutomaticWorldMatchConfidence = 0.9

/** The entity that a newly generated asset is, if any. A name in the story alone is weak evidence. */
export function resolveGeneratedScriptWorldEntityId(
  { kind, name, worldMatch }: GeneratedScriptAsset,
  previousAsset: GeneratedScriptAsset | null | undefined,
  bundle: WorldBundle | null | undefined,
  scope: ScriptWorldReuseScope,
): string | null {
  if (!bundle) return null
  const previousId = getLinkedEntityId(previousAsset)
  const namesakeIds = findNamesakes(getWorldEntitiesByScriptAssetKind(bundle, kind), name).map(({ id }) => id)

  if (worldMatch && worldEntityExists(bundle, kind, worldMatch.entityId) && scope.allowedEntityIds.has(worldMatch.entityId)) {
    const { entityId, confidence } = worldMatch
    if (scope.explicitEntityIds.has(entityId) || entityId === previousId) return entityId
    const isSure = confidence >= minimumAutomaticWorldMatchConfidence && namesakeIds.includes(entityId)
    if (isSure && scope.sourceNamedEntityIds.has(entityId)) return entityId
  }
  if (worldEntityExists(bundle, kind, previousId) && scope.previousEntityIds.has(previousId)) return previousId
  const explicitId = namesakeIds.find((id) => scope.explicitEntityIds.has(id))
  if (explicitId || worldMatch || namesakeIds.length !== 1) return explicitId ?? null
  // A text can't be searched for 蓮, so the model wasn't told of him: it has his name from the story.
  return namesakeIds.find((id) => scope.sourceNamedEntityIds.has(id) || isSingleCharacter(name)) ?? null
}

export function resolveScriptAssetWorldCharacter(
  asset: GeneratedScriptAsset | null | undefined,
  bundle: WorldBundle | null | undefined,
  worldId: string | null | undefined,
): WorldBundle['characters'][number] | undefined {
  if (asset?.kind !== 'character' || !bundle || bundle.world.id !== worldId) return undefined
  const namesakes = findNamesakes(bundle.characters, asset.name)
  return bundle.characters.find(({ id }) => id === getLinkedEntityId(asset)) ?? (namesakes.length === 1 ? namesakes[0] : undefined)
}

/** An id is made of a place and the first few characters of a name. It counts only when no name tells otherwise. */
export function findPreviousScriptAsset(
  asset: GeneratedScriptAsset,
  previousAssets: readonly GeneratedScriptAsset[],
  generatedAssets: readonly GeneratedScriptAsset[],
): GeneratedScriptAsset | undefined {
  const ofSameId = previousAssets.find(({ id }) => id === asset.id)
  if (ofSameId && areNamesakes(asset, ofSameId)) return ofSameId
  const isFree = ofSameId && !generatedAssets.some((other) => areNamesakes(other, ofSameId))
  return previousAssets.find((other) => areNamesakes(asset, other)) ?? (isFree ? ofSameId : undefined)
}

function areNamesakes(one: GeneratedScriptAsset, other: GeneratedScriptAsset): boolean {
  return one.kind === other.kind && getScriptAssetIdentityNames(one).some((name) => getScriptAssetIdentityNames(other).includes(name))
}

function findNamesakes<Entity extends { name: string }>(entities: readonly Entity[], name: string): Entity[] {
  const form = normalizeReferenceName(name)
  return form ? entities.filter((entity) => normalizeReferenceName(entity.name) === form) : []
}
