/*
 * Puts together the header of the open project from the editor's state and the project actions.
 * The name and the view are read from that state, while going back, renaming and changing the view
 * are handed to the editor. The menu and the dialogs share one controller, whose export first has
 * the editor store its pending edits.
 */
import { ProjectActionDialogs, ProjectActionMenu } from '../../library/projects/project-actions'
import { useProjectActionController } from '../../library/projects/use-project-action-controller'
import { WorkbenchHeader } from '../../library/projects/workbench-header'
import { useCanvasEditor, useEditorState } from '../editor/editor-context'
import { ProjectActionChrome } from './project-action-chrome'
import { ProjectChrome } from './project-chrome'
import { ProjectViewSwitch } from './project-view-switch'
import { taskMonitorSlot } from '../features/generation-task-slot'

/** Stands over both views of the project. */
export function ProjectHeader() {
  const editor = useCanvasEditor()
  const project = useEditorState((state) => state.project)
  const view = useEditorState((state) => state.projectView)
  const actions = useProjectActionController()
  // The spread keeps the other actions as they are and replaces the export alone. Passing
  // `actions` to the menu or the dialogs instead would let an export from there skip the flush.
  const controller: typeof actions = {
    ...actions,
    async exportProject(exported) {
      // The package is made of what is stored. When the last edits can't be, the user is told so.
      const isStored = await editor.flushPersistence().then(
        () => true,
        () => false,
      )
      // A failed flush has become false above, so the export ends quietly here and doesn't reject.
      if (isStored) await actions.exportProject(exported)
    },
  }
  return (
    <>
      <WorkbenchHeader
        title={
          <ProjectChrome projectName={project.name} onBackToProjects={editor.onBackToProjects} onRenameProject={editor.onProjectRename} />
        }
        viewSwitcher={<ProjectViewSwitch view={view} onViewChange={editor.changeProjectView} />}
        actions={
          <ProjectActionChrome>
            {taskMonitorSlot.of(editor)}
            <ProjectActionMenu controller={controller} project={project} />
          </ProjectActionChrome>
        }
      />
      <ProjectActionDialogs controller={controller} />
    </>
  )
}
