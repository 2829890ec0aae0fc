import type { ProjectViewProps } from '../library/shell/interface-parts'
import { OpenMediaPreview } from '../nodes/frame/open-media-preview'
import { ExpandedTextEditor } from '../nodes/text/expanded-text-editor'
import { CanvasWorkbenchView } from './canvas-workbench-view'
import { PendingCanvasDeletion } from './deletion/canvas-delete-dialog'
import { EditorContext } from './editor/editor-context'
import { useOpenCanvasEditor } from './editor/use-open-canvas-editor'
import { useCanvasInput } from './use-canvas-input'

/** Edits one project; mounted anew for each. How things are added here is told in the README. */
export function CanvasWorkbench(props: ProjectViewProps) {
  const editor = useOpenCanvasEditor(props)
  useCanvasInput(editor)
  return <EditorContext value={editor}>{CONTENT}</EditorContext>
}

/** Always the same elements, so that a change of the document draws only what shows it. */
const CONTENT = (
  <>
    <CanvasWorkbenchView />
    <ExpandedTextEditor />
    <OpenMediaPreview />
    <PendingCanvasDeletion />
  </>
)
