import type { MouseEvent } from 'react'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { CanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { JsonRecord } from '#schema/record-reading'
import type { GeneratedScript } from '#schema/scripts/generated-script'
import type { ModuleDefinition, NodeRequest, NodeUpdater } from './module-definition'

/** How nodes are made and how what they hold is changed. Ids are answered only for nodes that are on the canvas now. */
export interface CanvasModuleActions {
  /** In world units. */
  getCanvasCenter: () => CanvasPoint
  /** Opens the canvas's menu, unless a node was clicked. */
  handleContextMenu: (event: MouseEvent) => void

  createModuleFromMenu: (definition: ModuleDefinition, position?: CanvasPoint) => void
  createModuleByType: (type: string) => void
  /** A node with exactly this data, in the middle of the canvas unless a place is given. */
  createModuleWithData: (type: string, data: JsonRecord, position?: CanvasPoint, title?: string) => string | undefined
  /** A text and a script that are connected, on an empty canvas. */
  createStoryScriptStarter: () => void
  /** A node beside the one that asks for it. What `patchSource` answers is written into the asking node. */
  createModuleFromRequest: (
    source: CanvasWindow,
    request: NodeRequest,
    patchSource?: (windowId: string, sourceData: JsonRecord) => JsonRecord,
  ) => string | undefined
  /** A node made from another one, and connected to it for good. */
  createConnectedModuleFromRequest: (source: CanvasWindow, request: NodeRequest) => string | undefined
  /** Gives the script beside a text node that text, and makes the script when there is none. */
  prepareScriptFromTextWindow: (windowId: string, text: string, options?: PrepareScriptOptions) => string | undefined
  /** Goes to the text that feeds a script, and makes it when there is none. */
  prepareTextForScriptWindow: (windowId: string) => string | undefined
  createWorldAssetWindow: (asset: JsonRecord, position?: CanvasPoint, targetWindowId?: string) => void
  /** Connected into the target, where there is one. */
  createWorldAssetWindows: (assets: readonly JsonRecord[], position?: CanvasPoint, targetWindowId?: string) => void

  updateWindow: (windowId: string, update: NodeUpdater, commit?: CanvasHistoryCommit) => void
  updateWindowData: (windowId: string, patch: JsonRecord, commit?: CanvasHistoryCommit) => void
  /** Where an image generation stands, also that of a world asset. Makes no undo step. */
  updateImageGenerationTaskData: (windowId: string, patch: JsonRecord, commit?: CanvasHistoryCommit) => void
  updateScriptNodeScript: (windowId: string, script: GeneratedScript, patch?: JsonRecord, commit?: CanvasHistoryCommit) => void
}

export interface PrepareScriptOptions {
  /** False stays with the text. */
  selectScript?: boolean
  editorMode?: 'editing' | 'choice'
}
