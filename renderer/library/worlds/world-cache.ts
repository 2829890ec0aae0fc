/*
 * Keeps the cached world list and the cached world bundles in step with what the store has
 * returned. A record or bundle at hand is written straight into the cache, so that what reads it
 * changes without another request. Where there is no new value to write, the query is marked stale
 * instead and the library reads it again. A bundle goes under its detail key first, and its world
 * then passes on to the list.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { CharacterRecord, SceneRecord, WorldAssetKind, WorldBundle, WorldRecord, WorldSummary } from '#schema/records/world'
import { listNamedAfter } from '#schema/scripts/assets/character-forms'
import { getStoredWorld } from './stored-worlds'
import { worldQueryKeys } from './world-query-keys'

/** A world that the list didn't have goes to the front. */
function upsertWorldSummary(worlds: readonly WorldSummary[], world: WorldRecord): WorldSummary[] {
  // The list holds summaries, so the two fields that a summary lacks are taken off first.
  const { lore: _lore, style: _style, ...summary } = world
  if (!worlds.some(({ id }) => id === world.id)) return [summary, ...worlds]
  return worlds.map((listed) => (listed.id === world.id ? summary : listed))
}

export function showWorldRecord(cache: QueryClient, world: WorldRecord): void {
  // Without a cached list the update starts from an empty one, which leaves a list of this world
  // alone.
  cache.setQueryData<WorldSummary[]>(worldQueryKeys.list, (worlds = []) => upsertWorldSummary(worlds, world))
}

export function showWorldBundle(cache: QueryClient, bundle: WorldBundle): void {
  cache.setQueryData<WorldBundle | null>(worldQueryKeys.detail(bundle.world.id), bundle)
  showWorldRecord(cache, bundle.world)
}

export function hideWorlds(cache: QueryClient, worldIds: readonly string[]): void {
  cache.setQueryData<WorldSummary[]>(worldQueryKeys.list, (worlds = []) => worlds.filter(({ id }) => !worldIds.includes(id)))
  // Removed, not marked stale: a stale query that is still in use would ask the store for a world
  // that has just gone.
  for (const worldId of worldIds) cache.removeQueries({ queryKey: worldQueryKeys.detail(worldId), exact: true })
}

/** What follows the World's names reads them before the store has been asked again. */
export function showEntityName(cache: QueryClient, worldId: string, kind: WorldAssetKind, entityId: string, name: string): void {
  cache.setQueryData<WorldBundle | null>(worldQueryKeys.detail(worldId), (bundle) => {
    // The kind plus "s" is the bundle's key: "scene" reads `scenes`. Without a bundle the list is
    // empty, no former name is found and the cache stays as it was.
    const entities: readonly (CharacterRecord | SceneRecord)[] = bundle?.[`${kind}s`] ?? []
    const former = entities.find(({ id }) => id === entityId)?.name
    if (!bundle || former === undefined) return bundle
    const others = listNamedAfter<CharacterRecord | SceneRecord>(entities, { former, name }, [
      ...bundle.characters,
      ...bundle.scenes,
      ...bundle.props,
    ])
    // Maps ids to new names: the entity itself, then those named after it. Whatever isn't in the
    // map keeps its name below.
    const names = new Map([[entityId, name], ...others.map((other): [string, string] => [other.asset.id, other.name])])
    const rename = <Entity extends { id: string; name: string }>(entity: Entity) => ({
      ...entity,
      name: names.get(entity.id) ?? entity.name,
    })
    const { characters, scenes, props } = bundle
    return { ...bundle, characters: characters.map(rename), scenes: scenes.map(rename), props: props.map(rename) }
  })
}

/** Reads the world at once, so that who waits for it sees the latest images. */
export async function refreshCanonicalWorld(cache: QueryClient, worldId: string): Promise<void> {
  const bundle = await getStoredWorld(worldId)
  if (bundle) showWorldBundle(cache, bundle)
  else invalidateWorld(cache, worldId)
}

export function invalidateWorld(cache: QueryClient, worldId: string): void {
  void cache.invalidateQueries({ queryKey: worldQueryKeys.detail(worldId) })
}

export function invalidateDraftAssets(cache: QueryClient): void {
  void cache.invalidateQueries({ queryKey: worldQueryKeys.allDraftAssets })
}
