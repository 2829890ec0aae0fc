import type { GeneratedScript } from '../production/generated-script'
import type { PromptNotShown } from '../prompts/writing/not-shown'
import type { JsonRecord } from '../record-reading'
import type { StoredAsset } from '../records/stored-asset'
import type { OrganizedAssetDescription } from '../scripts/assets/asset-organizer'
import type { NovelAssetCandidate } from '../scripts/assets/novel-asset-candidate'
import type { ScriptShotGroupingPlan } from '../scripts/grouping/shot-grouping-plan'
import type { ScriptSpreadsheetColumnMapping } from '../scripts/spreadsheets/spreadsheet-headers'
import type { GenerationCancellationMode, GenerationProvider } from './progress'

export interface GeneratedMediaAsset extends StoredAsset {
  provider: GenerationProvider
  model: string
  /** The request's prompt, not the one that was composed from it. */
  prompt: string
  generationSource: JsonRecord
}

export interface GeneratedImageAsset extends GeneratedMediaAsset {
  imageUrl: string
}

export interface GeneratedVideoAsset extends GeneratedMediaAsset {
  videoUrl: string
}

export const TEXT_RESULT_PROVIDERS = ['gemini', 'openrouter', 'openai', 'custom', 'cloud'] as const

export interface TextModelUsage {
  promptTokens?: number
  completionTokens?: number
  totalTokens?: number
}

export interface TextModelResult {
  provider: (typeof TEXT_RESULT_PROVIDERS)[number]
  model: string
  /** Summed over all calls. Only the user's own providers report it. */
  usage?: TextModelUsage
}

export interface ScriptGenerationResult extends TextModelResult {
  generatedAt: string
  script: GeneratedScript
  /** Only for the response mode "script_shot_grouping". */
  shotGroupingPlan?: ScriptShotGroupingPlan
}

export interface NovelAssetExtractionResult extends TextModelResult {
  extractedAt: string
  candidates: NovelAssetCandidate[]
}

export interface AssetDescriptionResult extends TextModelResult, OrganizedAssetDescription {
  organizedAt: string
}

export interface SpreadsheetColumnAnalysisResult extends TextModelResult {
  analyzedAt: string
  mapping: ScriptSpreadsheetColumnMapping
  /** From 0 to 1. */
  confidence: { [Field in keyof ScriptSpreadsheetColumnMapping]?: number }
}

export interface VideoPromptOptimizationResult extends TextModelResult {
  optimizedAt: string
  prompt: string
  notShown?: PromptNotShown[]
}

export interface PromptRunCancellation {
  /** Runs that never reached the model. */
  canceledBeforeSubmission: number
  /** Runs that the model finishes, and charges for, unobserved. */
  stoppedWaiting: number
}

export interface CloudTaskCancellation {
  taskId: string
  status: string
  cancellationMode: GenerationCancellationMode
  refundedCredits: number
}

export interface ReferenceAssetRegistration {
  cloudAssetId: string
  providerAssetId: string
  status: string
}
