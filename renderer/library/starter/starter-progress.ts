import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'
import { toRecord } from '#schema/record-reading'

export interface StarterProgress {
  /** The finished example. */
  sampleId: string
  /** The node that the user works on. */
  practiceId: string
  /** Its prompt is no longer the one that it came with. */
  edited: boolean
  /** It shows a video of the user's own. */
  generated: boolean
}

/** How far the user has come in the starter project. Null for a canvas that is none. */
export function readStarterProgress({ windows }: Pick<CanvasDocument, 'windows'>): StarterProgress | null {
  const withRole = (role: string) => windows.find((node: CanvasWindow) => toRecord(node.data).starterRole === role)
  const [sample, practice] = [withRole('sample'), withRole('practice')]
  if (!sample || !practice) return null
  const { prompt, starterInitialPrompt, status, videoBlobHash, starterInitialBlobHash } = toRecord(practice.data)
  return {
    sampleId: sample.id,
    practiceId: practice.id,
    edited: typeof prompt === 'string' && prompt !== starterInitialPrompt,
    generated: status === 'complete' && typeof videoBlobHash === 'string' && videoBlobHash !== starterInitialBlobHash,
  }
}
