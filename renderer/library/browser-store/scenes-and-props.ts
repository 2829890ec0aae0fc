/*
 * Creates and updates scenes and props, which share one record shape and differ only in the list
 * they are kept in. The calls run inside `changeWorld` or `changeAsset`, which find the bundle,
 * hand it over for changes in place and then store the whole state. The two helpers therefore
 * alter the bundle they are given and save nothing themselves.
 */
import { createId } from '#schema/canvas/create-id'
import type { NewSceneOrProp } from '#schema/records/new-world-records'
import type { SceneRecord, WorldBundle } from '#schema/records/world'
import type { ContentStore } from '../local-store'
import { requireFreeName } from './free-name'
import { now } from './timestamps'
import { allAssetsOf, changeAsset, changeWorld } from './world-state'

type SceneOrProp = 'scene' | 'prop'

export const scenesAndProps = {
  async createScene(worldId, input) {
    return changeWorld(worldId, (bundle) => addSceneOrProp(bundle, 'scene', input))
  },
  async createProp(worldId, input) {
    return changeWorld(worldId, (bundle) => addSceneOrProp(bundle, 'prop', input))
  },
  async updateScene(sceneId, patch) {
    return changeAsset('scene', sceneId, (asset, bundle) => reviseSceneOrProp(bundle, asset as SceneRecord, patch))
  },
  async updateProp(propId, patch) {
    return changeAsset('prop', propId, (asset, bundle) => reviseSceneOrProp(bundle, asset as SceneRecord, patch))
  },
} satisfies Partial<ContentStore>

export function addSceneOrProp(bundle: WorldBundle, kind: SceneOrProp, input: NewSceneOrProp): SceneRecord {
  const createdAt = now()
  const asset: SceneRecord = {
    id: createId(kind),
    worldId: bundle.world.id,
    name: requireFreeAssetName(bundle, input.name),
    description: input.description ?? null,
    metadata: input.metadata ?? {},
    revision: 1,
    status: input.status ?? 'draft',
    createdAt,
    updatedAt: createdAt,
  }
  // The plural of the kind is the name of the bundle's list: 'scene' gives `scenes`, 'prop' gives
  // `props`.
  bundle[`${kind}s`].push(asset)
  return asset
}

export function reviseSceneOrProp(bundle: WorldBundle, asset: SceneRecord, patch: Partial<NewSceneOrProp>): SceneRecord {
  const { name, description, metadata, status } = patch
  // The new values are worked out before any is assigned, so a refused name leaves the asset as it
  // was. An undefined description keeps the old one and null clears it, whereas metadata and
  // status keep theirs on both. Each call raises the revision, say from 3 to 4, even with an empty
  // patch.
  return Object.assign(asset, {
    name: name === undefined ? asset.name : requireFreeAssetName(bundle, name, asset.id),
    description: description === undefined ? asset.description : description,
    metadata: metadata ?? asset.metadata,
    status: status ?? asset.status,
    revision: asset.revision + 1,
    updatedAt: now(),
  })
}

/** Characters, scenes and props of a world share their names. Those of deleted ones are free. */
export function requireFreeAssetName(bundle: WorldBundle, name: string, excludedId?: string): string {
  const present = allAssetsOf(bundle).filter(({ status }) => status !== 'deleted')
  return requireFreeName('world_asset', present, name, excludedId)
}
