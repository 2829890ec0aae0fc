/*
 * Renders the component that a node's module definition names and hands it the data to show, the
 * functions that write to the editor, and a state object. The functions are built once per editor
 * and window id, and those that depend on the node look it up in the document when they are
 * called, so they don't act on the window of an earlier render. Answers are undefined when the
 * node is gone.
 */
import { useMemo } from 'react'
import type { CanvasWindow } from '#schema/canvas/canvas-document'
import type { JsonRecord } from '#schema/record-reading'
import type { CanvasEditor } from '../../workbench/editor/canvas-editor'
import { useCanvasEditor } from '../../workbench/editor/editor-context'
import { readNodeText } from '../../workbench/node-actions/change-node-text'
import type { ModuleDefinition, NodeModuleActions, NodeModuleProps, NodeModuleState } from '../../workbench/node-types/module-definition'
import { compositionDialogSlot, directorStageSlot, scriptDialogSlot } from '../../workbench/features/workbench-slots'
import { generationTaskSlot } from '../../workbench/features/generation-task-slot'
import { scriptGenerationSlot } from '../../workbench/features/script-generation-slots'
import { useArrivalKey } from '../media/arrived-media'
import { nodeNotes } from '../media/node-notes'

/**
 * The two omitted fields are worked out here: `editorExpanded` from `textEditorExpanded`, and
 * `expanded` from the node's size.
 */
export interface WorkbenchNodeModuleProps extends Omit<NodeModuleState, 'editorExpanded' | 'expanded'> {
  window: CanvasWindow
  definition: ModuleDefinition
  /** What the card shows, which may be more than the node stores. */
  data: JsonRecord
  textEditorExpanded: boolean
}

/** A node's whole card, with everything that it can do. */
export function WorkbenchNodeModule({ window, definition, data, textEditorExpanded, ...state }: WorkbenchNodeModuleProps) {
  const editor = useCanvasEditor()
  const { id, width, height } = window
  // One side larger than the default is enough for `expanded`: with a default of 320 by 200, a
  // node of 321 by 100 is expanded and one of exactly 320 by 200 isn't.
  const { Component, defaultSize } = definition
  const { updateData, noteData, ...actions } = useMemo(() => bindToNode(editor, id), [editor, id])
  // Serves as the React key, so a change of it mounts the component anew and drops its local
  // state.
  const arrivalKey = useArrivalKey(data)
  return (
    <Component
      key={arrivalKey}
      windowId={id}
      data={data}
      updateData={updateData}
      noteData={noteData}
      actions={actions}
      state={{ ...state, editorExpanded: textEditorExpanded, expanded: width > defaultSize.width || height > defaultSize.height }}
    />
  )
}

/** What the card of a node may do with the editor. It reads the node anew each time. */
function bindToNode(editor: CanvasEditor, windowId: string): NodeModuleActions & Pick<NodeModuleProps, 'updateData' | 'noteData'> {
  // Finds nothing once the node is deleted or, if a type is given, when the node is of another
  // type.
  const find = (type?: string) =>
    editor.documentRef.current.windows.find((window) => window.id === windowId && (!type || window.type === type))
  return {
    updateData: (patch) => editor.updateWindowData(windowId, patch),
    noteData: (patch) => nodeNotes(editor).add(windowId, patch),
    activateWindow: editor.activateWindow,
    openComposition: compositionDialogSlot.of(editor),
    createModule(request) {
      const window = find()
      return window && editor.createModuleFromRequest(window, request)
    },
    // Acts only for this very node, and only while it is a text editor. The text is read at the
    // call, so late edits are included.
    prepareScriptFromText(id) {
      const window = id === windowId ? find('text-editor') : undefined
      return window && editor.prepareScriptFromTextWindow(id, readNodeText(window.data), { editorMode: 'choice' })
    },
    prepareTextForScript: (id) => (id === windowId && find('script') ? editor.prepareTextForScriptWindow(id) : undefined),
    setTextEditorExpanded: editor.changeTextEditorExpanded,
    writeScript: scriptGenerationSlot.of(editor),
    openScriptDialog: scriptDialogSlot.of(editor),
    openDirectorStage: directorStageSlot.of(editor),
    cancelTask: generationTaskSlot.of(editor)?.stopQueuedGenerationTask,
    // The promise is dropped, so the card can't wait for the upload.
    requestMediaUpload: (id, kind) => void editor.requestMediaUpload(id, kind),
  }
}
