import { isRecord, type JsonRecord, toList } from '../record-reading'
import { COMPOSITION_EXPORT_INTERRUPTED as error } from './composition/composition-record'

export type RunningExportIds = Pick<ReadonlySet<unknown>, 'has'>

/**
 * Closes an export that nobody works on any more, because the program ended in the middle of it. An export that still runs
 * while its canvas is opened again is left alone.
 */
export function recoverInterruptedComposition(data: JsonRecord, runningExportIds: RunningExportIds = new Set()): JsonRecord {
  const isAbandoned = (entry: unknown): entry is JsonRecord =>
    isRecord(entry) && entry.status === 'running' && !runningExportIds.has(entry.id)
  const history = toList(data.exportHistory)
  const isRunning = [data.activeExportId, ...history.map((entry) => isRecord(entry) && entry.id)].some(
    (id) => id && runningExportIds.has(id),
  )
  const wasComposing = data.status === 'composing' && !isRunning
  // An export that an edit has detached leaves nothing but its record.
  if (!wasComposing && !history.some(isAbandoned)) return data
  const finishedAt = new Date().toISOString()
  const exportHistory = history.map((entry) => (isAbandoned(entry) ? { ...entry, status: 'interrupted', finishedAt, error } : entry))
  if (!wasComposing) return { ...data, exportHistory }
  const { activeExportId: _activeExportId, composeError: _composeError, ...others } = data
  return { ...others, ...(data.resultBlobHash ? { status: 'complete' } : { status: 'failed', composeError: error }), exportHistory }
}
