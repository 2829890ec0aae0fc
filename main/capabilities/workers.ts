import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import type { ImageGenerationRequest, VideoGenerationRequest } from '#schema/generation/media-requests'
import type { ProgressListener } from '#schema/generation/progress'
import type {
  AssetDescriptionResult,
  CloudTaskCancellation,
  GeneratedImageAsset,
  GeneratedVideoAsset,
  NovelAssetExtractionResult,
  ReferenceAssetRegistration,
  ScriptGenerationResult,
  SpreadsheetColumnAnalysisResult,
  VideoPromptOptimizationResult,
} from '#schema/generation/results'
import type {
  AssetDescriptionRequest,
  NovelAssetExtractionRequest,
  ScriptGenerationRequest,
  SpreadsheetColumnAnalysisRequest,
  VideoPromptOptimizationRequest,
} from '#schema/generation/text-requests'
import type { FixedImageProviderId, FixedVideoProviderId, MediaProviderId } from '#schema/generation/own-key-providers'
import type { LocalGenerationTask } from '#schema/records/generation-task'
import type { PrepareRecordedRequest } from '../cloud'

/** Those to whom the capability service hands a request, and what it asks of each. */

export interface ImageWorker {
  generateImage(request: ImageGenerationRequest, onProgress: ProgressListener): Promise<GeneratedImageAsset>
}

export interface VideoWorker {
  generateVideo(request: VideoGenerationRequest, onProgress: ProgressListener): Promise<GeneratedVideoAsset>
}

interface ResumingImageWorker extends ImageWorker {
  resumeImageTask(taskId: string, request: ImageGenerationRequest, onProgress: ProgressListener): Promise<GeneratedImageAsset>
}

interface ResumingVideoWorker extends VideoWorker {
  resumeVideoTask(taskId: string, request: VideoGenerationRequest, onProgress: ProgressListener): Promise<GeneratedVideoAsset>
}

export interface TextWorker {
  generateScript(request: ScriptGenerationRequest, onProgress?: ProgressListener): Promise<ScriptGenerationResult>
  analyzeScriptSpreadsheetColumns(request: SpreadsheetColumnAnalysisRequest): Promise<SpreadsheetColumnAnalysisResult>
  optimizeVideoPrompt(request: VideoPromptOptimizationRequest): Promise<VideoPromptOptimizationResult>
}

export interface OwnKeyTextModel extends TextWorker {
  extractNovelAssets(request: NovelAssetExtractionRequest): Promise<NovelAssetExtractionResult>
  organizeAssetDescription(request: AssetDescriptionRequest): Promise<AssetDescriptionResult>
}

export interface OwnKeyMediaAdapters {
  kieImage: ResumingImageWorker
  images: Record<FixedImageProviderId, ImageWorker>
  videos: Record<FixedVideoProviderId | 'kie', ResumingVideoWorker>
  /** Speaks the OpenAI image protocol with the address and key of the Kie route. */
  openAICompatibleImage(route: MediaProviderId): ImageWorker
  /** For the OpenRouter and aipai protocols, and for every request that resumes from a receipt. */
  mediaProtocol(route?: MediaProviderId): ImageWorker & VideoWorker
}

export interface CloudGeneration extends ImageWorker, VideoWorker, TextWorker {
  /** Finds and finishes a task by its id, or by the run that submitted it. It never makes another. */
  recoverVideo(request: VideoGenerationRequest, onProgress: ProgressListener, prepare: PrepareRecordedRequest): Promise<GeneratedVideoAsset>
  recoverPersistedMcpVideo(task: LocalGenerationTask, onProgress: ProgressListener): Promise<GeneratedVideoAsset>
  getAccountInfo(forceRefresh: boolean): Promise<CloudGenerationAccount>
  getBaiduReferenceAssetStatus(blobHash: string, kind: 'image' | 'video'): Promise<boolean>
  registerBaiduReferenceAsset(blobHash: string, kind: 'image' | 'video'): Promise<ReferenceAssetRegistration>
  requestImmediateTaskCheck(taskId: string): boolean
  cancelTask(taskId: string): Promise<CloudTaskCancellation>
  cancelVideoBeforeSubmission(runId: string): boolean
}
