/*
 * Connects the library's dialog of draft assets to the open project: the editor's
 * `projectDraftsOpen` state decides whether it shows, closing it writes that state back, and
 * renaming a source node goes to the draft actions of the same editor.
 */
import { ProjectDraftAssetsDialog } from '../../library/projects/project-draft-assets-dialog'
import { useCanvasEditor, useEditorState } from '../../workbench/editor/editor-context'
import { projectDraftsOpen, worldDraftActions } from '../../workbench/node-actions/world-draft-actions'
import { DraftAssetsPanel } from '../drafts/draft-assets-panel'

export function ProjectDraftsDialog() {
  const editor = useCanvasEditor()
  return (
    <ProjectDraftAssetsDialog
      open={projectDraftsOpen.useValue()}
      projectId={useEditorState((state) => state.project.id)}
      DraftList={DraftAssetsPanel}
      onOpenChange={(open) => projectDraftsOpen.set(editor, open)}
      onRenameSourceNode={async (draft, name) => worldDraftActions(editor).renameDraftSourceNodeInCurrentDocument(draft, name)}
    />
  )
}
