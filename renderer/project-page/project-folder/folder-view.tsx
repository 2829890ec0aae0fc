import { useMemo } from 'react'
import { WorldControls } from '../../workbench/chrome/world-controls'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { assistantTriggerSlot } from '../../workbench/features/assistant-slots'
import { getSelectedWindow, getSelectedWindowIds } from '../../workbench/editor/editor-selectors'
import { resolveCanvasNodeMediaPreviewDetails } from '../../workbench/media-preview/media-preview-details'
import { getFolderNodePosition } from '../../workbench/node-actions/folder-node-position'
import { NodeInspector } from './node-inspector'
import { ProjectFolderBrowser } from './project-folder-browser'

/** The open project as a folder of nodes. */
export function FolderView() {
  const editor = useCanvasEditor()
  const { canUndo, canRedo } = useEditorState((state) => state.historyState)
  const state = useEditorState((all) => ({
    projectId: all.project.id,
    document: all.document,
    selectedWindow: getSelectedWindow(all),
  }))
  const modules = useEditorState((state) => state.moduleDefinitions)
  const selectedIds = useEditorState(getSelectedWindowIds)
  const getPosition = () => getFolderNodePosition(editor)
  const inspector = useMemo(() => <NodeInspector />, [])
  return (
    <ProjectFolderBrowser
      {...state}
      modules={modules}
      selectedIds={selectedIds}
      inspector={inspector}
      resolvePreview={resolvePreview}
      onSelectionChange={editor.selectWindowsByIds}
      onCreate={(definition) => editor.createModuleFromMenu(definition, getPosition())}
      onUpload={() => void editor.requestCanvasUpload(getPosition())}
      onPaste={() => void editor.requestCanvasPaste(getPosition())}
      onDelete={editor.requestDeleteWindows}
      onCopy={editor.copyWindow}
      onShowInCanvas={editor.showNodeInCanvas}
      onUndo={editor.undo}
      onRedo={editor.redo}
      canUndo={canUndo}
      canRedo={canRedo}
      onDrop={(event) => editor.handleCanvasDrop(event, getPosition())}
      footerActions={
        <>
          {assistantTriggerSlot.of(editor)}
          <WorldControls />
        </>
      }
    />
  )
}

const resolvePreview = (node: Parameters<typeof resolveCanvasNodeMediaPreviewDetails>[0]) => resolveCanvasNodeMediaPreviewDetails(node)
