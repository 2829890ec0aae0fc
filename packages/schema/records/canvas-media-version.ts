import type { JsonRecord } from '../record-reading'

/** One image or video that a canvas node shows or has shown. */
export interface LocalCanvasMediaVersion {
  id: string
  projectId: string
  /** The canvas node. */
  windowId: string
  mediaKind: 'image' | 'video'
  blobHash: string
  source: 'generated' | 'uploaded' | 'enhanced' | 'edited'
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
}

export type CanvasMediaVersionInput = Omit<LocalCanvasMediaVersion, 'id' | 'isCurrent'>
