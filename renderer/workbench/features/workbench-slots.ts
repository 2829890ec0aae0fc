import type { WorldAssetEditorTarget } from '#interface-rules/image-editing/image-management'
import type { WantedPlace } from '../node-actions/new-node'
import type { CanvasMediaKind, ScriptWorkspace } from '../node-types/module-definition'
import { createSlot } from './slot'

/** Makes nodes of what comes from outside. Each import tells the user itself what went wrong. */
export interface CanvasImport {
  /** Files that lie on the disk, of any kind. */
  importFiles: (files: readonly File[], position: WantedPlace) => Promise<void>
  /** A picture without a file. True when a node was made. */
  importClipboardImage: (image: Blob, position: WantedPlace) => Promise<boolean>
  /** Into the selected text node while that is empty, else into a new one. True when a node has it now. */
  placeText: (text: string, position: WantedPlace) => boolean
  /** True when the node shows the file now. */
  replaceExternalMedia: (windowId: string, kind: CanvasMediaKind, file: File) => Promise<boolean>
}

export const canvasImportSlot = createSlot<CanvasImport>()

export interface WorldAccess {
  /** Lets the user choose a world for the project; true when one was bound. */
  requestWorldSelect: () => Promise<boolean>
  /** Shows the assets of the project's world, from which nodes are made. */
  openWorldAssets: () => void
  closeWorldAssets: () => void
}

export const worldAccessSlot = createSlot<WorldAccess>()

// The full-screen editors of nodes.
export const scriptDialogSlot = createSlot<(windowId: string, workspace?: ScriptWorkspace) => void>()
export const compositionDialogSlot = createSlot<(windowId: string) => void>()
export const directorStageSlot = createSlot<(windowId: string) => void>()

/** Opens the editor for a style of the user's own, in the project's world. */
export const customStyleEditorSlot = createSlot<() => void>()

export interface PolishedPrompt {
  prompt: string
  optimizedAt: string
  provider: string
  model: string
}

/** Has a text model rewrite the prompt of a video. It changes nothing on the node, and rejects when it fails. */
export const videoPromptPolishSlot =
  createSlot<(windowId: string, prompt: string, options: { modelId?: string | undefined }) => Promise<PolishedPrompt>>()

/** Opens the assets of a text node's story. */
export const novelAssetsDialogSlot = createSlot<(windowId: string) => void>()

/** Opens the editor of a character, scene or prop over the canvas. */
export const worldAssetEditorSlot = createSlot<(target: WorldAssetEditorTarget) => void>()
