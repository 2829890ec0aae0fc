import { createRandomUuid } from '../../random-uuid'
import type { JsonRecord } from '../../record-reading'
import type { TextLanguage } from '../../text-language'
import type { GeneratedScript } from '../../production/generated-script'
import type { ScriptShotGroupingCapabilities } from '../grouping/shot-grouping-capabilities'

export const SPREADSHEET_IMPORT_STEPS = ['duration', 'grouping', 'audit'] as const
export type SpreadsheetImportStepName = (typeof SPREADSHEET_IMPORT_STEPS)[number]

/** One question to a text model. */
export interface SpreadsheetImportStep {
  runId: string
  status: 'pending' | 'processing' | 'succeeded' | 'failed'
  /** The cloud's task, which goes on while the program is closed. */
  taskId?: string
  /** The whole answer, so that nobody has to ask again. */
  result?: JsonRecord
  error?: string
}

/** What the user chose for the model calls. */
export interface SpreadsheetImportSelection {
  generationMode: 'cloud' | 'local_byok'
  locale?: TextLanguage
  modelId?: string
  worldContext?: JsonRecord
}

/**
 * The background import of a storyboard, kept in the data of its script node. The interface creates it and shows its outcome,
 * the main process carries it out.
 */
export interface SpreadsheetImportJob extends Record<SpreadsheetImportStepName, SpreadsheetImportStep> {
  id: string
  status: 'processing' | 'succeeded' | 'failed'
  startedAt: string
  /** The analysis begins when all lengths are settled. */
  phase: 'duration' | 'analysis'
  sourceScript: GeneratedScript
  selection: SpreadsheetImportSelection
  capabilities: ScriptShotGroupingCapabilities
  /** Whether the interface has shown the finished import. */
  continuation: 'pending' | 'presented'
  /** The running main process is too old for the job. */
  restartRequired?: boolean
  /** The script that the job last wrote into the node. Another one there is the work of somebody else. */
  appliedScriptHash?: string
}

/** What the interface asks the main process to run. */
export interface ScriptSpreadsheetImportRunInput {
  projectId: string
  /** The script node. */
  windowId: string
  /** The job. */
  runId: string
  /** Set when an interface finds the job running; the stored job alone decides how it goes on. */
  resume?: boolean
  retry?: boolean
}

/** Part of a failure's message: somebody changed the script that the job would replace. */
export const SCRIPT_SPREADSHEET_SOURCE_CHANGED = 'SCRIPT_SPREADSHEET_SOURCE_CHANGED'

/** A failure's message: the node is gone, or has another job. An undone deletion brings it back. */
export const SCRIPT_SPREADSHEET_IMPORT_GONE = 'Spreadsheet import was replaced or its script was removed.'

/** In the phase "analysis" the script comes with its lengths. */
export function createScriptSpreadsheetJob(
  sourceScript: GeneratedScript,
  selection: SpreadsheetImportSelection,
  capabilities: ScriptShotGroupingCapabilities,
  phase: SpreadsheetImportJob['phase'] = 'duration',
): SpreadsheetImportJob {
  const id = createRandomUuid()
  const createStep = (name: SpreadsheetImportStepName) => ({ runId: createSpreadsheetImportRunId(id, name), status: 'pending' as const })
  return {
    id,
    status: 'processing',
    startedAt: new Date().toISOString(),
    phase,
    sourceScript,
    selection,
    capabilities,
    duration: createStep('duration'),
    grouping: createStep('grouping'),
    audit: createStep('audit'),
    continuation: 'pending',
  }
}

/** A retried step is a run of its own. */
export function createSpreadsheetImportRunId(jobId: string, step: SpreadsheetImportStepName, retried = false): string {
  return `spreadsheet:${jobId}:${step}${retried ? `:${createRandomUuid()}` : ''}`
}
