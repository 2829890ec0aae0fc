import { isRecord } from '../../record-reading'
import type { CanvasWindow } from '../canvas-document'
import { asNode, type ImageGenerationData } from '../node-data'

/** An image node's data is its generation state; a world asset keeps one in a field, once it has generated. */
export function getImageGenerationTaskData(window: CanvasWindow | undefined): ImageGenerationData | undefined {
  const state = asNode(window, 'image-generation')?.data ?? asNode(window, 'world-asset')?.data.imageGeneration
  return isRecord(state) ? state : undefined
}

export function withImageGenerationTaskData(window: CanvasWindow, state: ImageGenerationData): CanvasWindow {
  if (window.type === 'world-asset') return { ...window, data: { ...window.data, imageGeneration: state } }
  return window.type === 'image-generation' ? { ...window, data: state } : window
}
