import type { GenerationErrorDiagnostics } from './error-diagnostics'
import type { ProviderRouting } from './own-key-providers'

export type GenerationProvider = 'cloud' | ProviderRouting['image' | 'video']

/** In the order in which a run passes them. It may skip some, the three kinds of waiting alternate, and any can end in "failed". */
export type GenerationStage =
  | 'uploading_references'
  | 'submitting'
  | 'submitted'
  | 'polling'
  | 'waiting_for_capacity'
  | 'waiting_for_service'
  | 'downloading'
  | 'storing'
  | 'complete'
  | 'failed'

/** What stopping does now: cancel the task and refund it, or merely stop following it. */
export type GenerationCancellationMode = 'cancel_refund' | 'stop_waiting' | 'none'

export interface GenerationProgressEvent {
  /** Both are those of the request. */
  windowId?: string
  runId?: string
  provider?: GenerationProvider
  modelId?: string
  stage: GenerationStage
  /** The provider's or the cloud's task, or the receipt that stands for it. */
  taskId?: string
  providerStatus?: string
  /** Counted from 1. */
  pollAttempt?: number
  /** Of a script whose answer still arrives. */
  writtenShotCount?: number
  cancellationMode?: GenerationCancellationMode
  refundableCredits?: number
  canCancelBeforeSubmission?: boolean
  referenceImageCount?: number
  referenceMediaCount?: number
  errorCode?: string
  errorMessage?: string
  retryable?: boolean
  errorDiagnostics?: GenerationErrorDiagnostics
  imageUrl?: string
  imageBlobHash?: string
  imageMimeType?: string | null
  imageSizeBytes?: number
  imageAssetFilePath?: string
  videoUrl?: string
  videoBlobHash?: string
  videoMimeType?: string | null
  videoSizeBytes?: number
  videoWidth?: number
  videoHeight?: number
  videoAssetFilePath?: string
  updatedAt: string
}

export type ProgressListener = (event: GenerationProgressEvent) => void

/** Whether two events tell of the same point of a run, at whatever time. */
export function sameGenerationProgressBoundary(left: GenerationProgressEvent, right: GenerationProgressEvent): boolean {
  const keys = meaningfulKeys(left)
  return keys.length === meaningfulKeys(right).length && keys.every((key) => Object.is(left[key], right[key]))
}

function meaningfulKeys(event: GenerationProgressEvent) {
  return (Object.keys(event) as (keyof GenerationProgressEvent)[]).filter((key) => key !== 'updatedAt' && event[key] !== undefined)
}
