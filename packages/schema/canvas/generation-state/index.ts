export {
  ASSET_MATERIALIZATION_RETRY_PROVIDER_STATUS,
  createAssetMaterializationRetryPatch,
  hasPendingAssetMaterialization,
  isAssetMaterializationRetry,
  restoreGeneratedImageAsset,
  retryAssetMaterialization,
} from './asset-save-retry'
export { getImageGenerationTaskData, withImageGenerationTaskData } from './image-task-data'
export {
  awaitsResult,
  canFetchPaidResult,
  hasResumableOwnKeyTask,
  isEndOfTask,
  isEndOfTaskStatus,
  isOrderedElsewhere,
  ORDERED_ELSEWHERE,
  TEXT_ORDERED_ELSEWHERE,
  readTaskEnd,
  readTaskStanding,
  TASK_GONE,
  type TaskStanding,
} from './paid-result'
export { claimReconnectRecovery, getTaskRecoveryPhase, type TaskRecoveryPhase } from './recovery-phase'
export {
  canDesktopUiCancelBeforeSubmission,
  canDesktopUiExecuteGeneration,
  isCloudTask,
  isDesktopMcpGeneration,
  isGenerationRunning,
  isQueuedProviderTaskRecovery,
  RECOVERING_PROVIDER_STATUS,
} from './run-ownership'
export {
  canceledVideoGenerationPatch,
  createGenerationRunId,
  createNewRunPatch,
  createNewVideoRunPatch,
  createResumeRunPatch,
  createStoppedGenerationOrderPatch,
  freezeVideoSettings,
  type FrozenVideoSettings,
  isEditInPlace,
  modeBeforeUpscale,
  NO_FAILURE,
  setFailedEditAside,
  findVainEnd,
  isStoppedGeneration,
  stoppedImageGenerationPatch,
  takeBackEditOrder,
} from './run-patches'
export { getVideoGenerationContractForGeneration } from './video-contract'
