import type { CanvasPoint } from '#canvas/canvas-point'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasMediaKind } from '../module-definition'

/** Makes nodes of what comes from outside. Each import tells the user itself what went wrong. */
export interface CanvasImportActions {
  /** Files that lie on the disk, of any kind. */
  importFiles: (files: readonly File[], position: CanvasPoint) => Promise<void>
  /** True when a node was made. */
  importClipboardImage: (image: Blob, position: CanvasPoint) => Promise<boolean>
  createTextNode: (text: string, position: CanvasPoint, sourceDocument?: JsonRecord) => boolean
  /** Pictures, videos and sounds: a new node for each. */
  importExternalMedia: (files: readonly File[], position: CanvasPoint) => Promise<void>
  /** True when the node shows the file now. */
  replaceExternalMedia: (windowId: string, kind: CanvasMediaKind, file: File) => Promise<boolean>
}
