export { type AdapterServices, createProviderNetwork } from './adapter-services'
export { SeedreamImageProvider } from './ark/seedream-image-provider'
export { VolcengineVideoProvider } from './ark/volcengine-video-provider'
export { compactJsonObject, imageCompletion, videoCompletion } from './generated-assets'
export { KieImageProvider } from './kie/kie-image-provider'
export { KieVideoProvider } from './kie/kie-video-provider'
export { listMediaModels } from './media-protocol/media-catalogue'
export { OtherMediaProvider } from './media-protocol/other-media-provider'
export { OpenAIImageProvider } from './openai/openai-image-provider'
export {
  describeFailure,
  isRetryableNetworkFailure,
  isUnknownTask,
  MediaProviderError,
  mayHaveBeenReceived,
  submissionUnknown,
} from './provider-errors'
export { readDuration } from './read-duration'
export { uploadDirectTaskReferenceBatch } from './references/direct-task-upload'
export { isInvented } from './references/invented-media'
export { PlatformReferenceUploadClient } from './references/platform-reference-upload'
export { prepareSeedanceReferenceAudioBudget } from './references/reference-audio-budget'
export { mimeTypeFromFileName, withStoredKind } from './references/reference-media'
export { uploadFileToSignedUrl } from './references/signed-upload'
export { RunwayVideoProvider } from './runway/runway-video-provider'
