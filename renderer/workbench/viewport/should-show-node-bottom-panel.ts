import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isEditInPlace } from '#schema/canvas/generation-state/index'
import { isCanvasImageEditDerivedNode } from '#schema/generation/image-edits'
import { isExternalReference } from '../graph/duplication/duplicate-node-data'

/** Whether a node is written and generated in the panel below it. Files from outside, copies for an edit and pictures in work are not. */
export function shouldShowNodeBottomPanel({ id, type, data }: Pick<CanvasWindow, 'id' | 'type' | 'data'>): boolean {
  if (type === 'script') return true
  if (type === 'video-generation') return !isExternalReference(data)
  const isInWork = isEditInPlace(data) && data.status !== 'failed'
  return type === 'image-generation' && !isExternalReference(data) && !isCanvasImageEditDerivedNode({ id, data }) && !isInWork
}
