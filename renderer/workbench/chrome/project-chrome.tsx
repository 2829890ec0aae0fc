import { FolderOpen } from 'lucide-react'
import { EditableWorkspaceTitle, WorkspaceBreadcrumb } from '../../foundation/page-chrome'
import { useI18n } from '../../foundation/texts/i18n'

export interface ProjectChromeProps {
  projectName: string
  onBackToProjects: () => void
  /** Settles when the name is stored. */
  onRenameProject: (name: string) => Promise<unknown>
}

/** The way back to the projects, and the name of the open one. */
export function ProjectChrome({ projectName, onBackToProjects, onRenameProject }: ProjectChromeProps) {
  const { t } = useI18n()
  return (
    <WorkspaceBreadcrumb
      backIcon={FolderOpen}
      backLabel={t('canvas.toolbar.projects')}
      onBack={onBackToProjects}
      stopPointerDown
      className="static max-w-full"
      title={
        <EditableWorkspaceTitle
          value={projectName}
          truncate={false}
          labels={{ edit: t('common.actions.rename'), confirm: t('common.actions.save') }}
          onRename={onRenameProject}
        />
      }
    />
  )
}
