/*
 * Switches the project between its views and leads from a node's id to that node on the canvas.
 * Both actions call other groups through `editor` when they run, since those are not there yet at
 * creation.
 */
import type { CanvasEditor } from './canvas-editor'
import { type ProjectView, storeProjectView } from './project-view'

export interface ProjectViewActions {
  changeProjectView: (view: ProjectView) => void
  /** Selects a node alone and goes to it on the canvas. */
  showNodeInCanvas: (windowId: string) => void
}

export function createProjectViewActions(editor: CanvasEditor): ProjectViewActions {
  const { get, set, documentRef } = editor

  function changeProjectView(projectView: ProjectView) {
    editor.cancelConnectionGesture()
    set({ projectView, contextMenu: null })
    storeProjectView(get().project.id, projectView)
  }

  return {
    changeProjectView,
    showNodeInCanvas(windowId) {
      // An unknown id leaves selection, view and stored choice as they are.
      if (!documentRef.current.windows.some(({ id }) => id === windowId)) return
      editor.selectWindowsByIds([windowId], { selectMatchingGroup: false })
      changeProjectView('canvas')
      editor.focusWindow(windowId)
    },
  }
}
