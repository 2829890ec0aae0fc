import type { VideoAspectRatioId } from '../production/shots/shot-generation-contract'
import type { JsonRecord } from '../record-reading'
import type { AssetDescriptionInput } from '../scripts/assets/asset-organizer'
import type { ShotPlanningMode } from '../scripts/shots/shot-plan'
import type { ScriptSpreadsheetColumn } from '../scripts/spreadsheets/storyboard-spreadsheet'
import type { VideoPromptOptimizationInput } from '../scripts/prompt-sources/video-prompt-optimization'
import type { TextLanguage } from '../text-language'
import type { GenerationRun, PricedRequest } from './media-requests'

export const VIDEO_PROMPT_BILLING_PURPOSES = ['script_prompt_batch', 'script_shot_regeneration', 'video_prompt_polish'] as const
export type VideoPromptBillingPurpose = (typeof VIDEO_PROMPT_BILLING_PURPOSES)[number]

export const VIDEO_PROMPT_OPTIMIZATION_MODES = ['polish', 'full'] as const

export const SCRIPT_RESPONSE_MODES = [
  'spreadsheet_asset_audit',
  'spreadsheet_column_mapping',
  'spreadsheet_duration_planning',
  'script_shot_grouping',
  'text_storyboard_table',
  'text_parallel_pipeline',
] as const
export type ScriptResponseMode = (typeof SCRIPT_RESPONSE_MODES)[number]

/** A request that a text model answers, in the cloud or with the user's own key. */
export interface TextModelRequest extends PricedRequest {
  modelId?: string
  locale?: TextLanguage
}

/** What the user reads, where the locale stands for another language. */
export type ReaderLanguage = 'ja'

export interface NovelAssetExtractionRequest {
  text: string
  maxCandidates?: number
  locale?: TextLanguage
  readerLanguage?: ReaderLanguage
  /** The identities of the bound world, to be used again. */
  worldContext?: JsonRecord
}

export interface AssetDescriptionRequest extends AssetDescriptionInput {
  locale?: TextLanguage
}

/** All prompts of one run over a script are billed as one batch. */
export interface VideoPromptBillingBatch {
  id: string
  itemId: string
  itemCount: number
}

export interface VideoPromptOptimizationRequest extends TextModelRequest, VideoPromptOptimizationInput {
  runId?: string
  /** Asks only for the outcome of an earlier request with this run id; the prompt is empty then. */
  resume?: boolean
  /** A full rewrite when absent. */
  optimizationMode?: (typeof VIDEO_PROMPT_OPTIMIZATION_MODES)[number]
  billingPurpose?: VideoPromptBillingPurpose
  billingBatch?: VideoPromptBillingBatch
  aspectRatio?: VideoAspectRatioId
}

/** Asks which prompts of a script's shots are being made, or were made for nobody. */
export interface PromptRunSearch extends Pick<VideoPromptOptimizationRequest, 'sourceScript' | 'modelId' | 'promptContext'> {
  shotIds: string[]
}

/** One of prompt and source text may be empty. */
export interface ScriptGenerationRequest extends TextModelRequest, GenerationRun {
  prompt: string
  sourceText?: string
  readerLanguage?: ReaderLanguage
  shotPlanningMode?: ShotPlanningMode
  targetDurationSeconds?: number
  minimumShotCount?: number
  maximumShotCount?: number
  targetShotCount?: number
  targetShotDurationSeconds?: number
  generationDurationCapSeconds?: number
  pacingShotSeconds?: number
  pacingSceneSeconds?: number
  /** The whole script in one pass when absent. */
  responseMode?: ScriptResponseMode
  worldContext?: JsonRecord
  /** The user has been told that it's written and paid for: no other one may be bought. */
  isWritten?: boolean
}

export interface SpreadsheetColumnAnalysisRequest extends TextModelRequest {
  columns: ScriptSpreadsheetColumn[]
}
