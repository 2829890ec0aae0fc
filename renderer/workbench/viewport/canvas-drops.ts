/*
 * Handles drags and drops on the canvas and on single nodes. While a drag is under way only its
 * types are judged; its content is read on the drop. An asset of a world becomes a node at once,
 * and anything else that is accepted goes to the editor's importer. Each handler claims an event
 * by preventDefault and leaves the others to the browser or to an outer handler.
 */
import type { DragEvent } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import { isReferenceConsumerType } from '#schema/canvas/sync-world-asset-references'
import { readWorldAssetDragData, worldAssetDragMime } from '../../library/worlds/world-asset-drag'
import type { CanvasEditor } from '../editor/canvas-editor'
import { classifyCanvasDrop } from './classify-canvas-drop'

/** Takes what is dropped on the canvas. */
export interface CanvasDrops {
  handleCanvasDragOver: (event: DragEvent<HTMLElement>) => void
  /** At the pointer, unless another position is given. */
  handleCanvasDrop: (event: DragEvent<HTMLElement>, position?: CanvasPoint) => void
  /** Takes assets of a world alone; the canvas takes the rest. */
  handleWorldAssetDropOnWindow: (event: DragEvent<HTMLElement>, target: CanvasWindow) => void
}

export function createCanvasDrops(editor: CanvasEditor): CanvasDrops {
  return {
    handleCanvasDragOver(event) {
      // Browsers keep the data itself hidden until the drop, so the types have to do. Without
      // preventDefault on dragover, no drop event would follow.
      if (!classifyCanvasDrop(event.dataTransfer.types, worldAssetDragMime)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
    },
    handleCanvasDrop(event, position = editor.screenToWorld(event.clientX, event.clientY)) {
      const asset = readWorldAssetDragData(event.dataTransfer)
      if (asset) {
        event.preventDefault()
        editor.createWorldAssetWindow(asset, position)
        return
      }
      const input = readDropInput(event.dataTransfer)
      // Plain text by itself is not imported, but it goes along when files, HTML or a link come
      // with it.
      if (input.files.length === 0 && !input.html && !input.uriList && !input.downloadUrl) return
      event.preventDefault()
      void editor.importCanvasDrop(input, position)
    },
    handleWorldAssetDropOnWindow(event, target) {
      const asset = readWorldAssetDragData(event.dataTransfer)
      if (!asset) return
      event.preventDefault()
      // Keeps the event from reaching the canvas around the node, whose own handler would make a
      // second node from the same asset.
      event.stopPropagation()
      const position = editor.screenToWorld(event.clientX, event.clientY)
      // A target that takes no references still gets the new node beside it, only without a
      // connection.
      editor.createWorldAssetWindow(asset, position, isReferenceConsumerType(target.type) ? target.id : undefined)
    },
  }
}

/**
 * Has to run while the drop event is being handled, because the browser closes the transfer
 * afterwards and the import goes on for longer.
 */
function readDropInput(transfer: DataTransfer) {
  return {
    files: [...transfer.files],
    html: transfer.getData('text/html'),
    uriList: transfer.getData('text/uri-list'),
    plainText: transfer.getData('text/plain'),
    downloadUrl: transfer.getData('DownloadURL'),
  }
}
