import { type Dispatch, type SetStateAction, useLayoutEffect, useMemo, useState } from 'react'
import { createStore, useStore } from 'zustand'
import { useLatest } from '#canvas/use-latest'
import { listExchangedWork } from '#interface-rules/canvas/work-replacements'
import type { CanvasSnapshot } from '#schema/canvas/canvas-snapshot'
import { useCanvasAdapter, useCanvasDocumentPersistence } from '../canvas-document'
import type { ProjectViewProps } from '../library/interface-parts'
import { followHistoryStep } from '../library/replaced-work/keep-replaced-work'
import type { CanvasEditor } from '../workbench/editor/canvas-editor'
import { createCanvasEditor } from '../workbench/editor/create-canvas-editor'
import { createEditorState, type EditorState } from '../workbench/editor/editor-state'
import { readProjectView } from '../workbench/editor/project-view'
import { useEditorSurroundings } from './use-editor-surroundings'
import { FEATURES } from './features'
import { tellOverwrittenWork, useOverwrittenWorkNotice } from './overwritten-work-notice'
import { runningExportIds } from '../library/film-exports'

/** Nothing carries anybody else's presence to this canvas, so nobody needs a name or a colour. */
const CURRENT_USER = { id: 'local', name: '', color: '' }

/** The editor of a project for as long as the component is mounted. */
export function useOpenCanvasEditor(props: ProjectViewProps): CanvasEditor {
  const { project } = props
  const { surroundings, stored } = useEditorSurroundings(project)
  const [store] = useState(() =>
    createStore<EditorState>(() => createEditorState(surroundings, { projectView: readProjectView(project.id) })),
  )
  const [{ documentRef, setSnapshot }] = useState(() => createDocumentHolder(store))
  const document = useStore(store, (state) => state.document)

  const { status, loadError, historyState, ...persistence } = useCanvasDocumentPersistence({
    adapter: useCanvasAdapter({ project, mode: surroundings.mode, currentUser: CURRENT_USER }),
    currentUser: CURRENT_USER,
    project,
    document,
    documentRef,
    setSnapshot,
    activeWorld: surroundings.activeWorld,
    ...stored,
    runningExportIds,
    onProjectTouched: () => props.onTouch(project.id),
    onReplaced: (by, windowIds) => windowIds.forEach((windowId) => tellOverwrittenWork(editor, by, { windowId })),
  })
  const canvasLoad = useMemo(() => ({ status, error: loadError }), [status, loadError])
  useLayoutEffect(() => store.setState({ ...surroundings, historyState, canvasLoad }), [store, surroundings, historyState, canvasLoad])

  const [lifetime] = useState(createLifetime)
  useLayoutEffect(() => lifetime.begin(), [lifetime])

  const latest = useLatest({ ...persistence, props })
  const [editor] = useState(() =>
    createCanvasEditor(
      {
        ...{ store, get: store.getState, set: store.setState, documentRef },
        isOpen: lifetime.isOpen,
        containerRef: { current: null },
        canvasNavigationRef: { current: null },
        nodeBottomPanelRef: { current: null },
        saveDocument: (...change) => latest.current.saveDocument(...change),
        flushPersistence: () => latest.current.flushPersistence(),
        updateViewport: (viewport) => latest.current.updateViewport(viewport),
        undo: () => showExchangedWork(() => takeStep('undo', () => latest.current.undo())),
        redo: () => showExchangedWork(() => takeStep('redo', () => latest.current.redo())),
        undoOnScreen: (windowId) => takeStep('undo', () => latest.current.undoOnScreen(windowId)),
        redoOnScreen: (windowId) => takeStep('redo', () => latest.current.redoOnScreen(windowId)),
        retryLoad: () => latest.current.retryLoad(),
        onBackToProjects: () => latest.current.props.onBack(),
        onProjectRename: (name) => latest.current.props.onRename(latest.current.props.project, name),
        onProjectActiveWorldChange: (worldId) => latest.current.props.onActiveWorldChange(latest.current.props.project, worldId),
      },
      FEATURES,
    ),
  )
  useOverwrittenWorkNotice(editor, project.id, status === 'ready')
  return editor

  function takeStep<Result>(direction: 'undo' | 'redo', step: () => Result): Result {
    const before = documentRef.current
    const result = step()
    followHistoryStep(store.getState(), direction, before, documentRef.current)
    return result
  }

  /** What an agent did may lie out of sight, and the user never saw it happen. */
  function showExchangedWork<Result>(step: () => Result): Result {
    const before = documentRef.current
    const result = step()
    editor.revealWindows(listExchangedWork(before, documentRef.current))
    return result
  }
}

/** Where the persistence puts the document: for actions at once, for components as state. */
function createDocumentHolder(store: { getState: () => EditorState; setState: (patch: Partial<EditorState>) => void }) {
  const setSnapshot: Dispatch<SetStateAction<CanvasSnapshot>> = (next) => {
    const { document, presence } = typeof next === 'function' ? next(store.getState()) : next
    store.setState({ document, presence })
  }
  return { documentRef: { current: store.getState().document }, setSnapshot }
}

/** A project can be shown anew with the same editor. */
function createLifetime() {
  let isOpen = false
  return {
    isOpen: () => isOpen,
    begin() {
      isOpen = true
      return () => {
        isOpen = false
      }
    },
  }
}
