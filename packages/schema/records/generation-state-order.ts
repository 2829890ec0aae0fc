import { type JsonRecord, numberOr, toText } from '../record-reading'

const STATUS_ORDER = ['idle', 'queued', 'generating', 'failed', 'complete']
const STAGE_ORDER = [
  'uploading_references',
  'submitting',
  'submitted',
  'polling',
  'waiting_for_capacity',
  'waiting_for_service',
  'enhancing',
  'downloading',
  'storing',
  'complete',
  'failed',
]

/**
 * Whether a media generation state is newer (positive) or older (negative) than another one. Reports of one generation
 * overtake each other on their way through canvases, projects and sync, so the time of arrival says nothing.
 */
export function compareGenerationStateOrder(candidate: JsonRecord, current: JsonRecord): number {
  const runId = toText(candidate.generationRunId)
  if (runId === '' || runId !== toText(current.generationRunId)) {
    return compare(runStart(candidate), runStart(current)) || compare(runId, toText(current.generationRunId))
  }
  const terminal = compare(isTerminal(candidate), isTerminal(current))
  if (terminal !== 0) return terminal
  return (
    (isTerminal(candidate) && compare(runEnd(candidate), runEnd(current))) ||
    compare(toText(candidate.startedAt), toText(current.startedAt)) ||
    compare(waitsForRecovery(candidate), waitsForRecovery(current)) ||
    compare(STATUS_ORDER.indexOf(toText(candidate.status)), STATUS_ORDER.indexOf(toText(current.status))) ||
    compare(numberOr(candidate.generationPollAttempt, 0), numberOr(current.generationPollAttempt, 0)) ||
    compare(STAGE_ORDER.indexOf(toText(candidate.generationStage)), STAGE_ORDER.indexOf(toText(current.generationStage))) ||
    compare(toText(candidate.generationTaskId) !== '', toText(current.generationTaskId) !== '')
  )
}

function compare<Value extends string | number | boolean>(left: Value, right: Value): number {
  if (left === right) return 0
  return left > right ? 1 : -1
}

function runStart(state: JsonRecord): string {
  return toText(state.queuedAt) || toText(state.startedAt)
}

function isTerminal(state: JsonRecord): boolean {
  return state.status === 'complete' || state.status === 'failed'
}

/** A resumed run can carry both times; the one of its present status counts. */
function runEnd(state: JsonRecord): string {
  const ends = [toText(state.completedAt), toText(state.failedAt)]
  return (state.status === 'failed' ? ends.reverse() : ends).find((time) => time !== '') ?? ''
}

/** Back in the queue to resume a task that the provider already has. */
function waitsForRecovery(state: JsonRecord): boolean {
  return state.status === 'queued' && state.generationProviderStatus === 'recovering'
}
