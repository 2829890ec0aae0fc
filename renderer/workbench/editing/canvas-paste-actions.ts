import type { CanvasPoint } from '#canvas/canvas-point'
import type { LocalCanvasMediaVersion } from '#schema/records/canvas-media-version'
import type { CanvasMediaKind } from '../../nodes/module-definition'

/** Brings onto the canvas what the user pastes, drops or chooses, and brings back earlier media of a node. */
export interface CanvasPasteActions {
  importCanvasDrop: (input: CanvasDropInput, position: CanvasPoint) => Promise<void>
  requestCanvasPaste: (position?: CanvasPoint) => Promise<void>
  handleNativePaste: (event: ClipboardEvent) => Promise<void>
  requestCanvasUpload: (position?: CanvasPoint) => Promise<void>
  requestMediaUpload: (windowId: string, kind: CanvasMediaKind) => Promise<void>
  activateMediaVersion: (version: LocalCanvasMediaVersion) => Promise<void>
}

/** What a drop or a paste holds. */
export interface CanvasDropInput {
  files: readonly File[]
  html: string
  uriList: string
  plainText: string
  downloadUrl: string
}
