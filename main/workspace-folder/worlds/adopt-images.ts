/*
 * Carries what has happened to the picture files of a World's folder over to the store. Files are
 * compared with the manifest's entries by stamp, and those that differ are handled one at a time.
 * In a shared folder a changed picture is first judged as possible work of another computer, and
 * only what that leaves open becomes an asset's image. Entries without a file are dealt with last,
 * since a file may prove to be one of them under a new name. The result is the new index, with
 * what failed or is still to come.
 */
import { basename, extname, join, sep } from 'node:path'
import { createUniqueNumberedEntityName } from '#schema/copy-names'
import type { StoredAsset } from '#schema/records/stored-asset'
import type { WorldAssetKind } from '#schema/records/world'
import { collectBundleBlobHashes } from '#schema/worlds/world-bundle-contents'
import type { LocalStore } from '../../store'
import { blobFilePath, hashFile } from '../../store/blobs/blob-files'
import {
  cleanEntityName,
  imageExtensions,
  isNamedAsConflict,
  isNamedAsCopy,
  mappedTitleIsUnchanged,
  type WorldAsset,
  type WorldManifest,
  workspaceMediaRoot,
} from '../formats'
import { hasBeenHere, listRecent } from '../mirror/arrivals'
import { describeUnread } from '../mirror/held-files'
import { createTurnLimit, followSpelling, hasStamp, type ListedFile, listFiles, listMissing, undoHalfMoves } from '../mirror/indexed-files'
import type { AdoptedFolder } from '../mirror/mirror-entity'
import { createPathCheck, isInside, pathExists } from '../paths'
import { registerStoredMedia, retireMediaFile } from '../mirror/media-files'
import { holdsBlob, listTrashedEntityIds, registerVerifiedFile } from '../recycle-bin'
import type { FolderContext } from '../service/folder-context'
import { SharedPictures } from './shared-pictures'
import { isUntouched, sourceOf } from './stand-ins'
import { imageFolderName, imageKey, imageTitle, listWorldImages, type WorldImage } from './world-images'
import type { WorldFolder } from './write-world'

type ImageFile = ListedFile & Pick<WorldAsset, 'kind'>

const SOURCE = 'local_workspace_folder'
const checkPath = createPathCheck({
  escaped: 'Workspace path escaped its scope.',
  linked: () => 'Workspace operations do not follow symlinks.',
})

/**
 * A path in the index is listed whatever its extension, so that its entry isn't taken for a
 * deleted file. A draft whose name begins with a dot is left out unless it is indexed.
 */
export async function listImageFiles(directory: string, { assets }: WorldManifest): Promise<ImageFile[]> {
  const indexed = new Set(assets.map(({ relativePath }) => relativePath))
  const files: ImageFile[] = []
  for (const kind of ['character', 'scene', 'prop', 'draft'] as const) {
    const isImage = (path: string) =>
      imageExtensions.has(extname(path).toLowerCase()) && !(kind === 'draft' && basename(path).startsWith('.'))
    if (!(await checkPath(directory, join(directory, imageFolderName(kind))))) continue
    for (const file of await listFiles(directory, imageFolderName(kind), (path) => indexed.has(path) || isImage(path)))
      files.push({ ...file, kind })
  }
  return files
}

/** Folder to store: a new image makes an asset, a changed one becomes its asset's image, and a deleted one deletes its asset. */
export async function adoptWorldImages(
  context: FolderContext,
  folder: WorldFolder,
  { isNewToStore }: { isNewToStore: boolean },
): Promise<Omit<AdoptedFolder, 'directory'> & { assets: WorldAsset[] }> {
  const { store } = context
  const { directory, manifest } = folder
  const { worldId, workspaceId } = manifest
  // Called again for each decision, because the file handled before may have added, renamed or
  // changed an asset. Without a World the map is empty.
  const readImages = () => {
    const bundle = store.worlds.getWorld(worldId)
    return bundle ? listWorldImages(store, bundle) : new Map<string, WorldImage>()
  }
  const known = readImages()
  // The world's document holds no drafts, so a store that has only that makes them anew.
  const usable = manifest.assets.filter((entry) => !isNewToStore || known.has(imageKey(entry)))
  const files = await undoHalfMoves(context, directory, await listImageFiles(directory, manifest), manifest.assets)
  // This map becomes the new index. It is changed file by file and returned at the end, so an
  // entry that nobody touches stays as it was.
  const entries = new Map(followSpelling(usable, files).map((entry) => [entry.relativePath, entry]))
  // Absent are the entries without a file. Missing are those of them that have been here before,
  // and only these can lead to a deletion below.
  const absent = new Set(await listMissing(folder, [...entries.values()], files))
  const missing = new Set([...absent].filter((entry) => hasBeenHere(context, directory, entry)))
  for (const { relativePath } of files) context.seenFiles.add(join(directory, relativePath))
  // A file of a copied folder has the stamp of the one that it was copied from, which somebody may delete.
  const isKnownHere = ({ blobHash }: WorldAsset) => {
    // A matching stamp is not enough: the store's file for this blob must lie inside the active
    // root, or the content is looked at again.
    const known = store.blobs.getAssetFile(blobHash)
    return known && isInside(context.requireActiveRoot(), known.filePath)
  }
  const isTrusted = (file: ImageFile) => {
    const entry = entries.get(file.relativePath)
    return entry !== undefined && hasStamp(file, entry) && Boolean(isKnownHere(entry))
  }
  const changed = files.filter((file) => !isTrusted(file))
  // For a World that is new to the store there is no work of its own that could conflict, so the
  // files are simply adopted.
  const hasOthers = folder.histories.isShared && !isNewToStore
  const unstored = hasOthers ? await listUnstoredPictures(context, folder) : []
  // Another computer may be about to tell of the pictures that it has made, or to bring them.
  const awaited = hasOthers ? listRecent(context, directory, { missing: [...absent, ...unstored], changed }) : new Set<string>()
  // Without this object the loop below skips the judgement about other computers and adopts each
  // file directly.
  const shared = hasOthers && changed.length > 0 ? new SharedPictures(context, worldId) : undefined
  let isArriving = unstored.some(({ relativePath }) => awaited.has(relativePath))

  /** For a file that may be another computer's work. Answers whether that is settled, or is going to be. */
  async function followOthers(pictures: SharedPictures, file: ImageFile, entry: WorldAsset | undefined): Promise<boolean> {
    const filePath = join(directory, file.relativePath)
    const blobHash = `sha256:${await hashFile(filePath)}`
    // The content is that of the index and only the stamp differs. The adoption that follows
    // renews it.
    if (entry?.blobHash === blobHash) return false
    const images = readImages()
    // Entries that still have their file. Their assets are taken, so a new file can't claim them.
    const present = [...entries.values()].filter((other) => !absent.has(other))
    const taken = new Set(present.map(imageKey))
    const register = () => registerVerifiedFile(store, { blobHash, filePath }, workspaceId)
    // What its asset doesn't show any more makes way for that when the folder is written.
    const index = () => entry && entries.set(file.relativePath, { ...entry, ...file, blobHash })
    const putAside = () => retireMediaFile(context, { blobHash, filePath })
    // The path has new content, so other blobs registered there must go before a branch below
    // registers this one.
    store.blobs.forgetOtherBlobsAt(filePath, blobHash)
    // An earlier picture of the same asset has come back. It is indexed as what the file holds,
    // and the store's current image stays.
    if (entry && pictures.hasShown(entry.entityId, blobHash)) {
      await register()
      index()
      return true
    }
    const shown = entry && images.get(imageKey(entry))
    // Index A, store A and file B: only the file has changed, and B is adopted. Index A, store C
    // and file B: both have changed, and the steps below decide.
    const isOnlyChange = shown && shown.blobHash === entry.blobHash
    // A file without an entry that holds the image of an asset without a file belongs to that
    // asset, and the adoption joins them.
    const isOfAsset = !entry && [...images.values()].some((image) => image.blobHash === blobHash && !taken.has(imageKey(image)))
    if (isOnlyChange || isOfAsset) return false
    if (!entry && pictures.isPutAside(file, blobHash, present)) {
      await register()
      await putAside()
      return true
    }
    // Assigns and answers true at once. The entry keeps its old hash and stamp, so the file counts
    // as changed again next time.
    if (awaited.has(file.relativePath)) return (isArriving = true)
    const title = cleanEntityName(filePath)
    const isVersionOf = (image: WorldImage) =>
      image.kind === file.kind && (title === imageTitle(image) || isNamedAsConflict(title, imageTitle(image)))
    // An indexed file belongs to the asset of its entry. Another is matched by kind and title,
    // either equal or named as a conflict of it.
    const asset = entry ? shown : [...images.values()].find(isVersionOf)
    // The first picture of an asset is there to be seen.
    if (!asset || (!asset.blobHash && title === imageTitle(asset))) return false
    await register()
    // The store's image stays current and the file's goes into the history, so neither of the two
    // is lost.
    addToHistory(store, worldId, asset, blobHash)
    if (entry) index()
    else await putAside()
    return true
  }

  // Makes the store follow the file and answers its new index entry. It either renews the stamp,
  // gives an existing asset this image or name, or makes a new asset.
  async function adoptFile(file: ImageFile, entry: WorldAsset | undefined): Promise<WorldAsset> {
    const filePath = join(directory, file.relativePath)
    if (entry && (await holdsBlob(filePath, entry.blobHash))) {
      await registerVerifiedFile(store, { blobHash: entry.blobHash, filePath }, workspaceId)
      return { ...entry, ...file }
    }
    const asset = await store.assets.importAssetFile(filePath, { kind: 'image', preserveSourcePath: true })
    store.blobs.forgetOtherBlobsAt(filePath, asset.blobHash)
    const images = readImages()
    // Assets of absent entries are not taken, which lets a renamed file find its former asset
    // again.
    const taken = new Set([...entries.values()].filter((other) => !absent.has(other)).map(imageKey))
    const free = [...images.values()].filter((image) => image.kind === file.kind && !taken.has(imageKey(image)))
    const fileTitle = cleanEntityName(filePath)
    const isNamedAfter = (image: WorldImage) => mappedTitleIsUnchanged(undefined, fileTitle, imageTitle(image))
    // An image that the store has got meanwhile is not replaced: the file then makes another asset.
    const isReplaceable = (image: WorldImage) =>
      !image.blobHash || image.blobHash === asset.blobHash || [entry, ...missing].some((former) => former?.blobHash === image.blobHash)
    // The same content counts before the same name. If "Hero.png" becomes "Heroine.png", the asset
    // Hero is found by its blob, and is renamed rather than deleted and made anew.
    const candidates = entry
      ? [images.get(imageKey(entry))]
      : [free.find(({ blobHash }) => blobHash === asset.blobHash), free.find(({ name }) => name === fileTitle)]
    // When no candidate may be replaced there is no owner, and the binding below creates an asset.
    const owner = candidates.find((image) => image && isReplaceable(image))
    const others = [...images.values()]
      .filter(({ kind }) => kind === file.kind && kind !== 'draft')
      .map(({ entityId: id, name }) => ({ id, name }))
    // Its name is a cloud drive's, and makes way for that of the asset.
    const isCopy = owner && !entry && !isNamedAfter(owner) && isNamedAsCopy(fileTitle, imageTitle(owner))
    // The owner's name stays for an indexed file, a drive's copy, or a title that still stands for
    // it. Otherwise the file's title is used, made unique among the assets of its kind. Drafts
    // have no such list.
    const name =
      owner && (entry || isCopy || isNamedAfter(owner)) ? owner.name : createUniqueNumberedEntityName(fileTitle, others, owner?.entityId)
    const entityId = store.write(() =>
      file.kind === 'draft'
        ? bindDraftImage(store, worldId, owner, name, asset, file.relativePath)
        : bindAssetImage(store, worldId, file.kind, owner, name, asset.blobHash, sourceOf(worldId, file.relativePath, asset.blobHash)),
    )
    // The asset has a file again. If its old entry stayed, the last step would take it for deleted
    // and delete the asset that was just bound.
    for (const former of absent) {
      if (!owner || imageKey(former) !== imageKey(owner)) continue
      for (const entriesLeft of [absent, missing]) entriesLeft.delete(former)
      entries.delete(former.relativePath)
    }
    return {
      ...file,
      entityId,
      sourceTitle: isCopy ? fileTitle : ((owner && entry?.sourceTitle) ?? imageTitle({ kind: file.kind, name })),
      blobHash: asset.blobHash,
    }
  }

  const failures: string[] = []
  const isTurnOver = createTurnLimit()
  let [hasAdopted, isPartial] = [false, false]
  for (const file of changed) {
    // The limit counts only once a file has been settled, so a turn gets at least one file done if
    // any can be read.
    isPartial = hasAdopted && isTurnOver()
    if (isPartial) break
    const adopt = async () => {
      const entry = entries.get(file.relativePath)
      // Drafts skip the judgement about other computers and are adopted directly.
      if (shared && file.kind !== 'draft' && (await followOthers(shared, file, entry))) return
      entries.set(file.relativePath, await adoptFile(file, entry))
    }
    await adopt().then(
      () => (hasAdopted = true),
      (error: unknown) => failures.push(describeUnread(error, join(directory, file.relativePath))),
    )
  }
  // A file that was not read may be one of the missing under another name.
  const images = missing.size > 0 && failures.length === 0 && !isPartial ? readImages() : undefined
  // Missing files that may still be on their way are left in the index and not treated as deleted.
  const gone = [...missing].filter(({ relativePath }) => !awaited.has(relativePath))
  // Another computer has deleted the whole World while this one went on with it. That takes nothing out of it.
  const isWorldRecorded = !isNewToStore && gone.length > 0 && (await listTrashedEntityIds(folder.scope, 'world')).includes(worldId)
  // After a failure or a cut turn this loop is empty. The entries stay in the index, and the next
  // run can judge them again.
  for (const entry of images ? gone : []) {
    entries.delete(entry.relativePath)
    // Another computer has put the picture aside. Its user has deleted nothing.
    const isPutAside = isWorldRecorded || (hasOthers && (await isInMediaStore(context, entry)))
    // The asset goes only if it still shows the indexed picture. Index A and store C means that it
    // has got another one since: the entry goes and the asset stays.
    if (!isPutAside && images?.get(imageKey(entry))?.blobHash === entry.blobHash) deleteEntity(store, entry)
  }
  // Fewer gone than missing means that at least one file is still awaited.
  isArriving ||= gone.length < missing.size
  return { assets: [...entries.values()], failures, ...(isArriving && { isArriving }), ...(isPartial && { readOn: async () => {} }) }
}

function isInMediaStore(context: FolderContext, { blobHash, relativePath }: WorldAsset): Promise<boolean> {
  // The extension is lowered first, so a file "Hero.PNG" is looked for under ".png".
  return pathExists(blobFilePath(workspaceMediaRoot(context.requireActiveRoot()), blobHash, extname(relativePath).toLowerCase()))
}

/** Earlier pictures of a World that a cloud drive is still bringing into the media store, by their blobs. */
async function listUnstoredPictures(context: FolderContext, { manifest }: WorldFolder): Promise<{ relativePath: string }[]> {
  const { blobs, worlds } = context.store
  const bundle = worlds.getWorld(manifest.worldId)
  const blobHashes = bundle ? collectBundleBlobHashes(bundle) : []
  // Registers what the media store holds already, so that only blobs without a file remain in the
  // answer.
  await registerStoredMedia(context, blobHashes, manifest.workspaceId)
  const stored = blobs.findPresentAssets(blobHashes)
  // The hash takes the place of a path, so that these can be awaited in one list with the missing
  // files.
  return blobHashes.filter((blobHash) => !stored.has(blobHash)).map((relativePath) => ({ relativePath }))
}

/** Whether the world was made for the pictures in this folder, and nobody has worked on it since. */
export function holdsOnlyPictures({ worlds, worldArchive, blobs }: LocalStore, worldId: string, directory: string): boolean {
  const bundle = worlds.getWorld(worldId)
  // A higher revision or a shared asset shows that the World has been worked on.
  if (!bundle || bundle.world.revision > 1 || bundle.sharedAssets.length > 0) return false
  // An agent can make a world with its lore and style at once.
  if ([bundle.world.lore, bundle.world.style].some((texts) => Object.keys(texts).length > 0)) return false
  // The separator keeps out neighbours whose names begin the same, as "Pilot.world-old" does
  // beside "Pilot.world".
  const inFolder = new Set(blobs.listAssetFilesBeginningWith(directory + sep).map(({ blobHash }) => blobHash))
  const shown = new Set(
    [...bundle.characterAssets, ...bundle.sceneAssets, ...bundle.propAssets].flatMap(({ parentId, blobHash }) =>
      inFolder.has(blobHash) ? parentId : [],
    ),
  )
  // Each asset needs a picture from this folder and must be untouched. A World without assets
  // passes this part, and then the project bindings alone decide.
  return (
    [...bundle.characters, ...bundle.scenes, ...bundle.props].every((asset) => shown.has(asset.id) && isUntouched(asset)) &&
    worldArchive.getWorldProjectBindings(worldId).length === 0
  )
}

/** A draft never changes its image: another image is another draft. */
function bindDraftImage(
  { drafts }: LocalStore,
  worldId: string,
  draft: WorldImage | undefined,
  label: string,
  asset: StoredAsset,
  relativePath: string,
): string {
  const { blobHash, mimeType, sizeBytes } = asset
  // With the same picture at most the label changes, and the draft keeps its id.
  if (draft?.blobHash === blobHash) return draft.name === label ? draft.entityId : drafts.updateDraftAsset(draft.entityId, { label }).id
  // The old draft is dismissed and a new one is created below, so the id returned is not the one
  // passed in.
  if (draft) drafts.updateDraftAsset(draft.entityId, { status: 'dismissed' })
  const generationSource = { source: SOURCE, relativePath }
  return drafts.createDraftAsset({ worldId, targetKind: 'unclassified', label, blobHash, mimeType, sizeBytes, generationSource }).id
}

/**
 * Answers the id of the asset that shows this picture under this name, and creates it when none is
 * given. What it derives from is recorded only on creation.
 */
function bindAssetImage(
  { worlds }: LocalStore,
  worldId: string,
  kind: WorldAssetKind,
  asset: WorldImage | undefined,
  name: string,
  blobHash: string,
  derivedFrom: readonly string[],
): string {
  const id = asset?.entityId
  // Undefined when the asset shows the picture already, so that a mere renaming doesn't attach it
  // again. Without an asset the hashes differ, and it is attached.
  const attachment = asset?.blobHash === blobHash ? undefined : { blobHash, label: name, generationSource: { source: SOURCE } }
  if (id && !attachment && asset.name === name) return id
  if (kind === 'character') {
    // A character names its main picture in a field of its own besides the attachment. Scenes and
    // props have the attachment only.
    const fields = { name, primarySheetBlobHash: blobHash }
    const character = id ? worlds.updateCharacter(id, fields) : worlds.createCharacter(worldId, { ...fields, derivedFrom })
    if (attachment) worlds.attachCharacterAsset(character.id, { ...attachment, role: 'character_sheet' })
    return character.id
  }
  const noun = kind === 'scene' ? 'Scene' : 'Prop'
  // The method names are put together here: "Scene" gives updateScene, createScene and
  // attachSceneAsset. A search for those names doesn't find these calls.
  const entity = id ? worlds[`update${noun}`](id, { name }) : worlds[`create${noun}`](worldId, { name, derivedFrom })
  if (attachment) worlds[`attach${noun}Asset`](entity.id, { ...attachment, role: 'reference' })
  return entity.id
}

function addToHistory(store: LocalStore, worldId: string, { kind, entityId, name }: WorldImage, blobHash: string): void {
  if (kind === 'draft') return
  // Not current, so the asset goes on showing the image that it has.
  const imageVersion = { source: 'uploaded', isCurrent: false } as const
  const image = { blobHash, imageVersion, generationSource: { source: SOURCE } }
  store.generatedWorldAssets.materializeGeneratedWorldAsset({ worldId, kind, entityId, name, ...image })
}

function deleteEntity({ worlds, drafts }: LocalStore, { kind, entityId }: WorldAsset): void {
  // A draft is only marked as dismissed, while the other kinds are deleted through the store.
  if (kind === 'draft') drafts.updateDraftAsset(entityId, { status: 'dismissed' })
  else if (kind === 'character') worlds.deleteCharacter(entityId)
  else if (kind === 'scene') worlds.deleteScene(entityId)
  else worlds.deleteProp(entityId)
}
