import { isOneOf, isRecord, type JsonRecord } from '../record-reading'

export const CANVAS_MEDIA_KINDS = ['image', 'video'] as const
export const CANVAS_MEDIA_SOURCES = ['generated', 'uploaded', 'enhanced', 'edited'] as const

/** One image or video that a canvas node shows or has shown. */
export interface LocalCanvasMediaVersion {
  id: string
  projectId: string
  /** The canvas node. */
  windowId: string
  mediaKind: (typeof CANVAS_MEDIA_KINDS)[number]
  blobHash: string
  source: (typeof CANVAS_MEDIA_SOURCES)[number]
  mimeType: string | null
  sizeBytes: number | null
  width: number | null
  height: number | null
  durationSeconds: number | null
  generationRunId: string | null
  generationTaskId: string | null
  /** The node's generation settings and source at that time. */
  generationSnapshot: JsonRecord
  /** The node shows this version. */
  isCurrent: boolean
  createdAt: string
  /** Only told to the interface: no copy of it is left on disk. */
  isFileMissing?: boolean
}

export type CanvasMediaVersionInput = Omit<LocalCanvasMediaVersion, 'id' | 'isCurrent' | 'isFileMissing'>

/** For versions that arrive from files. */
export function isLocalCanvasMediaVersion(value: unknown): value is LocalCanvasMediaVersion {
  return (
    isRecord(value) &&
    [value.id, value.projectId, value.windowId, value.blobHash, value.createdAt].every((field) => typeof field === 'string') &&
    isOneOf(CANVAS_MEDIA_KINDS, value.mediaKind) &&
    isOneOf(CANVAS_MEDIA_SOURCES, value.source) &&
    typeof value.isCurrent === 'boolean' &&
    isRecord(value.generationSnapshot)
  )
}
