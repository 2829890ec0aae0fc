/*
 * Brings a world's folder on disk and the record of that world in the store into step.
 * Identification comes first: the manifest and the world file decide whether the folder belongs to
 * a stored world, one to restore, a copy that gets new ids, or a new one. A changed world file is
 * then either merged with the stored world or put in its place, and both ways end in one write to
 * the store after the media files are registered. Images follow, and last the folder is written
 * again from the store. The opened folder is a snapshot, so it is opened anew after steps that may
 * change it.
 */
import { join } from 'node:path'
import { toRecord } from '#schema/record-reading'
import type { TravellingWorldBundle, WorldBundle } from '#schema/records/world'
import { withImagesOfBoth } from '#schema/worlds/merged-images'
import { readWorldBundle, type WrittenWorldBundle } from '#schema/worlds/read-world-bundle'
import { withReplacedTexts } from '#schema/worlds/replaced-texts'
import { duplicateWorldBundleWithMap } from '#schema/worlds/world-bundle-copy'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import { workspaceFailure } from '../../store/folders/workspace-failure'
import { readWorldWithHistory } from '../../store/packages/world-import'
import { storeWorldBundle } from '../../store/worlds/world-bundles'
import {
  atomicWriteJson,
  holdsLockedMedia,
  isSameWorld,
  readJson,
  readWorldManifest,
  stableWorldFileBundle,
  worldFileName,
  type WorldManifest,
  worldManifestName,
} from '../formats'
import { assertArrived, awaitRest } from '../mirror/arrivals'
import { hashDocument, keepLosingVersion } from '../mirror/document-files'
import {
  createManifest,
  damagedFolderError,
  followEntityName,
  nameForAdoption,
  nameInFolder,
  rememberPlace,
  restoreManifest,
  settleName,
  takeFolderName,
} from '../mirror/entity-folders'
import { compareWithEntry, createTurnLimit, stampOf } from '../mirror/indexed-files'
import { registerStoredMedia } from '../mirror/media-files'
import { removeManifestCopies } from '../mirror/manifest-copies'
import type { AdoptedFolder, Adoption } from '../mirror/mirror-entity'
import {
  compareDocument,
  findCommonDocument,
  isKnownDocument,
  joinHistories,
  rememberAdopted,
  type SharedHistories,
  shareHistory,
} from '../mirror/shared-histories'
import { assertSafeWorkspacePath, lstatOrNull, pathExists } from '../paths'
import { setDamagedFileAside } from '../paths/safe-move'
import { holdsBlob, registerVerifiedFile } from '../recycle-bin'
import { type EntityFolder, entityIdentity } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { adoptWorldImages, listImageFiles } from './adopt-images'
import { findStandIns, redirectCanvases, withoutAssets } from './stand-ins'
import { openWorldFolder, type WorldFolder, writeWorldFolder } from './write-world'

const INVALID_DOCUMENT = 'Invalid World document; original files were retained.'

/** Finds, brings back or makes the folder's world. The folder wins where it has changed, and the store everywhere else. */
export async function adoptWorldDirectory(context: FolderContext, found: EntityFolder, adoption: Adoption): Promise<AdoptedFolder> {
  const { worlds } = context.store.repositories
  const known = context.baseline.get(found.directory)
  const { worldId, isNewToStore } = await identifyWorld(context, found)
  rememberPlace(context, found, worldId)
  const opened = await openWorldFolder(context, found, worldId)
  // A world that is new to the store skips this: identifyWorld has just stored its document or
  // created it, so there is nothing older to compare the file with.
  if (!isNewToStore && (opened.isEditedOutside || adoption.folderWins)) await adoptWorldFile(context, opened, adoption)
  // The world is required again here and on the next call instead of being held in a variable,
  // because adopting the file may have changed its stored name.
  if (!isNewToStore) takeFolderName(context, found, known, worlds.requireWorld(worldId), opened.manifest)
  // From here on the directory comes from `named`, not `found`, since following the name may have
  // moved the folder.
  const named = await followEntityName(context, found, worlds.requireWorld(worldId))

  const indexed = new Set(opened.manifest.assets.map(({ relativePath }) => relativePath))
  // Compares the images on disk with the manifest's index. With a.png and b.png on disk and a.png
  // indexed, b.png is unknown, and the recycle bin is asked before adoptWorldImages can take it
  // for a new image.
  const hasUnknownFiles = (await listImageFiles(named.directory, opened.manifest)).some(({ relativePath }) => !indexed.has(relativePath))
  if (hasUnknownFiles) await adoption.takeBackFromRecycleBin()
  const { assets, ...left } = await adoptWorldImages(context, await openWorldFolder(context, named, worldId), { isNewToStore })
  const folder = await openWorldFolder(context, named, worldId)
  if (isNewToStore) {
    await context.store.sync.rememberArrival('world', worldId)
    // Takes the document from the file as it lies in the folder now. Without a readable one there
    // is nothing to remember, and writeWorldFolder makes the file below.
    const document = readWorldBundle(await folder.file?.read())
    if (document) await rememberAdopted(context, folder, document)
  }
  if (isNewToStore || folder.histories.isTold) await shareHistory(context, folder)
  if (folder.histories.isShared) await removeManifestCopies(folder)
  // An image that was not read yet may be one that an asset seems to lack.
  const canWait = left.readOn ? () => true : createTurnLimit()
  // The assets come from adoptWorldImages, not from the manifest just opened, so what was learnt
  // about the images reaches the disk with this write.
  const isFinished = await writeWorldFolder(context, { ...folder, manifest: { ...folder.manifest, assets } }, canWait)
  // When the write did not finish, the answer carries a readOn that does no work of its own, which
  // still tells it apart from a finished one.
  return { directory: named.directory, ...left, ...(!isFinished && { readOn: async () => {} }) }
}

/** For a folder that the World has left. Answers the hashes of the pictures there that are of its assets. */
export async function adoptLeftWorld(
  context: FolderContext,
  left: EntityFolder & { id: string },
  histories: SharedHistories,
): Promise<Set<string>> {
  const opened = await openWorldFolder(context, left, left.id)
  // Joins the histories passed in with those of the folder left behind, so a document known from
  // either place counts as known and is not merged a second time.
  const folder = { ...opened, histories: joinHistories(opened.histories, histories) }
  const stored = context.store.repositories.worlds.getTravellingWorld(left.id)
  const bundle = readWorldBundle(await folder.file?.read())
  if (stored && bundle && !isKnownDocument(context, folder)) await adoptContinuedWorld(context, folder, bundle, stored)
  // `stored` was read before the merge above, so the set covers the pictures of both sides as they
  // were, whatever the merge kept.
  const shown = [bundle, stored].flatMap((world) => (world ? collectBundleBlobHashes(world) : []))
  // The world file itself also counts as the world's own, in the prefixed form that blob hashes
  // have: a file hash of ab12 becomes sha256:ab12. An unreadable file is not claimed.
  const own = bundle && folder.file ? [`sha256:${folder.file.hash}`] : []
  return new Set([...own, ...shown, ...folder.manifest.assets.map(({ blobHash }) => blobHash)])
}

/**
 * Tries the sources from the surest to the weakest: a manifest whose world is stored, a world the
 * store can restore, the document in the folder, and finally a new world. A manifest that is
 * unreadable, of another workspace or at odds with the baseline throws before anything is created.
 */
async function identifyWorld(context: FolderContext, folder: EntityFolder): Promise<{ worldId: string; isNewToStore: boolean }> {
  const { store } = context
  const { directory, scope } = folder
  const workspaceId = scope.workspace.id
  const known = context.baseline.get(directory)
  const knownId = known?.id
  // Has to precede the reading of the manifest, or a folder known by its id that has merely lost
  // its manifest would be reported as damaged.
  if (knownId !== undefined) await restoreManifest(context, folder, knownId)
  const found = await readWorldManifest(directory)
  if (knownId !== undefined && found?.worldId !== knownId) throw damagedFolderError(folder)
  if (!found && (await pathExists(join(directory, worldManifestName))))
    throw new Error('Invalid World manifest; original files were retained.')
  if (found && found.workspaceId !== workspaceId) {
    throw new Error(`Workspace World belongs to a different partition; original files were retained: ${directory}`)
  }
  if (found && store.repositories.worlds.getWorldRecord(found.worldId)) return { worldId: found.worldId, isNewToStore: false }

  const path = join(directory, worldFileName)
  const document = readWorldBundle(await readJson(path))
  // The directory is examined too, because a document without a manifest leaves no manifest file
  // whose times could be checked.
  const [file, filled] = await Promise.all([lstatOrNull(path), lstatOrNull(directory)])
  if (!document && file) {
    assertArrived(stampOf(file))
    throw new Error(INVALID_DOCUMENT)
  }
  // A cloud drive may bring the manifest last.
  if (document && !found && filled) assertArrived(stampOf(filled))
  // The copy of a world whose own folder is gone now.
  const isCopy = known !== undefined && knownId === undefined
  // A copy that lacks its manifest or a readable document gets no manifest here, and so ends as a
  // new world below instead of taking the id of the world it was copied from.
  const { manifest, bundle } =
    isCopy && found && document
      ? await separateCopy(directory, found, document)
      : { manifest: isCopy ? undefined : found, bundle: document }
  if (manifest) {
    const { worldId } = manifest
    if (bundle) assertIdentity(bundle, manifest)
    const name = nameForAdoption(context, folder, manifest.name, worldId)
    // A restored world is preferred to the document and reported as not new, so
    // adoptWorldDirectory can still compare the file with it.
    if (store.worldArchive.restoreExternallyDeletedWorld(worldId, workspaceId, name)) return { worldId, isNewToStore: false }
    if (bundle) {
      await storeBundle(context, { ...folder, manifest }, { ...bundle, world: { ...bundle.world, name } })
      return { worldId, isNewToStore: true }
    }
  }
  // Without a manifest nothing says whose the document is, but it may be all that is left of a world.
  if (bundle) await keepLosingVersion(path, bundle, 'folder')
  // Also reached with a valid manifest whose world cannot be restored and has no document. The
  // manifest written next then replaces the old one.
  const world = store.worlds.createWorld({ workspaceId, name: nameForAdoption(context, folder) })
  await atomicWriteJson(join(directory, worldManifestName), createManifest('world', world))
  return { worldId: world.id, isNewToStore: true }
}

/** Gives a copied folder ids of its own. Its manifest comes last: until then, the folder counts as a copy. */
async function separateCopy(directory: string, manifest: WorldManifest, document: WorldBundle) {
  const { bundle, replacements } = duplicateWorldBundleWithMap(document)
  // Puts the document's name back, whatever name the duplication gave the world.
  bundle.world.name = document.world.name
  // Moves each index entry to the new id of its asset and keeps its path and hash. With a map of a
  // to b, an entry for a becomes one for b, and an entry whose asset is not in the map is dropped.
  const assets = manifest.assets.flatMap((entry) => {
    const entityId = replacements.get(entry.entityId)
    return entityId === undefined ? [] : { ...entry, entityId }
  })
  const separated = { ...manifest, worldId: bundle.world.id, assets }
  await atomicWriteJson(join(directory, worldFileName), stableWorldFileBundle(bundle))
  await atomicWriteJson(join(directory, worldManifestName), separated)
  return { manifest: separated, bundle }
}

async function adoptWorldFile(context: FolderContext, folder: WorldFolder, { folderWins }: Pick<Adoption, 'folderWins'>): Promise<void> {
  const { file, manifest } = folder
  const stored = context.store.repositories.worlds.getTravellingWorld(manifest.worldId)
  if (!file || !stored) return
  const document = await file.read()
  const bundle = readWorldBundle(document)
  // Also for that of another world, whose manifest may be still to come.
  if (bundle?.world.id !== manifest.worldId) assertArrived(file)
  // The store holds all of it, and writes it again.
  if (!bundle) return setDamagedFileAside(join(folder.directory, worldFileName))
  assertIdentity(bundle, manifest)
  const relation = compareDocument(context, folder)
  // Hashes the parsed document as the studio would write it. A match with the hash of the file
  // means that the studio's own writing produced it, not an editor with another layout.
  const isByStudio = (await hashDocument(toRecord(document))) === file.hash
  // A cloud drive may bring another computer's file before what tells of it.
  const isUntold = !relation && folder.histories.mayBeShared && isByStudio
  if (isUntold && !folderWins) awaitRest(context, folder.directory)
  // Cloned before either path runs, because adoptEditedWorld changes the name in `bundle`, while
  // the history has to remember the document as the file had it.
  const theirs = structuredClone(bundle)
  // Merges when the file has a relation to the known history or may come from another computer.
  // Otherwise, and whenever the folder wins, the file replaces what is stored.
  if (!folderWins && (relation || isUntold)) await adoptContinuedWorld(context, folder, bundle, stored)
  else await adoptEditedWorld(context, folder, bundle, stored)
  // Both had the World before either told anything there.
  if (isByStudio && !folder.histories.isTold) {
    await rememberAdopted(context, folder, theirs)
    await shareHistory(context, folder)
  }
  const { hash, sizeBytes, modifiedAtMs, placedAtMs } = file
  // Set after the adoption, since adoptEditedWorld needs the former entry to tell whether the
  // store had moved on.
  context.writtenDocuments.set(entityIdentity('world', manifest.worldId), { hash, sizeBytes, modifiedAtMs, placedAtMs })
}

/** Another computer that shares the folder has gone on with the World, and this one perhaps, too. It has what both have made. */
async function adoptContinuedWorld(
  context: FolderContext,
  folder: WorldFolder,
  bundle: WrittenWorldBundle,
  stored: TravellingWorldBundle,
): Promise<void> {
  const theirs = structuredClone(bundle)
  // The stored world takes the name in the form the folder uses, so that a mere difference of form
  // does not look like a rename. If that name comes through the merge, the stored one is put back
  // below.
  const name = nameInFolder(context, folder, stored.world, bundle.world.name)
  const ours = stableWorldFileBundle({ ...stored, world: { ...stored.world, name } })
  // In the same order on both computers, so that they come to the same.
  const isLater = ours.world.updatedAt > bundle.world.updatedAt
  // The later side goes last: ours changed at 11:00 and the file at 10:00 gives [bundle, ours].
  const sides = isLater ? ([bundle, ours] as const) : ([ours, bundle] as const)
  const standIns = findStandIns(sides)
  const settle = (side: object) => toRecord(withoutAssets(side as WrittenWorldBundle, standIns))
  const common = await findCommonDocument(context, folder, toRecord(theirs))
  const united = context.deps.uniteWorlds(common && settle(common), settle(sides[0]), settle(sides[1])) as unknown as WrittenWorldBundle
  united.world.name = united.world.name === name ? stored.world.name : settleName(context, folder, united.world)
  const redirect = (arriving: WorldBundle) => {
    redirectCanvases(context.store, standIns)
    return arriving
  }
  // The redirect travels with the store write, so canvases and world change together. When the
  // merge brings nothing new, neither is touched, yet the file is still remembered.
  if (!isSameWorld(united, stored) || !holdsLockedMedia(stored, united)) await storeBundle(context, folder, united, redirect)
  await rememberAdopted(context, folder, theirs)
}

async function adoptEditedWorld(
  context: FolderContext,
  folder: WorldFolder,
  bundle: WrittenWorldBundle,
  stored: TravellingWorldBundle,
): Promise<void> {
  const { manifest, agreed } = folder
  bundle.world.name = settleName(context, folder, bundle.world)
  if (!isSameWorld(bundle, stored) || !holdsLockedMedia(stored, bundle)) {
    const ours = stableWorldFileBundle(stored)
    const written = context.writtenDocuments.get(entityIdentity('world', manifest.worldId))
    // After a restart there is only the time of the file, which another computer may have written.
    const isAheadOfFolder = written
      ? ![written.hash, written.storedAs].includes(await hashDocument(ours))
      : agreed !== undefined && lastChangeOf(stored) > agreed.modifiedAtMs
    if (isAheadOfFolder) await keepLosingVersion(join(folder.directory, worldFileName), ours, 'studio')
    await storeBundle(context, folder, bundle, (arriving) => withReplacedWork(context, arriving, isAheadOfFolder))
  }
}

/** Media that is found neither in the world's folder nor in the media store is left out. */
async function storeBundle(
  context: FolderContext,
  { directory, manifest }: Pick<WorldFolder, 'directory' | 'manifest'>,
  bundle: WorldBundle,
  settle = (arriving: WorldBundle) => arriving,
): Promise<void> {
  const { store } = context
  for (const entry of manifest.assets) {
    const { blobHash } = entry
    const filePath = join(directory, entry.relativePath)
    const onDisk = await compareWithEntry(directory, entry)
    // Nothing to register when the file is gone or the media store already has the blob.
    if (onDisk === 'missing' || store.blobs.getAssetFile(blobHash)) continue
    await assertSafeWorkspacePath(directory, filePath)
    if (await holdsBlob(filePath, blobHash)) await registerVerifiedFile(store, { blobHash, filePath }, manifest.workspaceId)
    // One that was edited is taken in as a new image afterwards.
    else if (onDisk === 'same')
      throw workspaceFailure(
        'WORKSPACE_BACKUP_INTEGRITY_FAILED',
        'World media failed integrity verification. Original files were retained.',
      )
  }
  await registerStoredMedia(context, collectBundleBlobHashes(bundle), manifest.workspaceId)
  // `settle` runs inside the write and before the bundle is stored, which lets withReplacedWork
  // read the version that is about to be replaced.
  store.write(() => storeWorldBundle(store, settle(bundle), manifest.workspaceId, 'folder'))
}

/** What the file of a world replaces in it stays in the histories of its assets. Texts that another studio wrote later are no loss. */
function withReplacedWork({ store }: FolderContext, arriving: WorldBundle, isAheadOfFolder: boolean): WorldBundle {
  const stored = readWorldWithHistory(store, arriving.world.id)
  if (!stored) return arriving
  const written = new Map([...arriving.characters, ...arriving.scenes, ...arriving.props].map(({ id, updatedAt }) => [id, updatedAt]))
  // A stored asset changed at 12:00 against 11:00 in the file counts as replaced work. One changed
  // at 10:00 does not, unless the studio was ahead of the folder.
  const isReplaced = ({ id, updatedAt }: { id: string; updatedAt: string }) => isAheadOfFolder || updatedAt >= (written.get(id) ?? '')
  const { characters, scenes, props } = stored
  const replaced = {
    ...stored,
    ...{ characters: characters.filter(isReplaced), scenes: scenes.filter(isReplaced), props: props.filter(isReplaced) },
  }
  return withReplacedTexts(withImagesOfBoth(arriving, stored), replaced)
}

function assertIdentity({ world }: WorldBundle, { worldId, workspaceId }: WorldManifest): void {
  if (world.id !== worldId || world.workspaceId !== workspaceId) throw new Error('World document identity does not match its scope.')
}

/**
 * Takes the newest `updatedAt` of the world and its lists, leaving out the image versions. Times
 * of 200, 350 and 100 give 350. Whatever else WorldBundle holds is treated as a list of records
 * with that field.
 */
function lastChangeOf({ world, assetImageVersions: _versions, ...lists }: WorldBundle): number {
  return [world, ...Object.values(lists).flat()].reduce((latest, { updatedAt }) => Math.max(latest, Date.parse(updatedAt)), 0)
}
