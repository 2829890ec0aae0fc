import type { ProjectViewProps } from '../library/interface-parts'
import { CanvasWorkbenchView } from './canvas-workbench-view'
import { PendingCanvasDeletion } from '../workbench/deletion/canvas-delete-dialog'
import { EditorContext } from '../workbench/editor/editor-context'
import { useOpenCanvasEditor } from './use-open-canvas-editor'
import { useCanvasInput } from '../workbench/use-canvas-input'
import { FeatureLayers } from './feature-layers'

/** Edits one project; mounted anew for each. How things are added here is told in the workbench's README. */
export function CanvasWorkbench(props: ProjectViewProps) {
  const editor = useOpenCanvasEditor(props)
  useCanvasInput(editor)
  return <EditorContext value={editor}>{CONTENT}</EditorContext>
}

/** Always the same elements, so that a change of the document draws only what shows it. */
const CONTENT = (
  <>
    <CanvasWorkbenchView />
    <FeatureLayers kind="Layer" />
    <PendingCanvasDeletion />
  </>
)
