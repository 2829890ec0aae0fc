import { createId } from '#schema/canvas/create-id'
import { createUniqueCopyName, createUniqueNumberedEntityName } from '#schema/copy-names'
import type { WorldBundle } from '#schema/records/world'
import { now } from './timestamps'
import { allAssetsOf } from './world-state'

/** Old ids and their new ones. */
export type IdMap = ReadonlyMap<string, string>

type NamedItems = readonly { id: string; name: string }[]

/** The world as a new one that shares no id with the first. The ids are for what else refers to it. */
export function duplicateBrowserWorldBundle(bundle: WorldBundle, worlds: NamedItems = []): { bundle: WorldBundle; ids: IdMap } {
  const { world, characters, scenes, props, sharedAssets, assetImageVersions } = bundle
  const attachments = [...bundle.characterAssets, ...bundle.sceneAssets, ...bundle.propAssets]
  const records = { world: [world], character: characters, scene: scenes, prop: props, asset: attachments, shared: sharedAssets }
  const ids = new Map(
    Object.entries({ ...records, asset_version: assetImageVersions }).flatMap(([kind, items]) =>
      items.map(({ id }) => [id, createId(kind)] as const),
    ),
  )
  const copy = renewReferences(bundle, ids)
  const times = { createdAt: now(), updatedAt: now() }
  const renewed = [copy.world, ...allAssetsOf(copy), ...copy.characterAssets, ...copy.sceneAssets, ...copy.propAssets, ...copy.sharedAssets]
  for (const record of renewed) Object.assign(record, times)
  copy.world.name = createUniqueCopyName(world.name, worlds)
  return { bundle: copy, ids }
}

/** The value with the new ids, where a text is one, and in the addresses and mentions of what has one. */
export function renewReferences<Value>(value: Value, ids: IdMap): Value {
  const renew = (text: string) => {
    const id = ids.get(text)
    if (id !== undefined || !/^(tovan:\/\/|world-entity:)/.test(text)) return id ?? text
    return [...ids].reduce((address, [oldId, newId]) => address.replaceAll(oldId, newId), text)
  }
  return JSON.parse(JSON.stringify(value), (_key, item: unknown) => (typeof item === 'string' ? renew(item) : item)) as Value
}

/** What the stored world has and the arriving one lacks stays; where both have a record, the arriving one holds. */
export function mergeBrowserWorldBundles(existing: WorldBundle, incoming: WorldBundle): WorldBundle {
  const merged: WorldBundle = {
    world: {
      ...incoming.world,
      createdAt: existing.world.createdAt,
      updatedAt: now(),
      revision: Math.max(existing.world.revision, incoming.world.revision) + 1,
    },
    characters: mergeBrowserRecordsById(existing.characters, incoming.characters),
    characterAssets: mergeBrowserRecordsById(existing.characterAssets, incoming.characterAssets),
    scenes: mergeBrowserRecordsById(existing.scenes, incoming.scenes),
    sceneAssets: mergeBrowserRecordsById(existing.sceneAssets, incoming.sceneAssets),
    props: mergeBrowserRecordsById(existing.props, incoming.props),
    propAssets: mergeBrowserRecordsById(existing.propAssets, incoming.propAssets),
    sharedAssets: mergeBrowserRecordsById(existing.sharedAssets, incoming.sharedAssets),
    assetImageVersions: mergeBrowserRecordsById(existing.assetImageVersions, incoming.assetImageVersions),
  }
  // Both sides may have given a name to something new. The ones that users know stay.
  const present = allAssetsOf(merged).filter(({ status }) => status !== 'deleted')
  const known = new Set(allAssetsOf(existing).map(({ id }) => id))
  for (const asset of present) if (!known.has(asset.id)) asset.name = createUniqueNumberedEntityName(asset.name, present, asset.id)
  // Likewise for the image that stands for an asset: the last one does.
  const settled = new Set<string>()
  for (const version of merged.assetImageVersions.toReversed()) {
    version.isCurrent &&= !settled.has(version.entityId)
    if (version.isCurrent) settled.add(version.entityId)
  }
  return merged
}

function mergeBrowserRecordsById<Item extends { id: string }>(existing: readonly Item[], incoming: readonly Item[]): Item[] {
  return [...new Map([...existing, ...incoming].map((item) => [item.id, item])).values()]
}
