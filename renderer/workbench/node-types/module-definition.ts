import type { ComponentType } from 'react'
import type { WindowModule } from '#schema/canvas/create-window-from-module'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { WorkbenchNodeType } from './node-definitions'
import type { GenerationTaskControl } from '../features/generation-task-slot'

export type ScriptWorkspace = 'assets' | 'prompts'

/** What the editor knows of a type of node. */
export interface ModuleDefinition extends WindowModule {
  /** Answers a new record each time, so that no two nodes share one. */
  createInitialData: () => JsonRecord
  /** Draws what is inside the node's frame. */
  Component: ComponentType<NodeModuleProps>
}

export type NodeCards = Partial<Record<WorkbenchNodeType, ModuleDefinition['Component']>>

/** Actions may be missing where a card is shown outside the editor. */
export interface NodeModuleProps {
  windowId: string
  /** The stored data and, for world assets, what is only shown. It is never written back as a whole. */
  data: JsonRecord
  /** An undo step of the user's. */
  updateData: (patch: JsonRecord) => void
  /** For what the card finds out by itself. */
  noteData: (patch: JsonRecord) => void
  actions: NodeModuleActions
  state: NodeModuleState
}

export interface NodeModuleActions {
  /** The node's main action, like a double click. */
  activateWindow?: (windowId: string) => void
  createModule?: (request: NodeRequest) => string | undefined
  prepareScriptFromText?: (windowId: string) => string | undefined
  prepareTextForScript?: (windowId: string) => string | undefined
  setTextEditorExpanded?: (windowId: string, expanded: boolean) => void
  /** Writes the storyboard of a script node. */
  writeScript?: ((windowId: string) => void) | undefined
  openScriptDialog?: ((windowId: string, workspace?: ScriptWorkspace) => void) | undefined
  openComposition?: ((windowId: string) => void) | undefined
  openDirectorStage?: ((windowId: string) => void) | undefined
  cancelTask?: GenerationTaskControl['stopQueuedGenerationTask'] | undefined
  requestMediaUpload?: (windowId: string, kind: CanvasMediaKind) => void
}

export interface NodeModuleState {
  selected: boolean
  editing: boolean
  editorExpanded: boolean
  /** Larger than nodes of its type begin. */
  expanded: boolean
  inputConnectionCount: number
  /** Of scripts: all their shots have videos. */
  hasAllShotVideos: boolean | undefined
  /** Media may load and play. */
  mediaActive: boolean
  mediaDetail: 'thumbnail' | 'preview'
}

export type CanvasMediaKind = 'image' | 'video' | 'audio'

/** A node that is to be made from another one. */
export interface NodeRequest {
  type: string
  title?: string | undefined
  /** Takes the place of the type's initial data. */
  data?: JsonRecord | undefined
  position?: CanvasPoint | undefined
}
