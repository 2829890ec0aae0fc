export { moveDeletedEntityToTrash, projectFromManifest, takeEntitySnapshot } from './entity-deletion'
export { copyIntoMediaStore, groupFileLocations, preserveReferencedRecycleMedia } from './media-preservation'
export { moveCanvasNodesToRecycleBin } from './node-deletion'
export { copyWithOwnIdentities } from './node-document'
export { returnCanvasNodeFiles } from './node-restore'
export { findUnrecordedDeletions, recordAssetDeletion } from './unrecorded-deletions'
export { reconcileExternalTrashMoves } from './outside-moves'
export { RecycleBin, type RecycleBinDeps } from './recycle-bin'
export { findLiveEntity, type RecycleBinHost } from './recycle-bin-host'
export {
  forgetRegisteredFiles,
  holdsBlob,
  listEntityMedia,
  type MediaFile,
  registerVerifiedFile,
  relocateRegisteredFiles,
} from './registered-files'
export { copyIdOf } from './same-things'
export { cleanupTrashItemMetadata, createTrashItem, moveToTrash } from './trash-moves'
export {
  isWorldAssetTrashSnapshot,
  itemManifestName,
  nodeFileName,
  readTrashEntry,
  type TrashEntry,
  type WorldAssetTrashSnapshot,
  type WorldDraftTrashSnapshot,
} from './trash-item-format'
export { listItemFolders, listTrashedEntityIds, readItems, resolveRecycleBinItems } from './trash-listing'
