/*
 * Holds the state behind deleting and exporting a project: which one awaits confirmation, whether
 * either mutation is under way, and what feedback an export left. Deleting takes two calls,
 * `requestDelete` to name the project and `confirmDelete` to delete it, while an export starts at
 * once. A failed mutation ends in a toast, so callers need not catch it.
 */
import { useState } from 'react'
import type { LocalProject } from '#schema/records/project'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { fileProblem, packageProblem } from '../package-problem'
import { tellExporting } from '../tell-exporting'
import type { PackageFeedback } from './package-feedback-dialog'
import { projectExportFeedback } from './project-package-feedback'
import { useDeleteProjectMutation } from './project-mutations'
import { useExportProjectPackageMutation } from './project-package-mutations'

export interface ProjectActionController {
  deletePending: boolean
  exportPending: boolean
  feedback: PackageFeedback | null
  /** Waits for the user's confirmation. */
  pendingDeleteProject: LocalProject | null
  requestDelete: (project: LocalProject) => void
  confirmDelete: () => Promise<void>
  /** Does nothing while a project is being deleted. */
  closeDeleteDialog: () => void
  /** With its world in the package. */
  exportProject: (project: LocalProject) => Promise<void>
  closeFeedback: () => void
}

/** What the menus of projects do, to be drawn with `ProjectActionDialogs`. */
export function useProjectActionController(): ProjectActionController {
  const { t } = useI18n()
  const deletion = useDeleteProjectMutation()
  const packageExport = useExportProjectPackageMutation()
  const [pendingDeleteProject, setPendingDeleteProject] = useState<LocalProject | null>(null)
  const [feedback, setFeedback] = useState<PackageFeedback | null>(null)

  return {
    deletePending: deletion.isPending,
    exportPending: packageExport.isPending,
    feedback,
    pendingDeleteProject,
    requestDelete: setPendingDeleteProject,
    async confirmDelete() {
      // Held for the whole call, since another project may have been requested by the time the
      // deletion ends.
      const project = pendingDeleteProject
      if (!project) return
      try {
        await deletion.mutateAsync(project)
      } catch (error) {
        appToast.errorFrom(error, t('projects.deleteDialog.failed'), fileProblem(error, t))
      }
      // Runs after a failure as well, so the request is cleared either way. The comparison by id
      // spares a newer one: if B was requested while A was being deleted, B stays pending.
      setPendingDeleteProject((pending) => (pending?.id === project.id ? null : pending))
    },
    closeDeleteDialog() {
      if (!deletion.isPending) setPendingDeleteProject(null)
    },
    async exportProject(project) {
      try {
        const exported = await tellExporting(packageExport.mutateAsync({ project, options: { embedWorld: true } }), t)
        // An export without a result leaves the feedback as it was.
        if (exported) setFeedback(projectExportFeedback(exported, t))
      } catch (error) {
        appToast.errorFrom(error, t('projects.package.exportFailed'), packageProblem(error, t))
      }
    },
    closeFeedback: () => setFeedback(null),
  }
}
