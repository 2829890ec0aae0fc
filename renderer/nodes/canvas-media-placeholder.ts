import type { JsonRecord } from '#schema/record-reading'
import type { CanvasRenderDetail } from './canvas-render-plan'

const TRACES_OF_WORK = [
  'canvasRole',
  'imageBlobHash',
  'imageUrl',
  'videoBlobHash',
  'resultUrl',
  'generationError',
  'assetStoreError',
  'generationRunId',
  'generationTaskId',
] as const

/** An image or video node that nothing has happened to yet. */
export function isCanvasMediaIdlePlaceholder(data: JsonRecord): boolean {
  return data.status === 'idle' && TRACES_OF_WORK.every((key) => !data[key])
}

/** Whether an image or video node is drawn with its whole card, which is light while it is empty. */
export function shouldRenderCanvasMediaModule(node: { renderDetail: CanvasRenderDetail; data: JsonRecord }): boolean {
  return node.renderDetail === 'full' || isCanvasMediaIdlePlaceholder(node.data)
}
