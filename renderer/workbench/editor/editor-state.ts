import type { CanvasSize } from '#schema/canvas/canvas-bounds'
import { type CanvasDocument, type CanvasMode, type CanvasViewport } from '#schema/canvas/canvas-document'
import type { CanvasHistoryState } from '#interface-rules/canvas/canvas-history-manager'
import type { CanvasPresence } from '#schema/canvas/canvas-snapshot'
import type { GenerationMode } from '#schema/generation/media-requests'
import type { VideoAspectRatioId } from '#schema/production/shots/shot-generation-contract'
import type { LocalProject } from '#schema/records/project'
import type { WorldAssetGenerationState, WorldBundle } from '#schema/records/world'
import type { CanvasPoint } from '#canvas/canvas-point'
import type { SnapGuide } from '#canvas/resolve-canvas-bounds-snap'
import type { WindowGestureKind } from '#canvas/window-gesture'
import type { Locale } from '../../foundation/texts/text-tree'
import type { Translate } from '../../foundation/texts/i18n'
import { createWorkbenchDocument } from './create-workbench-document'
import type { ModuleDefinition } from '../node-types/module-definition'
import type { CanvasContextMenuRecord } from '../add-node/canvas-context-menu'
import type { CanvasToolMode } from '../chrome/tool-mode-switch'
import type { CanvasDeletionPlan } from '../deletion/canvas-deletion-plan'
import type { PendingSmartLayout } from '../editing/smart-layout-actions'
import type { CanvasNodeMediaPreviewRecord } from '../media-preview/canvas-node-media-preview'
import type { ProjectView } from './project-view'

/** What the editor of the open project shows. It begins anew whenever a project is opened. */
export interface EditorState
  extends EditorSurroundings,
    CanvasSelection,
    ConnectionDraft,
    CanvasGestures,
    FocusTransition,
    OpenPanels,
    SmartLayoutDecision {
  /** The latest committed document, like `documentRef` of the editor. */
  document: CanvasDocument
  presence: CanvasPresence[]
  historyState: CanvasHistoryState
  /** Until the canvas is ready, the document is an empty one. Edits of it are kept; after a failure there are none. */
  canvasLoad: { status: 'loading' | 'ready' | 'failed'; error: unknown }
  /** Of the canvas on the screen, in pixels. */
  viewportSize: CanvasSize
  projectView: ProjectView
}

/** What comes from the program around the editor. Only the root writes it. */
export interface EditorSurroundings {
  project: LocalProject
  mode: CanvasMode
  /** The world that the project is bound to; null also while it is being read. */
  activeWorld: WorldBundle | null
  activeWorldLoading: boolean
  /** The last image generation of each of its assets, as the store knows it. */
  worldAssetGenerationStates: readonly WorldAssetGenerationState[]
  locale: Locale
  t: Translate
  /** What nodes can be made, in the order of the menus. */
  moduleDefinitions: readonly ModuleDefinition[]
  moduleDefinitionMap: ReadonlyMap<string, ModuleDefinition>
  /** Where new nodes generate unless the user chooses otherwise. */
  generationModeDefault: GenerationMode
  /** The format of the show that the project makes in its world, where that is settled. */
  showAspectRatioId?: VideoAspectRatioId | undefined
}

/** At most one of the four is set. */
export interface CanvasSelection {
  selectedWindowId: string | null
  /** Several nodes that are in no group of their own. */
  selectedWindowIds: readonly string[]
  selectedGroupId: string | null
  selectedConnectionId: string | null
}

export const NOTHING_SELECTED: CanvasSelection = {
  selectedWindowId: null,
  selectedWindowIds: [],
  selectedGroupId: null,
  selectedConnectionId: null,
}

export const selectOnlyWindow = (windowId: string): CanvasSelection => ({ ...NOTHING_SELECTED, selectedWindowId: windowId })

/** A connection that is being drawn. It has one anchor: the node it leaves, the node it enters, or a group whose videos it takes along. */
export interface ConnectionDraft {
  connectingFromWindowId: string | null
  connectingToWindowId: string | null
  connectingFromGroupId: string | null
  /** Both ends of the line, in world units. */
  connectionStartPoint: CanvasPoint | null
  connectionDraftPoint: CanvasPoint | null
}

export const NO_CONNECTION_DRAFT: ConnectionDraft = {
  connectingFromWindowId: null,
  connectingToWindowId: null,
  connectingFromGroupId: null,
  connectionStartPoint: null,
  connectionDraftPoint: null,
}

export const isConnecting = (state: ConnectionDraft) =>
  Boolean(state.connectingFromWindowId ?? state.connectingToWindowId ?? state.connectingFromGroupId)

export interface CanvasGestures {
  activeWindowGesture: { windowId: string; kind: WindowGestureKind } | null
  draggingGroupId: string | null
  looseSelectionDragging: boolean
  marqueeSelection: MarqueeSelection | null
  snapToGridEnabled: boolean
  snapGuides: readonly SnapGuide[]
  canvasToolMode: CanvasToolMode
  /** A held key switches to the other tool. */
  temporaryToolSwitchActive: boolean
  /** The text node that is being written in. */
  editingTextWindowId: string | null
}

/** Screen points are pixels from the canvas's top-left corner. */
export interface MarqueeSelection {
  startScreen: CanvasPoint
  currentScreen: CanvasPoint
  startWorld: CanvasPoint
  currentWorld: CanvasPoint
}

/** An animated move of the viewport. */
export interface FocusTransition {
  focusTransitioning: boolean
  /** Decides what is drawn during the move. */
  focusTransitionRenderViewport: CanvasViewport | null
  focusTransitionLightweight: boolean
  focusTransitionSettling: boolean
}

export interface OpenPanels {
  contextMenu: CanvasContextMenuRecord | null
  modulePickerOpen: boolean
  shortcutsOpen: boolean
  /** The text node that is open large. */
  expandedTextWindowId: string | null
  mediaPreview: CanvasNodeMediaPreviewRecord | null
  /** A deletion that the user has yet to confirm. */
  pendingCanvasDeletion: { kind: 'node' | 'selection' | 'group'; plan: CanvasDeletionPlan } | null
}

export interface SmartLayoutDecision {
  smartLayoutScope: 'canvas' | 'selection'
  smartLayoutConfirmOpen: boolean
  /** The last layout, until the user has decided about it. */
  pendingSmartLayout: PendingSmartLayout | null
}

export function createEditorState(surroundings: EditorSurroundings, own: Partial<EditorState> = {}): EditorState {
  return {
    ...surroundings,
    document: createWorkbenchDocument(surroundings.mode, surroundings.project.name),
    presence: [],
    historyState: { canUndo: false, canRedo: false, undoCount: 0, redoCount: 0, undoScreens: [], redoScreens: [] },
    canvasLoad: { status: 'loading', error: undefined },
    viewportSize: { width: 0, height: 0 },
    projectView: 'canvas',
    ...NOTHING_SELECTED,
    ...NO_CONNECTION_DRAFT,
    activeWindowGesture: null,
    draggingGroupId: null,
    looseSelectionDragging: false,
    marqueeSelection: null,
    snapToGridEnabled: false,
    snapGuides: [],
    canvasToolMode: 'select',
    temporaryToolSwitchActive: false,
    editingTextWindowId: null,
    focusTransitioning: false,
    focusTransitionRenderViewport: null,
    focusTransitionLightweight: false,
    focusTransitionSettling: false,
    contextMenu: null,
    modulePickerOpen: false,
    shortcutsOpen: false,
    expandedTextWindowId: null,
    mediaPreview: null,
    pendingCanvasDeletion: null,
    smartLayoutScope: 'canvas',
    smartLayoutConfirmOpen: false,
    pendingSmartLayout: null,
    ...own,
  }
}
