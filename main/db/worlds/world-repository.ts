/*
 * Gives the rest of the program one object for the work on worlds and passes its connection to
 * functions that are kept by subject. Most members just forward their arguments, some with a fixed
 * kind: scenes and props run through the same functions and differ by that word only. The members
 * are arrow functions in fields, so they keep their `this` when they are taken off the object and
 * passed around. Two members do more than forward: they join the saving of images and of texts
 * into one transaction. The subject functions open further transactions on the same connection,
 * which then become part of the outer one.
 */
import type { Database } from 'better-sqlite3'
import type { NewCharacter, NewSceneOrProp, WorldAssetSelection, WorldPatch } from '#schema/records/new-world-records'
import { canonicalImageRole } from '#schema/records/canonical-image-role'
import type {
  ArrivingWorldBundle,
  CharacterRecord,
  EarlierTexts,
  SceneRecord,
  WorldAssetImageVersion,
  WorldAssetKind,
} from '#schema/records/world'
import type { AccessibleWorkspaceIds } from '../workspace-scope'
import { storeEarlierTexts } from './asset-facts'
import { deleteWorldAssets, type WorldAssetDeletionSnapshot } from './world-asset-deletion'
import { restoreWorldAssets } from './world-asset-restore'
import { deleteWorldAsset, findWorldAssetDeletionTime, listWorldAssetNames } from './world-assets'
import { attachCharacterAsset, attachSceneOrPropAsset, keepReplacedImages, type NewAttachment, removeAssetRole } from './world-attachments'
import { type AssetBlobFacts, ensureAssetBlob, getAssetGenerationSource } from './world-blobs'
import { getTravellingWorld, getWorld, replaceWorldBundle } from './world-bundle'
import { createCharacter, listCharacters, requireCharacter, updateCharacter } from './world-characters'
import { type ResolveCreationWorkspace, WorldConnection } from './world-connection'
import {
  clearCurrentAssetImageVersion,
  type ImageVersionKey,
  keepAssetTexts,
  keepReplacedTexts,
  listAssetImageVersions,
  markAssetImageVersionCurrent,
  type NewImageVersion,
  recordAssetImageVersion,
  requireAssetImageVersion,
} from './world-image-versions'
import {
  archiveWorld,
  createWorld,
  findWorldStanding,
  getWorldRecordByDeletedState,
  listWorlds,
  type NewWorld,
  requireWorld,
  reviveWorld,
  updateWorld,
  worldIdForEntity,
} from './world-records'
import { listAssetRevisionSnapshots } from './world-revision-snapshots'
import { createSceneOrProp, listScenesOrProps, requireSceneOrProp, updateSceneOrProp } from './world-scenes-and-props'
import { attachWorldSharedAsset, listWorldSharedAssets, type NewSharedAsset } from './world-shared-assets'

/** All that other subsystems do with worlds. The operations live in files by subject and share one connection. */
export class WorldRepository {
  /**
   * Shared by the members below, and with it the cache of prepared statements and the workspace
   * scope.
   */
  readonly #connection: WorldConnection

  /**
   * The fields below are set up before this body runs. That works because they read the connection
   * when they are called, not when they are created.
   */
  constructor(db: Database, accessibleWorkspaceIds: AccessibleWorkspaceIds, resolveCreationWorkspace: ResolveCreationWorkspace) {
    this.#connection = new WorldConnection(db, accessibleWorkspaceIds, resolveCreationWorkspace)
  }

  listWorlds = () => listWorlds(this.#connection)
  getWorld = (worldId: string) => getWorld(this.#connection, worldId)
  getTravellingWorld = (worldId: string) => getTravellingWorld(this.#connection, worldId)
  /**
   * Null for an archived world, as for one that is not accessible.
   */
  getWorldRecord = (worldId: string) => getWorldRecordByDeletedState(this.#connection, worldId, false)
  /**
   * Finds archived worlds too, but still only in the accessible workspaces; `findWorldStanding` is
   * the one that looks beyond them.
   */
  getWorldRecordIncludingDeleted = (worldId: string) => getWorldRecordByDeletedState(this.#connection, worldId, true)
  requireWorld = (worldId: string) => requireWorld(this.#connection, worldId)
  createWorld = (input: NewWorld) => createWorld(this.#connection, input)
  /**
   * Raises the revision at each call, also when the patch changes nothing.
   */
  updateWorld = (worldId: string, patch: WorldPatch) => updateWorld(this.#connection, worldId, patch)
  archiveWorld = (worldId: string) => archiveWorld(this.#connection, worldId)
  findWorldStanding = (worldId: string) => findWorldStanding(this.#connection, worldId)
  /**
   * The name is written without a check for duplicates, so the caller has to choose one that is
   * free in the workspace.
   */
  reviveWorld = (worldId: string, name: string, status: string) => reviveWorld(this.#connection, worldId, name, status)
  worldIdForEntity = (kind: WorldAssetKind, entityId: string) => worldIdForEntity(this.#connection, kind, entityId)
  replaceWorldBundle = (bundle: ArrivingWorldBundle, creationWorkspaceId?: string) =>
    replaceWorldBundle(this.#connection, bundle, creationWorkspaceId)

  listCharacters = (worldId: string) => listCharacters(this.#connection, worldId)
  requireCharacter = (characterId: string) => requireCharacter(this.#connection, characterId)
  /**
   * Characters, scenes and props of a world share one set of names, so a name that a scene has is
   * refused here.
   */
  createCharacter = (worldId: string, input: NewCharacter) => createCharacter(this.#connection, worldId, input)
  /**
   * Unlike `updateWorld`, a patch that changes nothing after trimming leaves the revision as it
   * is.
   */
  updateCharacter = (characterId: string, patch: Partial<NewCharacter>) => updateCharacter(this.#connection, characterId, patch)
  /**
   * Frees the name for the other kinds as well. A second deletion of the same character is
   * accepted, an unknown id throws.
   */
  deleteCharacter = (entityId: string) => deleteWorldAsset(this.#connection, { kind: 'character', entityId })

  listScenes = (worldId: string) => listScenesOrProps(this.#connection, 'scene', worldId)
  requireScene = (sceneId: string) => requireSceneOrProp(this.#connection, 'scene', sceneId)
  createScene = (worldId: string, input: NewSceneOrProp) => createSceneOrProp(this.#connection, 'scene', worldId, input)
  /**
   * Fields that are left out stay. Null clears the description, but null for the metadata keeps
   * what is stored.
   */
  updateScene = (sceneId: string, patch: Partial<NewSceneOrProp>) => updateSceneOrProp(this.#connection, 'scene', sceneId, patch)
  deleteScene = (entityId: string) => deleteWorldAsset(this.#connection, { kind: 'scene', entityId })

  /**
   * The same functions as for scenes, with 'prop' in place of 'scene'; a change in one of them
   * affects both kinds.
   */
  listProps = (worldId: string) => listScenesOrProps(this.#connection, 'prop', worldId)
  requireProp = (propId: string) => requireSceneOrProp(this.#connection, 'prop', propId)
  createProp = (worldId: string, input: NewSceneOrProp) => createSceneOrProp(this.#connection, 'prop', worldId, input)
  updateProp = (propId: string, patch: Partial<NewSceneOrProp>) => updateSceneOrProp(this.#connection, 'prop', propId, patch)
  deleteProp = (entityId: string) => deleteWorldAsset(this.#connection, { kind: 'prop', entityId })

  deleteWorldAssets = (worldId: string, selections: readonly WorldAssetSelection[]) =>
    deleteWorldAssets(this.#connection, worldId, selections)
  listWorldAssetNames = (worldId: string) => listWorldAssetNames(this.#connection, worldId)
  findWorldAssetDeletionTime = (selection: WorldAssetSelection) => findWorldAssetDeletionTime(this.#connection, selection)
  restoreWorldAssets = (snapshot: WorldAssetDeletionSnapshot, restoredName?: string) =>
    restoreWorldAssets(this.#connection, snapshot, restoredName)

  attachCharacterAsset = (characterId: string, input: NewAttachment) => attachCharacterAsset(this.#connection, characterId, input)
  attachSceneAsset = (sceneId: string, input: NewAttachment) => attachSceneOrPropAsset(this.#connection, 'scene', sceneId, input)
  attachPropAsset = (propId: string, input: NewAttachment) => attachSceneOrPropAsset(this.#connection, 'prop', propId, input)
  removeCharacterAssetRole = (characterId: string, role: string) => removeAssetRole(this.#connection, 'character', characterId, role)
  removeSceneAssetRole = (sceneId: string, role: string) => removeAssetRole(this.#connection, 'scene', sceneId, role)
  removePropAssetRole = (propId: string, role: string) => removeAssetRole(this.#connection, 'prop', propId, role)
  listWorldSharedAssets = (worldId: string) => listWorldSharedAssets(this.#connection, worldId)
  /**
   * Belongs to the world as a whole, which is why no entity is named.
   */
  attachWorldSharedAsset = (worldId: string, input: NewSharedAsset) => attachWorldSharedAsset(this.#connection, worldId, input)

  /**
   * Has to come before an image version that uses the hash, or its foreign key fails. Facts that
   * are already known are not overwritten by a later call: a stored width of 640 stays when 1
   * arrives.
   */
  ensureAssetBlob = (blob: AssetBlobFacts) => ensureAssetBlob(this.#connection, blob)
  getAssetGenerationSource = (blobHash: string) => getAssetGenerationSource(this.#connection, blobHash)

  /**
   * Covers the entities of the whole world in one list, newest first; a caller that wants a single
   * entity has to filter it.
   */
  listAssetImageVersions = (worldId: string) => listAssetImageVersions(this.#connection, worldId)
  requireAssetImageVersion = (key: ImageVersionKey) => requireAssetImageVersion(this.#connection, key)
  /**
   * Makes the image the current one unless `isCurrent` is false, and returns the existing version
   * when the same image was recorded before.
   */
  recordAssetImageVersion = (input: NewImageVersion) => recordAssetImageVersion(this.#connection, input)
  /** Before an asset's texts or its main picture are replaced: both stay in its history as they are now. */
  keepAssetInHistory = (kind: WorldAssetKind, asset: CharacterRecord | SceneRecord, nextBlobHash: string) =>
    this.#connection.transaction(() => {
      // One transaction holds both steps, so a failure while the texts are saved also takes back
      // what was kept of the images. The role is that of the kind's main picture. The texts go
      // into the version that is current once the images are dealt with.
      keepReplacedImages(this.#connection, kind, asset, { blobHash: nextBlobHash, role: canonicalImageRole(kind) })
      keepAssetTexts(this.#connection, kind, asset)
    })
  /**
   * Needs the asset as it was and as it will be, since equal texts are not kept. Without `options`
   * the change counts as one not made by an agent.
   */
  keepReplacedTexts = (
    kind: WorldAssetKind,
    before: CharacterRecord | SceneRecord,
    after: CharacterRecord | SceneRecord,
    options?: { byAgent: boolean },
  ) =>
    this.#connection.transaction(() => {
      // The images come first, so the history that is then read for the texts already includes
      // whatever this step adds.
      keepReplacedImages(this.#connection, kind, before, { blobHash: '', role: canonicalImageRole(kind) })
      keepReplacedTexts(this.#connection, kind, before, after, options)
    })
  /**
   * Also the place where replaced texts go when an asset has no current picture that could carry
   * them.
   */
  storeEarlierTexts = (kind: WorldAssetKind, entityId: string, earlierTexts: EarlierTexts[]) =>
    storeEarlierTexts(this.#connection, kind, entityId, earlierTexts)
  /**
   * Only the id, the world, the kind and the entity of the given version are used, so a copy with
   * an outdated flag or outdated texts does no harm. The version that comes back is read anew.
   */
  markAssetImageVersionCurrent = (version: WorldAssetImageVersion) => markAssetImageVersionCurrent(this.#connection, version)
  /**
   * The versions themselves stay in the history, and one of them can be marked current again
   * later.
   */
  clearCurrentAssetImageVersion = (worldId: string, kind: WorldAssetKind, entityId: string) =>
    clearCurrentAssetImageVersion(this.#connection, worldId, kind, entityId)
  /**
   * Still lists the pins of a character after it has been deleted.
   */
  listAssetRevisionSnapshots = (worldId: string) => listAssetRevisionSnapshots(this.#connection, worldId)
}
