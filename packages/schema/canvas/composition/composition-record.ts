import { isRecord, toList } from '../../record-reading'
import type { AbsentClip } from './absent-clips'
import type { CompositionClip } from './composition-clip'
import type { CompositionExportPresetId } from './export-presets'

const MAX_EXPORT_HISTORY_RECORDS = 20
export const COMPOSITION_EXPORT_INTERRUPTED = 'COMPOSITION_EXPORT_INTERRUPTED'

/** The data of a composition node. */
export type CompositionData = {
  clips?: readonly CompositionClip[]
  /** The end of its sound, in seconds, where that had filled the film until its picture became longer. */
  filledUntil?: number
  /** Of nodes that have left it, and bring them back. */
  absentClips?: readonly AbsentClip[]
  /** "automatic": the clips of connected nodes follow the order of connections and shots. */
  clipOrderMode?: 'automatic' | 'manual'
  aspectRatioId?: string
  /** Of a film that an agent has made: "auto" is this one as long as a clip has it. */
  plannedAspectRatioId?: string
  exportPresetId?: CompositionExportPresetId
  /** The videos of these groups are connected by themselves. */
  sourceGroupIds?: string[]
  excludedSourceWindowIds?: string[]
  excludedShotIds?: string[]
  expectedShotCount?: number
  readyShotCount?: number
  /** Shots of the storyboard that have had a video here. Nobody waits for one whose node has gone since. */
  knownShotIds?: string[]
  missingShotIndexes?: number[]
  failedShotIndexes?: number[]
  status?: 'idle' | 'composing' | 'complete' | 'failed'
  /** Only this export writes status and result; any other writes nothing but its own record. */
  activeExportId?: string
  resultBlobHash?: string
  resultUrl?: string
  resultDurationSeconds?: number
  resultMimeType?: string
  resultSizeBytes?: number
  composedAt?: string
  composeError?: string
  /** The newest first. */
  exportHistory?: CompositionExportRecord[]
  episodeId?: string
  source?: string
}

export interface CompositionExportRecord {
  id: string
  presetId: CompositionExportPresetId
  status: 'running' | 'complete' | 'failed' | 'canceled' | 'interrupted'
  startedAt: string
  finishedAt?: string
  outputPath?: string
  resultBlobHash?: string
  /** Tells this cut of the film from another, where an agent has exported it. */
  film?: string
  error?: string
}

/** What every edit adds to its patch: the film is another one now, also for an export that still runs. */
export const EDITED_COMPOSITION: CompositionData = {
  ...{ resultBlobHash: undefined, resultUrl: undefined, resultDurationSeconds: undefined, resultMimeType: undefined },
  ...{ resultSizeBytes: undefined, composeError: undefined, composedAt: undefined },
  ...{ status: 'idle', activeExportId: undefined },
}

/** The user has the film of such a record as a file. Naming the studio's copy, too, would keep it after the film was exported anew. */
export function withoutSavedFilms(history: readonly CompositionExportRecord[]): readonly CompositionExportRecord[] {
  const isSaved = ({ outputPath, resultBlobHash }: CompositionExportRecord) => Boolean(outputPath && resultBlobHash)
  if (!history.some(isSaved)) return history
  return history.map((record) => {
    const { resultBlobHash: _stored, ...saved } = record
    return isSaved(record) ? saved : record
  })
}

export const readExportHistory = (history: unknown) => toList(history).filter(isRecord) as unknown as CompositionExportRecord[]

export function updateCompositionExportHistory(history: unknown, record: CompositionExportRecord): CompositionExportRecord[] {
  return [record, ...readExportHistory(history).filter(({ id }) => id !== record.id)].slice(0, MAX_EXPORT_HISTORY_RECORDS)
}

/** An agent's export runs in the main process, which also closes one that was interrupted. */
export const AGENT_EXPORT_PREFIX = 'mcp_export_'

export function isAgentExportId(id: unknown): id is string {
  return typeof id === 'string' && id.startsWith(AGENT_EXPORT_PREFIX)
}
