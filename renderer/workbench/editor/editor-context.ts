import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import { useLastingSelection } from '../../foundation/use-lasting'
import type { CanvasEditor } from './canvas-editor'
import type { EditorState } from './editor-state'

export const EditorContext = createContext<CanvasEditor | null>(null)

export function useCanvasEditor(): CanvasEditor {
  const editor = useContext(EditorContext)
  if (!editor) throw new Error('useCanvasEditor must be used inside the canvas workbench.')
  return editor
}

/** Renders again only when what is selected changes. Objects and lists are compared by what they hold. */
export function useEditorState<T>(select: (state: EditorState) => T): T {
  return useStore(useCanvasEditor().store, useLastingSelection(select))
}
