import { isRecord, toRecord } from '#schema/record-reading'
import type { DraftAsset } from '#schema/records/draft-asset'
import type { CanvasDocument, CanvasWindow } from '#schema/canvas/canvas-document'

/** Null when the image node that made the draft is gone. */
export function renameDraftAssetSourceNodeInDocument(
  document: CanvasDocument,
  { sourceNodeId }: Pick<DraftAsset, 'sourceNodeId'>,
  name: string,
): CanvasDocument | null {
  const node = document.windows.find(({ id, type }) => id === sourceNodeId && type === 'image-generation')
  if (!node) return null
  const updatedAt = new Date().toISOString()
  return {
    ...document,
    updatedAt,
    windows: document.windows.map((window) => (window === node ? renameImageWindow(node, name, updatedAt) : window)),
  }
}

function renameImageWindow(window: CanvasWindow, name: string, updatedAt: string): CanvasWindow {
  const data = toRecord(window.data)
  return {
    ...window,
    title: name,
    updatedAt,
    data: isRecord(data.targetAsset) ? { ...data, targetAsset: { ...data.targetAsset, name } } : data,
  }
}
