import type { JsonRecord } from '../record-reading'
import { createEntityId } from '../records/entity-id'
import type { ArrivingAttachment, ArrivingWorldBundle, WorldBundle } from '../records/world'
import type { IdMap } from './reference-rewriting'

/** The world as a new one that shares no id with the first. The caller names it anew. */
export function duplicateWorldBundle<Bundle extends ArrivingWorldBundle>(bundle: Bundle): Bundle {
  return duplicateWorldBundleWithMap(bundle).bundle
}

/** As `duplicateWorldBundle`, with the new id of each old one, for what refers to them. */
export function duplicateWorldBundleWithMap<Bundle extends ArrivingWorldBundle>(bundle: Bundle): { bundle: Bundle; replacements: IdMap } {
  const replacements = new Map<string, string>()
  const now = new Date().toISOString()
  const times = { createdAt: now, updatedAt: now }
  const renew = (id: string, prefix: string) => {
    const newId = createEntityId(prefix)
    replacements.set(id, newId)
    return newId
  }
  const renewed = (id: string) => replacements.get(id) ?? id
  const worldId = renew(bundle.world.id, 'world')
  const renewAll = <Item extends { id: string }>(items: readonly Item[], prefix: string) =>
    items.map((item) => ({ ...item, id: renew(item.id, prefix), worldId, ...times }))
  const renewAttachments = (attachments: readonly ArrivingAttachment[]) =>
    attachments.map((attachment) => ({
      ...attachment,
      id: renew(attachment.id, 'asset'),
      parentId: renewed(attachment.parentId),
      ...times,
    }))

  // Uploaded voices are shared assets, so those get their ids before the characters that speak with them.
  const sharedAssets = renewAll(bundle.sharedAssets, 'shared')
  const characters = renewAll(bundle.characters, 'character').map((character) => ({
    ...character,
    voiceProfile: renewVoice(character.voiceProfile, replacements),
  }))
  const scenes = renewAll(bundle.scenes, 'scene')
  const props = renewAll(bundle.props, 'prop')
  const copy: ArrivingWorldBundle = {
    world: { ...bundle.world, id: worldId, name: `${bundle.world.name} copy`, ...times },
    characters,
    characterAssets: renewAttachments(bundle.characterAssets),
    scenes,
    sceneAssets: renewAttachments(bundle.sceneAssets),
    props,
    propAssets: renewAttachments(bundle.propAssets),
    sharedAssets,
    assetImageVersions: (bundle.assetImageVersions ?? []).map((version) => ({
      ...version,
      id: renew(version.id, 'asset_version'),
      worldId,
      entityId: renewed(version.entityId),
    })),
    ...(bundle.revisionSnapshots && {
      revisionSnapshots: bundle.revisionSnapshots.map((snapshot) => ({ ...snapshot, entityId: renewed(snapshot.entityId) })),
    }),
  }
  return { bundle: copy as Bundle, replacements }
}

/** What the stored world has and the arriving one lacks stays; of a record that both have, the one that was changed later holds. */
export function mergeWorldBundles<Bundle extends ArrivingWorldBundle>(existing: WorldBundle, incoming: Bundle): Bundle {
  const merged: ArrivingWorldBundle = {
    world: {
      ...later(existing.world, incoming.world),
      createdAt: existing.world.createdAt,
      updatedAt: new Date().toISOString(),
      revision: Math.max(existing.world.revision, incoming.world.revision) + 1,
    },
    characters: mergeById(existing.characters, incoming.characters),
    characterAssets: mergeById(existing.characterAssets, incoming.characterAssets),
    scenes: mergeById(existing.scenes, incoming.scenes),
    sceneAssets: mergeById(existing.sceneAssets, incoming.sceneAssets),
    props: mergeById(existing.props, incoming.props),
    propAssets: mergeById(existing.propAssets, incoming.propAssets),
    sharedAssets: mergeById(existing.sharedAssets, incoming.sharedAssets),
    assetImageVersions: mergeById(existing.assetImageVersions, incoming.assetImageVersions ?? []),
    // The store never forgets its own.
    ...(incoming.revisionSnapshots && { revisionSnapshots: incoming.revisionSnapshots }),
  }
  return merged as Bundle
}

function renewVoice(voiceProfile: JsonRecord, ids: IdMap): JsonRecord {
  const newId = typeof voiceProfile.id === 'string' ? ids.get(voiceProfile.id) : undefined
  return newId === undefined ? voiceProfile : { ...voiceProfile, id: newId }
}

function mergeById<Item extends { id: string; updatedAt?: string }>(existing: readonly Item[], incoming: readonly Item[]): Item[] {
  const merged = new Map(existing.map((item) => [item.id, item]))
  for (const item of incoming) merged.set(item.id, later(merged.get(item.id) ?? item, item))
  return [...merged.values()]
}

/** The arriving one when nobody can tell. */
function later<Item extends { updatedAt?: string }>(stored: Item, arriving: Item): Item {
  return (stored.updatedAt ?? '') > (arriving.updatedAt ?? '') ? stored : arriving
}
