import { toText } from '../record-reading'
import type { CanvasWindow } from './canvas-document'

/**
 * Marks a finished video as out of date because a node that feeds it shows other media now. Every further change of such a
 * node adds to the signature, so changing back doesn't make the video current again.
 */
export function markVideoNodeStaleFromMediaReplacement(
  window: CanvasWindow,
  sourceWindowId: string,
  blobHash: string,
  now: string,
): CanvasWindow {
  const { data } = window
  if (data.status !== 'complete') return window
  const generated = toText(data.generatedInputSignature)
  const previous = toText(data.inputSignature) || generated || `canvas-video:${window.id}:${toText(data.completedAt) || window.updatedAt}`
  return {
    ...window,
    data: {
      ...data,
      inputSignature: `${previous}|media:${sourceWindowId}:${blobHash}`,
      generatedInputSignature: generated || previous,
    },
    updatedAt: now,
  }
}
