/*
 * Brings one world's folder into line with the store: its image files, its world document and the
 * manifest that indexes them. Control runs from reconcileWorldFromStore through openWorldFolder,
 * which decides whether the document was edited outside, to writeWorldFolder, which settles the
 * files already indexed, exports images that have none, and then writes the document and the
 * manifest. The deletions map is shared along the way: a deletion that travels with its file is
 * struck off, and the rest are recorded afterwards. An edited document is left alone, while images
 * and manifest are still written.
 */
import { dirname, extname, join } from 'node:path'
import type { DraftAsset } from '#schema/records/draft-asset'
import { readWorldBundle, type WrittenWorldBundle } from '#schema/worlds/read-world-bundle'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import {
  atomicWriteJson,
  cleanEntityName,
  holdsLockedMedia,
  isSameWorld,
  mappedTitleIsUnchanged,
  readWorldManifest,
  stableWorldFileBundle,
  type WorldAsset,
  worldAssetDirectoryNames,
  worldFileName,
  type WorldManifest,
  worldManifestName,
} from '../formats'
import { type DocumentFile, hashDocument, inspectDocumentFile, writeDocumentFile } from '../mirror/document-files'
import {
  damagedFolderError,
  followEntityName,
  nameInFolder,
  provideEntityFolder,
  restoreManifest,
  takeNewerFolderName,
  withName,
} from '../mirror/entity-folders'
import { unlessHeld } from '../mirror/held-files'
import { compareWithEntry, createReservations, type FileStamp, hasStamp, readStamp } from '../mirror/indexed-files'
import { followTitle, materializeMediaFile, mediaExtension, recycleFile, retireMediaFile } from '../mirror/media-files'
import { withOwnStamps, withSharedStamps } from '../mirror/own-stamps'
import { createNameChooser, writeNewFiles } from '../mirror/new-files'
import { compareDocument, readHistories, rememberWritten, type SharedDocument } from '../mirror/shared-histories'
import { assertSafeWorkspacePath, ensureSafeWorkspaceDirectory, manifestPath } from '../paths'
import { findUnrecordedDeletions, recordAssetDeletion, type WorldAssetTrashSnapshot, type WorldDraftTrashSnapshot } from '../recycle-bin'
import { type EntityFolder, entityIdentity } from '../scanning/capture'
import type { FolderContext } from '../service/folder-context'
import { takeReturnedAssets } from './returned-assets'
import { findStandIns } from './stand-ins'
import { imageFolderName, imageKey, imageTitle, listWorldImages, type WorldImage } from './world-images'

type AssetDeletions = Awaited<ReturnType<typeof findUnrecordedDeletions>>

export interface WorldFolder extends EntityFolder, SharedDocument {
  /**
   * Its assets have passed through withOwnStamps, so code that needs the entries as they stand on
   * disk reads the manifest again.
   */
  manifest: WorldManifest
  /** The file as it was when the store and the folder last agreed on it. */
  agreed: FileStamp | undefined
  /**
   * While true, the document is neither overwritten nor taken as the last agreed state, so no
   * deletion is derived from it.
   */
  isEditedOutside: boolean
}

/** Fails unless the folder is that of this world. What it has lost of its documents is written again. */
export async function openWorldFolder(context: FolderContext, folder: EntityFolder, worldId: string): Promise<WorldFolder> {
  const { directory, scope } = folder
  const written = context.writtenDocuments.get(entityIdentity('world', worldId))
  // A write remembered in writtenDocuments goes before the baseline entry for the same file.
  const agreed = written ?? context.baseline.get(directory)?.entries.get(worldFileName)
  // Has to come before the manifest is read, because a manifest that is still absent fails the
  // check below.
  await restoreManifest(context, folder, worldId)
  const manifest = await readWorldManifest(directory)
  const file = await inspectDocumentFile(join(directory, worldFileName), written)
  if (manifest?.worldId !== worldId || manifest.workspaceId !== scope.workspace.id) throw damagedFolderError(folder)
  const histories = await readHistories(context, directory, worldId)
  const shared = { id: worldId, directory, file, histories }
  const relation = compareDocument(context, shared)
  // Without a file or an agreed state nothing counts as changed, so a lost document is written
  // again. A remembered write is compared by hash, a baseline entry by stamp.
  const isChanged = file !== undefined && agreed !== undefined && (written ? file.hash !== written.hash : !hasStamp(file, agreed))
  // A relation found in the shared histories decides alone; the comparison with the agreed state
  // counts only when there is none.
  const isEditedOutside = relation ? relation === 'continued' || relation === 'apart' : isChanged
  const assets = withOwnStamps(context, shared, manifest.assets)
  return { ...folder, ...shared, manifest: { ...manifest, assets }, agreed, isEditedOutside }
}

/** Store to folder. What was edited in the folder stays as it is, for the scan that will take it in. */
export async function reconcileWorldFromStore(context: FolderContext, worldId: string, canWait: () => boolean): Promise<void> {
  const found = await provideEntityFolder(context, 'world', worldId)
  if (!found) return
  const folder = await openWorldFolder(context, found, worldId)
  const { worlds } = context.store.repositories
  takeNewerFolderName(context, found, worlds.requireWorld(worldId), folder.manifest)
  // Read again after takeNewerFolderName, so that a name it may have put into the store is the one
  // compared with the manifest.
  const world = worlds.requireWorld(worldId)
  // Fields from followEntityName override those of the opened folder, so the writing that follows
  // uses the place the world has by then.
  const named = world.name === folder.manifest.name ? folder : { ...folder, ...(await followEntityName(context, found, world)) }
  await writeWorldFolder(context, named, canWait)
}

/** Answers whether all is written, or some waits for another turn. */
export async function writeWorldFolder(context: FolderContext, folder: WorldFolder, canWait: () => boolean): Promise<boolean> {
  const { directory, manifest } = folder
  const bundle = context.store.repositories.worlds.getTravellingWorld(manifest.worldId)
  // A world without a bundle leaves nothing to write and counts as finished.
  if (!bundle) return true
  for (const name of Object.values(worldAssetDirectoryNames))
    await ensureSafeWorkspaceDirectory(context.requireActiveRoot(), join(directory, name))
  const identity = entityIdentity('world', manifest.worldId)
  const name = nameInFolder(context, folder, bundle.world, manifest.name)
  const images = listWorldImages(context.store, bundle)
  const described = await readDescribedWorld(folder)
  if (described) await takeReturnedAssets(context, folder.scope, described, bundle)
  // Compares what the document described when it was written with what the store has now. Without
  // a described world the map is empty, and nothing is taken for deleted.
  const deletions: AssetDeletions = described ? await findUnrecordedDeletions(context.store, folder.scope, described, bundle) : new Map()
  // What gave way to the asset whose picture it had was not deleted.
  if (described && deletions.size > 0) for (const id of findStandIns([described, bundle]).keys()) deletions.delete(id)
  // Has the same keys as images, which is how the images without a file are found further down.
  const assets = new Map<string, WorldAsset>()
  const isArriving = createArrivalCheck(context, folder, [bundle, ...(described ? [described] : [])])
  for (const entry of giveToOwners(manifest.assets, images, deletions)) {
    const follow = () => reconcileImageFile(context, folder, entry, images.get(imageKey(entry)), deletions)
    const next = isArriving(entry) ? entry : await unlessHeld(context, follow, entry, join(directory, entry.relativePath))
    // An entry without a result leaves the index. If the store has another picture for the same
    // key, the old file is retired here and the new one exported below as missing.
    if (next) assets.set(imageKey(entry), next)
  }
  // Has to follow the loop, which strikes off the deletions that went into the recycle bin with
  // their files. Recorded earlier, those would be noted twice.
  if (deletions.size > 0) await recordDeletions(context, folder, deletions)
  // Images without a blob have nothing to export; the copied blobHash gives exportImage a value
  // that is certainly set.
  const missing = [...images].flatMap(([key, image]) => (image.blobHash && !assets.has(key) ? { ...image, blobHash: image.blobHash } : []))
  const [choosePath, reserve] = [createNameChooser(), createReservations(directory, manifest.assets)]
  // The document and the manifest are written even if some images wait for another turn;
  // isFinished only tells the caller to come back.
  const { entries, isFinished } = await writeNewFiles(missing, canWait, (image) => {
    const isReserved = reserve(({ entityId }) => entityId === image.entityId)
    const write = () => exportImage(context, directory, image, (...place) => choosePath(...place, isReserved))
    return unlessHeld(context, write, undefined)
  })
  // An image that could not be exported stays out of the index, so the next run finds it missing
  // again.
  for (const entry of entries) if (entry) assets.set(imageKey(entry), entry)
  if (!folder.isEditedOutside) {
    const present = folder.file && pickStamp(folder.file)
    const stored = stableWorldFileBundle(bundle)
    // The document carries the name that the folder bears, which can differ from the one in the
    // store.
    const shared = name === bundle.world.name ? stored : { ...stored, world: { ...stored.world, name } }
    // An earlier version that shares the folder would leave them out again, without an end.
    const isOfEarlierVersion = described?.revisionSnapshots === undefined && context.writtenDocuments.has(identity)
    // The file is kept without a write if it already says the same and also holds the locked
    // media, a demand that is dropped for a document of an earlier version.
    const isThere = described && isSameWorld(described, shared) && (isOfEarlierVersion || holdsLockedMedia(described, bundle))
    const remember = (hash: string) => rememberWritten(context, folder, { hash, document: shared })
    const written = present && isThere ? present : await writeDocumentFile(join(directory, worldFileName), shared, present, remember)
    // Also covers the case where the present file was kept and writeDocumentFile, which is given
    // the same callback, did not run.
    await remember(written.hash)
    // The hash is of the world under its stored name, not of the document with the folder's name.
    context.writtenDocuments.set(identity, { ...written, storedAs: await hashDocument(stored) })
  }
  const { workspaceId, updatedAt } = bundle.world
  const indexed = await withSharedStamps(context, folder, (await readWorldManifest(directory))?.assets, [...assets.values()])
  // Written last, so that an interruption leaves new files unindexed rather than an index of files
  // that were not yet exported.
  await atomicWriteJson(join(directory, worldManifestName), { ...withName(manifest, name), workspaceId, assets: indexed, updatedAt })
  return isFinished
}

/**
 * Whether a picture is one that no version of the World has had here: another computer has made it, and the World's file that shows it is still
 * on its way. Taken out of the folder, it would take its asset along on that computer.
 */
function createArrivalCheck({ keptDocuments }: FolderContext, { id, histories }: WorldFolder, versions: readonly WrittenWorldBundle[]) {
  // A folder whose histories are not shared has no other computer to wait for, so no entry is held
  // back.
  if (!histories.isShared) return () => false
  const former = (keptDocuments.get(id) ?? []).flatMap(({ document }) => readWorldBundle(document) ?? [])
  // Gathers the blobs of the store's version, the described one and the kept documents. A picture
  // found in one of them is not new here and is reconciled as usual.
  const known = new Set([...versions, ...former].flatMap(collectBundleBlobHashes))
  return ({ kind, blobHash }: WorldAsset) => kind !== 'draft' && !known.has(blobHash)
}

/** Another computer may have made an asset or draft of its own for a picture that here is that of one which is called so and shows it. */
function giveToOwners(entries: readonly WorldAsset[], images: ReadonlyMap<string, WorldImage>, deletions: AssetDeletions): WorldAsset[] {
  // An image that already has an entry must not be given a second one.
  const indexed = new Set(entries.map(imageKey))
  return entries.map((entry) => {
    // Entries that the store knows by their own key, or whose deletion is pending, keep their
    // entity.
    if (images.has(imageKey(entry)) || deletions.has(entry.entityId)) return entry
    const title = cleanEntityName(entry.relativePath)
    const isOwner = (image: WorldImage) =>
      image.kind === entry.kind && image.blobHash === entry.blobHash && imageTitle(image) === title && !indexed.has(imageKey(image))
    const owner = [...images.values()].find(isOwner)
    // If an entry of b2 has a file called Harbor and the blob of the unindexed image a1, also
    // titled Harbor, it passes to a1, which then needs no export of its own.
    return owner ? { ...entry, entityId: owner.entityId, sourceTitle: title } : entry
  })
}

/**
 * Leaves out the rest of the file, such as its read function, before the stamp is kept in
 * writtenDocuments.
 */
const pickStamp = ({ hash, sizeBytes, modifiedAtMs, placedAtMs }: DocumentFile) => ({ hash, sizeBytes, modifiedAtMs, placedAtMs })

/** The world as it was when its file was written: with all that has been deleted since. */
async function readDescribedWorld({ isEditedOutside, file, manifest }: WorldFolder): Promise<WrittenWorldBundle | undefined> {
  // An edited document shows what somebody wants next, not what was last agreed on. Compared with
  // the store, its changes would look like deletions.
  const described = isEditedOutside ? undefined : readWorldBundle(await file?.read())
  return described?.world.id === manifest.worldId ? described : undefined
}

async function recordDeletions(context: FolderContext, { directory, scope, manifest }: WorldFolder, deletions: AssetDeletions) {
  const parent = { rootPath: context.requireActiveRoot(), scope, parentId: manifest.worldId, parentName: manifest.name }
  // Read from disk while the old manifest is still there, since the new one no longer lists the
  // deleted images.
  const former = (await readWorldManifest(directory))?.assets ?? []
  for (const [entityId, deletion] of deletions) {
    const image = former.find((entry) => entry.entityId === entityId)
    // The index entry goes along only if its file is gone; for a file that is still there, the
    // deletion is recorded without it.
    const isMissing = image && (await compareWithEntry(directory, image)) === 'missing'
    await recordAssetDeletion(parent, directory, deletion, isMissing ? image : undefined)
  }
}

/** Undefined when the entity has no file afterwards. A deletion that its file takes along into the recycle bin is struck off. */
async function reconcileImageFile(
  context: FolderContext,
  folder: WorldFolder,
  entry: WorldAsset,
  image: WorldImage | undefined,
  deletions: AssetDeletions,
): Promise<WorldAsset | undefined> {
  const { directory, scope, manifest } = folder
  const filePath = join(directory, entry.relativePath)
  const isShown = image?.blobHash === entry.blobHash
  // Settles the ordinary case, same picture and same title, without a look at the disk.
  if (isShown && mappedTitleIsUnchanged(entry.sourceTitle, cleanEntityName(filePath), imageTitle(image))) return entry
  const onDisk = await compareWithEntry(directory, entry)
  // A file changed in the folder is neither moved nor replaced, even if the store has dropped its
  // image.
  if (onDisk === 'changed') return entry
  // The entry of a missing file stays while the store shows the picture, so the file is not simply
  // exported again and its absence remains noticeable.
  if (onDisk === 'missing') return isShown ? entry : undefined
  await assertSafeWorkspacePath(directory, filePath)
  const retire = () => retireMediaFile(context, { blobHash: entry.blobHash, filePath }).then(() => undefined)
  if (!image) {
    const { entityId } = entry
    const draft = entry.kind === 'draft' ? findFormerDraft(context, manifest, entityId) : undefined
    // Its project is in the recycle bin and brings it back, or another computer has made it.
    if (entry.kind === 'draft' && !draft) return entry
    // The draft's picture lives on as an asset, so its file is retired without a snapshot to
    // restore it from.
    if (draft?.status === 'promoted') return retire()
    const deletion = deletions.get(entityId)
    // The snapshot holds the draft with status draft instead of dismissed, and the index entry
    // beside it.
    const snapshot: WorldAssetTrashSnapshot | WorldDraftTrashSnapshot | undefined = draft
      ? { type: 'world-draft', draft: { ...draft, status: 'draft' }, index: entry }
      : deletion && { type: 'world-asset', deletion, index: entry }
    const parent = { parentId: manifest.worldId, parentName: manifest.name }
    // If the file could not be recycled, its entry stays and the deletion remains in the map for
    // recordDeletions.
    if (!(await recycleFile(context, { scope, sourcePath: filePath, kind: 'asset', entityId, ...parent, snapshot }))) return entry
    deletions.delete(entityId)
    return undefined
  }
  // The entity now shows another picture. Retiring the old file drops the entry, and the new
  // picture is exported as missing.
  if (!isShown) return retire()
  const title = imageTitle(image)
  // Picks out the entry's own reservation among those of the manifest.
  const isReserved = createReservations(directory, manifest.assets)((other) => other === entry)
  const path = await followTitle(
    context.store,
    filePath,
    { folder: dirname(filePath), title, extension: extname(filePath), isReserved },
    entry.blobHash,
  )
  // The stamp is read from the path after the renaming, so that the entry matches the file where
  // it now lies.
  return { ...entry, relativePath: manifestPath(directory, path), sourceTitle: title, ...(await readStamp(path)) }
}

/** One that was deleted, or has become an asset. */
function findFormerDraft({ store }: FolderContext, { worldId }: WorldManifest, draftId: string): DraftAsset | undefined {
  // Drafts of any other status are not looked for, and the caller keeps the file of one that is
  // not found.
  const former = (['dismissed', 'promoted'] as const).flatMap((status) => store.drafts.listDraftAssets({ worldId, status }))
  return former.find(({ id }) => id === draftId)
}

async function exportImage(
  context: FolderContext,
  directory: string,
  image: WorldImage & { blobHash: string },
  choosePath: (folder: string, title: string, extension: string) => Promise<string>,
): Promise<WorldAsset | undefined> {
  const { kind, entityId, blobHash } = image
  const file = context.store.blobs.getAssetFile(blobHash)
  // Without a file for the blob the image gets no entry, and the rest of the world is still
  // written.
  if (!file) return undefined
  const sourceTitle = imageTitle(image)
  const path = await choosePath(join(directory, imageFolderName(kind)), sourceTitle, mediaExtension(file, 'image'))
  if (!(await materializeMediaFile(context, file, path))) return undefined
  return { relativePath: manifestPath(directory, path), entityId, sourceTitle, kind, blobHash: file.blobHash, ...(await readStamp(path)) }
}
