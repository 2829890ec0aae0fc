import type { CanvasDocument } from './canvas-document'

/** What the editor shows: the document, and the people who look at it. */
export interface CanvasSnapshot {
  document: CanvasDocument
  /** At most one entry a person, in the order of their last sign of life. */
  presence: CanvasPresence[]
}

export interface CanvasPresence {
  id: string
  name: string
  color: string
  /** In world units. */
  cursor?: { x: number; y: number }
}

/** The newer document with the incoming presence. The current snapshot itself when that changes nothing. */
export function mergeIncomingSnapshot(current: CanvasSnapshot, incoming: CanvasSnapshot): CanvasSnapshot {
  const isNewer = isLaterTime(incoming.document.updatedAt, current.document.updatedAt)
  if (!isNewer && incoming.presence === current.presence) return current
  return { document: isNewer ? incoming.document : current.document, presence: incoming.presence }
}

/** Whether an ISO time is later than another; texts that are no times compare as texts. */
export function isLaterTime(time: string, than: string): boolean {
  const [parsed, parsedThan] = [Date.parse(time), Date.parse(than)]
  return Number.isNaN(parsed) || Number.isNaN(parsedThan) ? time > than : parsed > parsedThan
}
