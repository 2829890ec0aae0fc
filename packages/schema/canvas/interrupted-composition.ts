import { isRecord, type JsonRecord, toList } from '../record-reading'

const INTERRUPTED = 'COMPOSITION_EXPORT_INTERRUPTED'

/**
 * Closes an export that nobody works on any more, because the program ended in the middle of it. An export that still runs
 * while its canvas is opened again is left alone.
 */
export function recoverInterruptedComposition(data: JsonRecord, runningExportIds: ReadonlySet<unknown> = new Set()): JsonRecord {
  const exportHistory = toList(data.exportHistory).map((entry) => (isRecord(entry) && entry.status === 'running' ? entry : undefined))
  const isRunning = [data.activeExportId, ...exportHistory.map((entry) => entry?.id)].some((id) => id && runningExportIds.has(id))
  if (data.status !== 'composing' || isRunning) return data
  const finishedAt = new Date().toISOString()
  const { activeExportId: _activeExportId, composeError: _composeError, ...others } = data
  return {
    ...others,
    ...(data.resultBlobHash ? { status: 'complete' } : { status: 'failed', composeError: INTERRUPTED }),
    exportHistory: toList(data.exportHistory).map((entry, index) =>
      exportHistory[index] ? { ...exportHistory[index], status: 'interrupted', finishedAt, error: INTERRUPTED } : entry,
    ),
  }
}
