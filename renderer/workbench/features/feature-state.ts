import { createStore, type StoreApi, useStore } from 'zustand'
import type { CanvasEditor } from '../editor/canvas-editor'
import { useCanvasEditor } from '../editor/editor-context'
import { perEditor } from './per-editor'

/** What a feature shows of one open project. It begins anew whenever a project is opened. */
export interface FeatureState<Value> {
  get: (editor: CanvasEditor) => Value
  set: (editor: CanvasEditor, value: Value) => void
  subscribe: (editor: CanvasEditor, listener: (value: Value) => void) => () => void
  useValue: () => Value
}

export const createFeatureState = <Value>(first: Value): FeatureState<Value> => stateOver(perEditor(() => createStore(() => first)))

/** The state of a dialog that is open for one node, or null. It closes when the node goes: by deletion, undo or another writer. */
export function createNodeDialogState<Opened extends { windowId: string } = { windowId: string }>(): FeatureState<Opened | null> {
  return stateOver(
    perEditor((editor) => {
      const dialog = createStore<Opened | null>(() => null)
      editor.store.subscribe(({ document }, before) => {
        const opened = dialog.getState()
        if (!opened || document.windows === before.document.windows) return
        if (!document.windows.some(({ id }) => id === opened.windowId)) dialog.setState(null, true)
      })
      return dialog
    }),
  )
}

function stateOver<Value>(storeOf: (editor: CanvasEditor) => StoreApi<Value>): FeatureState<Value> {
  return {
    get: (editor) => storeOf(editor).getState(),
    set: (editor, value) => storeOf(editor).setState(() => value, true),
    subscribe: (editor, listener) => storeOf(editor).subscribe(listener),
    useValue: () => useStore(storeOf(useCanvasEditor())),
  }
}
