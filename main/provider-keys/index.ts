export { isMediaTaskId, type MediaTaskReceipt, MediaTaskStore } from './media-task-store'
export type { OrderedVideos } from './ordered-videos'
export {
  parseJsonOrNothing,
  readApiErrorMessage,
  readErrorMessage,
  readNumberField,
  readNumberValue,
  truncateMessage,
} from './provider-messages'
export { type AssetLibraryConfig, type AssetLibrarySettings, sameAssetLibraryProject } from './asset-library-settings'
export { ByokKeyStore } from './byok-key-store'
export { byokRequests } from './byok-requests'
