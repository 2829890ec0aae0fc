export { moveDeletedEntityToTrash, projectFromManifest, takeEntitySnapshot } from './entity-deletion'
export { copyIntoMediaStore, groupFileLocations, preserveReferencedRecycleMedia } from './media-preservation'
export { moveCanvasNodesToRecycleBin } from './node-deletion'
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
export { createTrashItem, moveToTrash } from './trash-moves'
export { itemManifestName, nodeFileName, type WorldAssetTrashSnapshot } from './trash-item-format'
export { listTrashedEntityIds, resolveRecycleBinItems } from './trash-listing'
