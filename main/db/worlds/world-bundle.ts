import { voiceSampleBlobHashes } from '#schema/production/voices/voice-profile'
import type { ArrivingWorldBundle, TravellingWorldBundle, WorldBundle } from '#schema/records/world'
import {
  collectBundleBlobHashes,
  latestCurrentImageVersionIds,
  validateAssetImageVersions,
  validateBundleMembership,
} from '#schema/worlds/world-bundle-contents'
import { insertAttachment, listAttachments } from './world-attachments'
import { ensureAssetBlob } from './world-blobs'
import { insertCharacter, listCharacters, overwriteCharacter } from './world-characters'
import type { WorldConnection } from './world-connection'
import { insertAssetImageVersion, listAssetImageVersions } from './world-image-versions'
import { getWorldRecordByDeletedState, insertWorld, overwriteWorld } from './world-records'
import { listAssetRevisionSnapshots, seedCurrentAssetRevisionSnapshots, storeArrivingRevisionSnapshots } from './world-revision-snapshots'
import { insertSceneOrProp, listScenesOrProps } from './world-scenes-and-props'
import { insertSharedAsset, listWorldSharedAssets } from './world-shared-assets'

export function getWorld(connection: WorldConnection, worldId: string): WorldBundle | null {
  const world = getWorldRecordByDeletedState(connection, worldId, false)
  if (!world) return null
  return {
    world,
    characters: listCharacters(connection, worldId),
    characterAssets: listAttachments(connection, 'character', worldId),
    scenes: listScenesOrProps(connection, 'scene', worldId),
    sceneAssets: listAttachments(connection, 'scene', worldId),
    props: listScenesOrProps(connection, 'prop', worldId),
    propAssets: listAttachments(connection, 'prop', worldId),
    sharedAssets: listWorldSharedAssets(connection, worldId),
    assetImageVersions: listAssetImageVersions(connection, worldId),
  }
}

/** For another device, account or place, where shots may have locked what the world showed before. */
export function getTravellingWorld(connection: WorldConnection, worldId: string): TravellingWorldBundle | null {
  const bundle = getWorld(connection, worldId)
  if (!bundle) return null
  const assetIds = new Set([...bundle.characters, ...bundle.scenes, ...bundle.props].map(({ id }) => id))
  const revisionSnapshots = listAssetRevisionSnapshots(connection, worldId).filter(({ entityId }) => assetIds.has(entityId))
  return { ...bundle, revisionSnapshots }
}

/**
 * Stores a whole world: a new one, or in place of all that the world of that id holds. An existing world keeps its
 * workspace, and a character that stays keeps what the media providers know about it.
 */
export function replaceWorldBundle(connection: WorldConnection, bundle: ArrivingWorldBundle, creationWorkspaceId?: string): WorldBundle {
  validateBundleMembership(bundle)
  validateAssetImageVersions(bundle)
  const worldId = bundle.world.id
  const existing = getWorldRecordByDeletedState(connection, worldId, true)
  const workspace = existing ? null : connection.resolveCreationWorkspace(creationWorkspaceId)
  connection.transaction(() => {
    ensureBundleBlobs(connection, bundle)
    let storedCharacterIds = new Set<string>()
    if (workspace) {
      insertWorld(connection, { ...bundle.world, workspaceId: workspace.id, ownerId: workspace.ownerId })
    } else {
      storedCharacterIds = clearWorldContent(connection, bundle)
      overwriteWorld(connection, bundle.world)
    }
    for (const character of bundle.characters) {
      // An id that is used up, or that belongs to another world, fails as an insert and undoes everything.
      if (storedCharacterIds.delete(character.id)) overwriteCharacter(connection, character)
      else insertCharacter(connection, character)
    }
    for (const attachment of bundle.characterAssets) {
      insertAttachment(connection, 'character', { ...attachment, role: attachment.role ?? 'reference' })
    }
    for (const scene of bundle.scenes) insertSceneOrProp(connection, 'scene', scene)
    for (const attachment of bundle.sceneAssets) insertAttachment(connection, 'scene', attachment)
    for (const prop of bundle.props) insertSceneOrProp(connection, 'prop', prop)
    for (const attachment of bundle.propAssets) insertAttachment(connection, 'prop', attachment)
    for (const asset of bundle.sharedAssets) insertSharedAsset(connection, asset)
    insertImageVersions(connection, bundle)
    storeArrivingRevisionSnapshots(connection, bundle)
    seedCurrentAssetRevisionSnapshots(connection, bundle)
  })
  const stored = getWorld(connection, worldId)
  if (!stored) throw new Error(`World ${worldId} could not be imported.`)
  return stored
}

/** A blob without a recorded generation source takes the first one that the bundle offers. */
function ensureBundleBlobs(connection: WorldConnection, bundle: ArrivingWorldBundle): void {
  // The recordings of built-in voices may reach the store after the first world that uses them.
  const voiceSamples = [
    ...bundle.characters.flatMap((character) => voiceSampleBlobHashes(character.voiceProfile)),
    ...(bundle.revisionSnapshots ?? []).flatMap(({ assetRole, blobHash }) => (assetRole === 'voice_profile' ? blobHash : [])),
  ]
  for (const blobHash of voiceSamples) ensureAssetBlob(connection, { blobHash, kind: 'audio' })
  for (const blobHash of collectBundleBlobHashes(bundle)) ensureAssetBlob(connection, { blobHash })
  const sourced = [
    ...bundle.characterAssets,
    ...bundle.sceneAssets,
    ...bundle.propAssets,
    ...bundle.sharedAssets,
    ...(bundle.assetImageVersions ?? []),
  ]
  for (const { blobHash, generationSource } of sourced) {
    if (generationSource) ensureAssetBlob(connection, { blobHash, generationSource })
  }
}

/** Removes all that the world holds except the characters that the bundle keeps, whose ids are returned. */
function clearWorldContent(connection: WorldConnection, bundle: ArrivingWorldBundle): Set<string> {
  const worldId = bundle.world.id
  for (const table of ['world_asset_generation_states', 'world_asset_image_versions', 'scenes', 'props', 'world_shared_assets']) {
    connection.prepare(`DELETE FROM ${table} WHERE world_id = @worldId`).run({ worldId })
  }
  connection
    .prepare('DELETE FROM character_assets WHERE character_id IN (SELECT id FROM characters WHERE world_id = @worldId)')
    .run({ worldId })
  connection
    .prepare('DELETE FROM characters WHERE world_id = @worldId AND id NOT IN (SELECT value FROM json_each(@keptIds))')
    .run({ worldId, keptIds: JSON.stringify(bundle.characters.map((character) => character.id)) })
  const kept = connection.prepare<{ id: string }>('SELECT id FROM characters WHERE world_id = @worldId').all({ worldId })
  return new Set(kept.map((character) => character.id))
}

function insertImageVersions(connection: WorldConnection, bundle: ArrivingWorldBundle): void {
  const versions = bundle.assetImageVersions ?? []
  const currentIds = latestCurrentImageVersionIds(versions)
  for (const version of versions) {
    // An upload is known to have no creative text; for a generated image a missing one isn't known.
    const missingText = version.source === 'uploaded' ? '' : null
    insertAssetImageVersion(connection, {
      ...version,
      description: version.description ?? missingText,
      basePrompt: version.basePrompt ?? missingText,
      generationPrompt: version.generationPrompt ?? null,
      generationSource: version.generationSource ?? {},
      isCurrent: currentIds.has(version.id),
    })
  }
}
