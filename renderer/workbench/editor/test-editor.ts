/*
 * Builds a working editor without a stored project, for tests. The real `createCanvasEditor` gets
 * a core whose document lives in a ref and a zustand store, with a real history manager behind
 * undo and redo. Edits pass through `saveDocument` and history steps through `step`; both settle
 * the document and end in `show`, which keeps ref and store on the same document. Tests steer
 * refusal and closing through two flags on the returned object.
 */
import { createStore } from 'zustand'
import { type CanvasDocument, createEmptyDocument } from '#schema/canvas/canvas-document'
import { type CanvasHistoryCommit, ignoredCanvasHistoryCommit } from '#schema/canvas/canvas-history-commit'
import { CanvasHistoryManager } from '#interface-rules/canvas/canvas-history-manager'
import { PROJECT_DOCUMENT_STORAGE_PREFIX } from '#schema/records/project'
import { findText } from '../../foundation/texts/messages'
import { createModuleDefinitions } from '../../nodes/module-definitions'
import type { CanvasEditor } from './canvas-editor'
import { createCanvasEditor } from './create-canvas-editor'
import { createEditorState, type EditorState, type EditorSurroundings } from './editor-state'
import { nodesFeature } from '../../nodes/feature'
import { type CanvasFeature, cardsOf } from '../features/canvas-feature'
import { settleCanvasDocument } from '#schema/canvas/settle-canvas-document'

export interface TestEditor extends CanvasEditor {
  /** What was committed, in order. */
  commits: CanvasHistoryCommit[]
  /** Stands for a workspace folder that takes no changes. */
  refusesChanges: boolean
  /** Stands for a project that the user has left. */
  isClosed: boolean
}

/** An editor on a document in memory, with real undo. */
export function createTestEditor(
  document: Partial<CanvasDocument> = {},
  state: Partial<EditorState> = {},
  features: readonly CanvasFeature[] = [],
): TestEditor {
  const surroundings = createTestSurroundings(features)
  const first = { ...createEmptyDocument('solo'), ...document }
  // `state` is spread last and wins over the defaults. A document belongs in the first parameter,
  // because the ref starts from that one.
  const store = createStore(() => createEditorState(surroundings, { document: first, ...state }))
  const history = new CanvasHistoryManager()
  const documentRef = { current: first }
  const commits: CanvasHistoryCommit[] = []

  function show(next: CanvasDocument | undefined) {
    if (!next) return
    // The ref is written before the store, whose subscribers run synchronously and may read the
    // ref. The history state is read here too, so callers must have changed the history before.
    documentRef.current = next
    store.setState({ document: next, historyState: history.getState() })
  }

  // When the history has no step to give, undefined passes through and nothing changes.
  const step = (next: CanvasDocument | undefined) => show(next && settleCanvasDocument(next, documentRef.current))

  const editor = createCanvasEditor(
    {
      ...{ store, get: store.getState, set: store.setState, documentRef },
      // `testEditor` is assigned only after the editor is built, so this function and
      // `saveDocument` must not be called by a fill or a factory during creation.
      isOpen: () => !testEditor.isClosed,
      containerRef: { current: null },
      canvasNavigationRef: { current: null },
      nodeBottomPanelRef: { current: null },
      saveDocument(changed, commit = ignoredCanvasHistoryCommit('system.unspecified')) {
        // Only commits with the source `user` are refused; others still go through. A refused one
        // leaves document, history and `commits` untouched.
        if (testEditor.refusesChanges && commit.source === 'user') return false
        const next = settleCanvasDocument(changed, documentRef.current)
        // Recorded before `show`, while the ref still holds the document from before the edit.
        history.record(documentRef.current, next, commit)
        commits.push(commit)
        show(next)
        return true
      },
      flushPersistence: async () => {},
      // Bypasses history and `commits`, so moving the view adds no undo step.
      updateViewport: (viewport) => show({ ...documentRef.current, viewport }),
      undo() {
        step(history.undo(documentRef.current))
        // Read after the step, so it tells of the undo that has just run.
        return history.takenWithResults
      },
      redo: () => step(history.redo(documentRef.current)),
      undoOnScreen: (windowId) => step(history.undo(documentRef.current, windowId)),
      redoOnScreen: (windowId) => step(history.redo(documentRef.current, windowId)),
      retryLoad() {},
      onBackToProjects() {},
      onProjectRename: async () => {},
      onProjectActiveWorldChange: async () => {},
    },
    [nodesFeature, ...features],
  )
  // The flags are put on the editor itself, so setting one in a test is seen at once by the
  // functions above.
  const testEditor: TestEditor = Object.assign(editor, { commits, refusesChanges: false, isClosed: false })
  return testEditor
}

function createTestSurroundings(features: readonly CanvasFeature[]): EditorSurroundings {
  // A key without a text is returned as it is.
  const t: EditorSurroundings['t'] = (key) => findText(key)?.en ?? key
  const moduleDefinitions = createModuleDefinitions(t, { cards: cardsOf(features) })
  const createdAt = '2026-01-01T00:00:00.000Z'
  const project = { id: 'project', workspaceId: 'workspace', name: 'Harbour', activeWorldId: null, createdAt, updatedAt: createdAt }
  return {
    project: { ...project, documentStorageKey: `${PROJECT_DOCUMENT_STORAGE_PREFIX}project` },
    mode: 'solo',
    activeWorld: null,
    activeWorldLoading: false,
    worldAssetGenerationStates: [],
    locale: 'en',
    t,
    moduleDefinitions,
    moduleDefinitionMap: new Map(moduleDefinitions.map((definition) => [definition.type, definition])),
    generationModeDefault: 'local_byok',
  }
}
