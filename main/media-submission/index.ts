export { downloadWithNetworkSession, type MediaDownloadOptions, type MediaResponse, openMediaDownload } from './media-download'
export { MediaSubmissionBinding, recordPaidTask } from './media-submission-binding'
export { createProgressEmitter, type ProgressEmitter, type ProgressUpdate } from './progress-emitter'
