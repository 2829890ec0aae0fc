import { NO_REPLACED_WORK } from '#schema/canvas/replaced-work/index'
import {
  awaitsResult,
  isOrderedElsewhere,
  ORDERED_ELSEWHERE,
  TEXT_ORDERED_ELSEWHERE,
  readTaskStanding,
} from '#schema/canvas/generation-state/index'
import { isOneOf, isRecord, type JsonRecord } from '#schema/record-reading'
import { markOrderedTexts, unmarkOwnTexts } from './texts-elsewhere'

const STATUS_FIELDS = [
  'status',
  'generationStatus',
  'preparationStatus',
  'assetPreparationStatus',
  'promptCompositionStatus',
  'shotGroupingStatus',
  'spreadsheetAssetAuditStatus',
]
const ACTIVE = ['queued', 'generating', 'running', 'processing']
/** By these a run is found again and goes on, also one that failed on its way. */
const RUN_FIELDS = [
  'generationRunId',
  'generationTaskId',
  'generationProviderStatus',
  'generationRetryable',
  'generationErrorCode',
  'generationStage',
  'taskId',
  'runId',
  'resumeTaskId',
  'promptCompositionRunId',
  'shotGroupingRunId',
  'shotGroupingTaskId',
  'spreadsheetAssetAuditRunId',
  'spreadsheetAssetAuditTaskId',
]
/** Work in several steps that the interface continues by itself. */
const JOB_FIELDS = ['promptCompositionTasks', 'spreadsheetImportJob']

/**
 * The canvas document without anything that would go on generating when the project is opened: it may come from someone else,
 * and would spend the money of whoever opens it. Finished work stays as it is.
 */
export const withoutExecutableGeneration = <Value>(value: Value): Value => callOff(value, false)

/** The same for what another device of the user wrote, whose orders must not be bought here once more. */
export const withOrdersElsewhere = <Value>(value: Value): Value => callOff(value, true)

function callOff<Value>(value: Value, isOfUser: boolean, isScript?: boolean): Value
function callOff(value: unknown, isOfUser: boolean, isScript = false): unknown {
  if (Array.isArray(value)) return value.map((item: unknown) => callOff(item, isOfUser))
  if (!isRecord(value)) return value
  // A script that waits has the same status as a picture or clip, but isn't shown like one.
  const isOrdered = isOfUser && !isScript && (awaitsResult(value) || readTaskStanding(value) === 'unclear')
  const dropped = STATUS_FIELDS.some((field) => value[field] === 'failed' || isOneOf(ACTIVE, value[field]))
    ? [...RUN_FIELDS, ...JOB_FIELDS]
    : JOB_FIELDS
  const isForeignMark = (item: unknown) => !isOfUser && item === TEXT_ORDERED_ELSEWHERE
  const kept = Object.entries(value).filter(([field, item]) => !dropped.includes(field) && !isForeignMark(item))
  const settled = kept.map(([field, item]) => [field, settle(value, field, item, isOfUser)])
  const data: JsonRecord = { ...Object.fromEntries(settled), ...(isOrdered && ORDERED_ELSEWHERE) }
  return isOfUser && isScript ? markOrderedTexts(data, value) : data
}

/** Work that was still waiting is called off, so that opening the canvas pays for nothing. Submitted runs can still be fetched. */
export function withoutUnsubmittedGeneration<Value>(value: Value): Value
export function withoutUnsubmittedGeneration(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((item: unknown) => withoutUnsubmittedGeneration(item))
  if (!isRecord(value)) return value
  const isSubmitted = RUN_FIELDS.some((field) => /taskId$/i.test(field) && value[field])
  const isCalledOff = (field: string) => !isSubmitted && STATUS_FIELDS.includes(field) && value[field] === 'queued'
  return Object.fromEntries(
    Object.entries(value).map(([field, item]) => [
      field,
      isCalledOff(field) ? settle(value, field, item, false) : withoutUnsubmittedGeneration(item),
    ]),
  )
}

/**
 * For a document that another device wrote, in place of `stored`. That device pays for its own runs; those that this one has
 * under way go on, though the other has called them off in its copy.
 */
export function withOwnGenerationOnly<Value>(value: Value, stored: unknown): Value {
  return withRunsOf(withOrdersElsewhere(value), stored)
}

/** The same for a document that may come from anywhere. */
export function withOwnRunsOnly<Value>(value: Value, stored: unknown): Value {
  return withRunsOf(withoutExecutableGeneration(value), stored)
}

/** Whether something is under way in it that somebody pays for. */
export function isGenerating(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(isGenerating)
  if (!isRecord(value)) return false
  if (STATUS_FIELDS.some((field) => isOneOf(ACTIVE, value[field]))) return true
  // What an agent has replaced goes on saying how things stood then.
  return Object.entries(value).some(([field, item]) => !Object.hasOwn(NO_REPLACED_WORK, field) && isGenerating(item))
}

function withRunsOf<Value>(value: Value, stored: unknown): Value
function withRunsOf(value: unknown, stored: unknown): unknown {
  if (Array.isArray(value) && Array.isArray(stored)) {
    const byId = new Map(stored.filter(isRecord).map((item) => [item.id, item]))
    return value.map((item: unknown) => (isRecord(item) && item.id ? withRunsOf(item, byId.get(item.id)) : item))
  }
  if (!isRecord(value) || !isRecord(stored)) return value
  const fields = Object.entries(value).map(([field, item]) => [field, withRunsOf(item, stored[field])])
  const hasEndedThere = value.generationRunId !== undefined && value.generationRunId === stored.generationRunId
  const isFromElsewhere = isOrderedElsewhere(stored) || (isOrderedElsewhere(value) && readTaskStanding(stored) === 'settled')
  // What a failed run has paid for may still be fetched.
  const isOwnFailure = (field: string) => !isFromElsewhere && stored[field] === 'failed' && value[field] === 'failed'
  const isOpen = (field: string) => isOneOf(ACTIVE, stored[field]) || isOwnFailure(field)
  const open = hasEndedThere ? [] : STATUS_FIELDS.filter(isOpen)
  // A job also holds answers that are paid for and still to be stored, while nothing runs.
  const own = [...open, ...(open.length > 0 ? RUN_FIELDS : []), ...JOB_FIELDS]
  const others = fields.filter(([field]) => !isOneOf(own, field))
  const merged = Object.fromEntries([...others, ...own.filter((field) => field in stored).map((field) => [field, stored[field]])])
  return unmarkOwnTexts(merged, stored)
}

function settle(record: JsonRecord, field: string, value: unknown, isOfUser: boolean): unknown {
  const isUnderWay = isOneOf(ACTIVE, value) || (field === 'status' && isOrderedElsewhere(record))
  if (!STATUS_FIELDS.includes(field) || !isUnderWay) return callOff(value, isOfUser, record.type === 'script')
  return field === 'status' && (record.imageBlobHash || record.videoBlobHash) ? 'complete' : 'idle'
}
