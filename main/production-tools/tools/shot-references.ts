import { readRevisionRef } from '#schema/production/reference-policy'
import { isRecord, type JsonRecord, toList, toRecord } from '#schema/record-reading'
import type { WorldAssetKind } from '#schema/records/world'
import { listWorldEntities } from '#schema/canvas/world-assets/canonical-data'
import type { LocalStore } from '../../store'
import { findProject, showOf } from '../lookups'

interface ShotReferences {
  sceneId?: string | null
  referencePolicy?: JsonRecord
}

/**
 * The references of a shot as they are stored; a bare id will do. One that the film's World doesn't have is refused: the clip
 * would be paid for without that asset's picture.
 */
export function readShotReferences<Fields extends ShotReferences>(store: LocalStore, episodeId: string, fields: Fields): Fields {
  const { sceneId, referencePolicy: policy } = fields
  const demand = knownAssets(store, episodeId)
  if (sceneId) demand('scene', sceneId)
  if (!policy) return fields
  const read = (kind: WorldAssetKind) => (item: unknown) => {
    const reference = readRevisionRef(typeof item === 'string' ? { id: item } : item)
    demand(kind, reference?.id ?? JSON.stringify(item))
    return isRecord(item) ? item : { ...reference }
  }
  const { characterRefs, propRefs, sceneRef } = policy
  const referencePolicy = {
    ...policy,
    ...(characterRefs !== undefined && { characterRefs: toList(characterRefs).map(read('character')) }),
    ...(propRefs !== undefined && { propRefs: toList(propRefs).map(read('prop')) }),
    ...(Boolean(sceneRef) && { sceneRef: read('scene')(sceneRef) }),
  }
  return { ...fields, referencePolicy }
}

/** Of the film's World, else, while it has none, of all of them. */
function knownAssets(store: LocalStore, episodeId: string) {
  const episode = store.production.getEpisode(episodeId)?.episode
  const worldId = showOf(store, episode)?.worldId ?? findProject(store, episode?.projectId)?.activeWorldId
  const worldIds = worldId ? [worldId] : store.worlds.listWorlds().map(({ id }) => id)
  const bundles = worldIds.flatMap((id) => store.worlds.getWorld(id) ?? [])
  return (kind: WorldAssetKind, id: string) => {
    const assets = bundles.flatMap((bundle) => listWorldEntities(bundle, kind))
    if (assets.some((asset) => asset.id === id)) return
    const offered = assets.slice(0, 50).map((asset) => `${asset.name} (${asset.id})`)
    throw new Error(`The film's World has no ${kind} with the id ${id}. It has: ${offered.join(', ') || `no ${kind}s yet`}.`)
  }
}

/** The references among the values that the modules of a shot's plan contribute. */
export const readContributedReferences = <Contribution extends { values: JsonRecord }>(
  store: LocalStore,
  episodeId: string,
  contributions: Contribution[],
): Contribution[] =>
  contributions.map((contribution) => {
    const { referencePolicy } = contribution.values
    if (referencePolicy === undefined) return contribution
    return {
      ...contribution,
      values: { ...contribution.values, ...readShotReferences(store, episodeId, { referencePolicy: toRecord(referencePolicy) }) },
    }
  })
