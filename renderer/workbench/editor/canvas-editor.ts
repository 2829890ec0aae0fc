import type { RefObject } from 'react'
import type { StoreApi } from 'zustand'
import type { CanvasNavigation } from '#canvas/canvas-navigator'
import type { CanvasDocument } from '#schema/canvas/canvas-document'
import type { CanvasDocumentPersistence } from '../../canvas-document'
import type { CanvasDeletionActions } from '../deletion/canvas-deletion-actions'
import type { CanvasGestureActions } from '../editing/canvas-gesture-actions'
import type { CanvasPasteActions } from '../editing/canvas-paste-actions'
import type { MediaVersionActions } from '../editing/media-version-actions'
import type { SmartLayoutActions } from '../editing/smart-layout-actions'
import type { NodeActivation } from '../node-actions/node-activation'
import type { NodeCreation } from '../node-actions/node-creation'
import type { NodeUpdates } from '../node-actions/node-updates'
import type { StoryScriptActions } from '../node-actions/story-script-actions'
import type { WorldAssetNodes } from '../node-actions/world-asset-nodes'
import type { ConnectionGestures } from '../graph/connection-gestures'
import type { ConnectionSelection } from '../graph/connection-selection'
import type { NodeCopying } from '../graph/node-copying'
import type { NodeNaming } from '../graph/node-naming'
import type { CollectionDrag } from '../groups/collection-drag'
import type { GroupArrangement } from '../groups/group-arrangement'
import type { GroupComposition } from '../groups/group-composition'
import type { GroupEditing } from '../groups/group-editing'
import type { CanvasSelectionActions } from '../viewport/canvas-selection-actions'
import type { CanvasViewportInteractions } from '../viewport/canvas-viewport-interactions'
import type { EditorState } from './editor-state'
import type { ProjectViewActions } from './project-view-actions'
import type { WorkbenchActions } from './workbench-actions'

/**
 * The editor of the open project: its document, its state, and everything that can be done with them. One object for as long
 * as the project is open; its functions never change. It holds canvas editing only: features keep their actions in `perEditor`.
 */
export interface CanvasEditor
  extends EditorCore,
    WorkbenchActions,
    ProjectViewActions,
    SmartLayoutActions,
    NodeActivation,
    NodeCreation,
    NodeUpdates,
    StoryScriptActions,
    WorldAssetNodes,
    ConnectionGestures,
    ConnectionSelection,
    NodeCopying,
    NodeNaming,
    CollectionDrag,
    GroupArrangement,
    GroupComposition,
    GroupEditing,
    CanvasSelectionActions,
    CanvasViewportInteractions,
    CanvasDeletionActions,
    CanvasGestureActions,
    CanvasPasteActions,
    MediaVersionActions {}

/** What all actions build on. */
export interface EditorCore extends DocumentPersistence, ProjectActions {
  /** What components subscribe to, through `useEditorState`. */
  readonly store: Pick<StoreApi<EditorState>, 'getState' | 'getInitialState' | 'subscribe'>
  /** The state as it is now, also in the middle of an event. */
  get: () => EditorState
  set: (patch: Partial<EditorState> | ((state: EditorState) => Partial<EditorState>)) => void
  /** False once the user has left the project. What ends only then changes nothing and says nothing. */
  isOpen: () => boolean

  /** The latest committed document, from which every change starts. */
  readonly documentRef: Readonly<RefObject<CanvasDocument>>
  readonly containerRef: RefObject<HTMLDivElement | null>
  readonly canvasNavigationRef: RefObject<CanvasNavigation | null>
  /** The panel below the selected node. */
  readonly nodeBottomPanelRef: RefObject<HTMLDivElement | null>
}

export type DocumentPersistence = Omit<CanvasDocumentPersistence, 'status' | 'loadError' | 'historyState'>

/** What the editor can ask of the program around it. Both promises reject when it fails. */
export interface ProjectActions {
  onBackToProjects: () => void
  onProjectRename: (name: string) => Promise<unknown>
  onProjectActiveWorldChange: (worldId: string | null) => Promise<unknown>
}
