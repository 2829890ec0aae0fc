import type { CloudGenerationAccount } from '#schema/generation/cloud-account'
import type { ImageGenerationRequest, VideoGenerationRequest } from '#schema/generation/media-requests'
import type { GenerationProgressEvent } from '#schema/generation/progress'
import type {
  CloudTaskCancellation,
  GeneratedImageAsset,
  GeneratedVideoAsset,
  NovelAssetExtractionResult,
  PromptRunCancellation,
  ReferenceAssetRegistration,
  ScriptGenerationResult,
  SpreadsheetColumnAnalysisResult,
  VideoPromptOptimizationResult,
} from '#schema/generation/results'
import type {
  NovelAssetExtractionRequest,
  PromptRunSearch,
  ScriptGenerationRequest,
  SpreadsheetColumnAnalysisRequest,
  VideoPromptOptimizationRequest,
} from '#schema/generation/text-requests'
import type { ScriptSpreadsheetImportRunInput } from '#schema/scripts/spreadsheets/spreadsheet-import-job'
import { event, request } from './method'

/** Everything that a model makes. A cloud request of somebody who isn't signed in asks for the sign-in and waits for it. */
export const capabilities = {
  generateImage: request<(input: ImageGenerationRequest) => Promise<GeneratedImageAsset>>(),
  generateVideo: request<(input: VideoGenerationRequest) => Promise<GeneratedVideoAsset>>(),
  generateScript: request<(input: ScriptGenerationRequest) => Promise<ScriptGenerationResult>>(),
  /** Each goes only to the window that asked. */
  onImageGenerationProgress: event<GenerationProgressEvent>(),
  onVideoGenerationProgress: event<GenerationProgressEvent>(),
  onScriptGenerationProgress: event<GenerationProgressEvent>(),
  hasImageGenerationRun: request<(runId: string) => Promise<boolean>>(),
  hasVideoGenerationRun: request<(runId: string) => Promise<boolean>>(),
  /** For a run whose answer went to a page that is gone. Null unless it has succeeded; nothing is ever bought. */
  getImageGenerationResult: request<(runId: string) => Promise<GeneratedImageAsset | null>>(),
  getVideoGenerationResult: request<(runId: string) => Promise<GeneratedVideoAsset | null>>(),
  /** The task under which a run can be resumed, for a canvas that the end of the program kept from storing it. */
  getGenerationRunTaskId: request<(runId: string) => Promise<string | null>>(),
  /** Whether a picture or video is known to have ended before any provider heard of it. */
  wasGenerationRunNeverSent: request<(runId: string) => Promise<boolean>>(),
  /** Whether a picture or video was ordered, and may have been paid for. */
  wasGenerationRunSent: request<(runId: string) => Promise<boolean>>(),
  /** Also for a minute after the run has succeeded: asking again then gives its result. */
  hasScriptGenerationRun: request<(runId: string) => Promise<boolean>>(),
  /** Tells that nobody waits for the run's script, or somebody does again. Until then the next order of the same gets it. */
  leaveScriptGenerationRun: request<(runId: string, isLeft: boolean) => Promise<void>>(),
  /** Tells that the run's storyboard is on the disk, or of no use. Until then the next order of the same gets it, also after a restart. */
  settleScriptGenerationRun: request<(runId: string) => Promise<void>>(),
  /** Whether the order would get a storyboard that is paid for. */
  isScriptWritten: request<(input: ScriptGenerationRequest) => Promise<boolean>>(),

  extractNovelAssets: request<(input: NovelAssetExtractionRequest) => Promise<NovelAssetExtractionResult>>(),
  analyzeScriptSpreadsheetColumns: request<(input: SpreadsheetColumnAnalysisRequest) => Promise<SpreadsheetColumnAnalysisResult>>(),
  runScriptSpreadsheetImport: request<(input: ScriptSpreadsheetImportRunInput) => Promise<void>>(),
  /** Fails at once when it needs a sign-in. */
  optimizeVideoPrompt: request<(input: VideoPromptOptimizationRequest) => Promise<VideoPromptOptimizationResult>>(),
  /** By shot id, the run that an agent has under way for the shot as it is, or that was cancelled and goes on or was answered all the same. */
  findPromptRuns: request<(search: PromptRunSearch) => Promise<Record<string, string>>>(),
  cancelPromptGenerationRuns: request<(runIds: string[]) => Promise<PromptRunCancellation>>(),
  getVideoPromptComposerVersion: request<() => Promise<string>>(),

  getCloudGenerationAccount: request<(forceRefresh?: boolean) => Promise<CloudGenerationAccount>>(),
  /** Reads the task's status now, not at the next turn. False when nothing waits for the task. */
  checkCloudGenerationTask: request<(taskId: string) => Promise<boolean>>(),
  cancelCloudGenerationTask: request<(taskId: string) => Promise<CloudTaskCancellation>>(),
  /** False when it is too late. */
  cancelVideoBeforeSubmission: request<(runId: string) => Promise<boolean>>(),
  getBaiduReferenceAssetStatus: request<(blobHash: string, kind: 'image' | 'video') => Promise<boolean>>(),
  registerBaiduReferenceAsset: request<(blobHash: string, kind: 'image' | 'video') => Promise<ReferenceAssetRegistration>>(),
}
