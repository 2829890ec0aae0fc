import type { RefObject } from 'react'
import type { StoreApi } from 'zustand'
import type { CanvasNavigation } from '#canvas/canvas-navigator'
import type { CanvasDocument, CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import type { CanvasModuleActions } from '../../nodes/actions/canvas-module-actions'
import type { CanvasImportActions } from '../../nodes/import/canvas-import-actions'
import type { CanvasDeletionActions } from '../deletion/canvas-deletion-actions'
import type { CanvasGestureActions } from '../editing/canvas-gesture-actions'
import type { CanvasPasteActions } from '../editing/canvas-paste-actions'
import type { CanvasGraphInteractions } from '../graph/canvas-graph-interactions'
import type { CanvasGroupInteractions } from '../graph/canvas-group-interactions'
import type { CanvasViewportInteractions } from '../viewport/canvas-viewport-interactions'
import type { EditorState } from './editor-state'
import type { WorkbenchActions } from './workbench-actions'

/**
 * The editor of the open project: its document, its state, and everything that can be done with them. One object for as long
 * as the project is open; its functions never change.
 */
export interface CanvasEditor
  extends EditorCore,
    WorkbenchActions,
    CanvasModuleActions,
    CanvasGraphInteractions,
    CanvasGroupInteractions,
    CanvasViewportInteractions,
    CanvasDeletionActions,
    CanvasGestureActions,
    CanvasPasteActions,
    CanvasImportActions {}

/** What all actions build on. */
export interface EditorCore extends DocumentPersistence {
  /** What components subscribe to, through `useEditorState`. */
  readonly store: Pick<StoreApi<EditorState>, 'getState' | 'getInitialState' | 'subscribe'>
  /** The state as it is now, also in the middle of an event. */
  get: () => EditorState
  set: (patch: Partial<EditorState> | ((state: EditorState) => Partial<EditorState>)) => void

  /** The latest committed document, from which every change starts. */
  readonly documentRef: Readonly<RefObject<CanvasDocument>>
  readonly containerRef: RefObject<HTMLDivElement | null>
  readonly canvasNavigationRef: RefObject<CanvasNavigation | null>
  /** The panel below the selected node. */
  readonly nodeBottomPanelRef: RefObject<HTMLDivElement | null>
}

export interface DocumentPersistence {
  /** False when the workspace folder takes no changes: nothing has happened then, and the user has been told. */
  saveDocument: (document: CanvasDocument, commit?: CanvasHistoryCommit, options?: { updateProjectModifiedAt?: boolean }) => boolean
  /** Settles when everything committed so far is stored. */
  flushPersistence: () => Promise<void>
  /** Not an undo step. */
  updateViewport: (viewport: CanvasViewport) => void
  undo: () => void
  redo: () => void
}
