import {
  type NovelAssetExtractionRequest,
  SCRIPT_RESPONSE_MODES,
  type ScriptGenerationRequest,
  type SpreadsheetColumnAnalysisRequest,
} from '#schema/generation/text-requests'
import { MAX_VIDEO_DURATION_SECONDS, MIN_VIDEO_DURATION_SECONDS } from '#schema/generation/video-models'
import type { ScriptSpreadsheetColumn } from '#schema/scripts/spreadsheets/storyboard-spreadsheet'
import { optionalOneOf, requireArray, requireNonEmptyArray, requireRecord, requireString } from '../../store'
import {
  generationRunFields,
  lenientText,
  optional,
  optionalChoice,
  optionalFinite,
  optionalIntegerBetween,
  optionalLocale,
  optionalRecord,
  optionalSecondsUpTo,
  optionalText,
  pricedRequestFields,
  requireNumberThat,
} from './field-readers'

const MAX_SHOT_COUNT = 500
const MAX_PACING_SECONDS = 60
const MAX_COLUMNS = 64
const MAX_SAMPLES = 3

export function extractNovelAssetsInput(value: unknown): NovelAssetExtractionRequest {
  const input = requireRecord(value, 'Extract novel assets input')
  return {
    maxCandidates: optionalFinite(input.maxCandidates, 'Max candidates'),
    text: requireString(input.text, 'Novel text'),
    locale: optionalLocale(input.locale),
    readerLanguage: optionalChoice(['ja'], input.readerLanguage, 'Reader language'),
    worldContext: optionalRecord(input.worldContext, 'World context'),
  }
}

export function generateScriptInput(value: unknown): ScriptGenerationRequest {
  const input = requireRecord(value, 'Generate script input')
  const prompt = lenientText(input.prompt) ?? ''
  const sourceText = lenientText(input.sourceText)
  if (!prompt.trim() && !sourceText?.trim()) throw new Error('Script prompt or source text is required.')
  return {
    prompt,
    sourceText,
    ...pricedRequestFields(input),
    modelId: optionalText(input.modelId, 'Script model id'),
    locale: optionalLocale(input.locale),
    readerLanguage: optionalChoice(['ja'], input.readerLanguage, 'Reader language'),
    shotPlanningMode: optionalChoice(['auto', 'duration', 'range', 'fixed'], input.shotPlanningMode, 'Shot planning mode'),
    targetDurationSeconds: optionalIntegerBetween(input.targetDurationSeconds, 'Script target duration', 15, 7200, ' seconds'),
    minimumShotCount: optionalIntegerBetween(input.minimumShotCount, 'Minimum shot count', 1, MAX_SHOT_COUNT),
    maximumShotCount: optionalIntegerBetween(input.maximumShotCount, 'Maximum shot count', 1, MAX_SHOT_COUNT),
    targetShotCount: optionalIntegerBetween(input.targetShotCount, 'Target shot count', 1, MAX_SHOT_COUNT),
    targetShotDurationSeconds: optionalTargetShotDurationSeconds(input.targetShotDurationSeconds),
    generationDurationCapSeconds: optionalScriptGenerationDurationCapSeconds(input.generationDurationCapSeconds),
    pacingShotSeconds: optionalSecondsUpTo(input.pacingShotSeconds, 'Shot pacing', MAX_PACING_SECONDS),
    pacingSceneSeconds: optionalSecondsUpTo(input.pacingSceneSeconds, 'Scene pacing', MAX_PACING_SECONDS),
    responseMode: optionalOneOf(SCRIPT_RESPONSE_MODES, input.responseMode, 'Unsupported script response mode.'),
    worldContext: optionalRecord(input.worldContext, 'World context'),
    isWritten: input.isWritten === true || undefined,
    ...generationRunFields(input),
  }
}

export function analyzeScriptSpreadsheetColumnsInput(value: unknown): SpreadsheetColumnAnalysisRequest {
  const input = requireRecord(value, 'Analyze script spreadsheet columns input')
  const columns = requireNonEmptyArray(input.columns, 'Spreadsheet columns must be a non-empty array.').slice(0, MAX_COLUMNS)
  return {
    columns: columns.map((column, position) => spreadsheetColumn(column, `Spreadsheet column ${position + 1}`)),
    ...pricedRequestFields(input),
    modelId: optionalText(input.modelId, 'Text model id'),
    locale: optionalLocale(input.locale),
  }
}

function optionalTargetShotDurationSeconds(value: unknown) {
  return optionalIntegerBetween(value, 'Target shot duration', MIN_VIDEO_DURATION_SECONDS, MAX_VIDEO_DURATION_SECONDS, ' seconds')
}

function optionalScriptGenerationDurationCapSeconds(value: unknown) {
  return optional(value, () =>
    requireNumberThat(value, 'Generation duration cap', 'between 4 and 60 seconds', (seconds) => seconds >= 4 && seconds <= 60),
  )
}

function spreadsheetColumn(value: unknown, label: string): ScriptSpreadsheetColumn {
  const column = requireRecord(value, label)
  const index = requireNumberThat(
    column.index,
    `${label} index`,
    'a non-negative integer',
    (number) => Number.isInteger(number) && number >= 0,
  )
  const samples = requireArray(column.samples, `${label} samples must be an array.`).slice(0, MAX_SAMPLES)
  return {
    index,
    label: requireString(column.label, `${label} label`),
    samples: samples.map((sample, position) => requireString(sample, `${label} sample ${position + 1}`)),
  }
}
