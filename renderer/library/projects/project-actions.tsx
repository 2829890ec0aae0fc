/*
 * Offers the actions on a project as menu entries and draws the dialogs that belong to them. Both
 * halves work on one `ProjectActionController`: the menu starts an export or asks for a deletion,
 * and the controller's state then opens the confirmation or the feedback. A view that shows the
 * menu therefore needs `ProjectActionDialogs` with the same controller, or a requested deletion
 * could never be confirmed there.
 */
import { FileOutput, Folder, Pencil, Trash2 } from 'lucide-react'
import type { LocalProject } from '#schema/records/project'
import { Confirmation } from '../../foundation/overlays/confirmation'
import { type EntityAction, EntityMoreMenu, type EntityMoreMenuProps } from '../../foundation/page-chrome'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../local-store'
import { fileManagerRevealLabel, revealLocalFile } from '../reveal-local-file'
import { useLastPresent } from '../use-last-present'
import { useHasRecycleBin } from '../use-has-recycle-bin'
import { PackageFeedbackDialog } from './package-feedback-dialog'
import type { ProjectActionController } from './use-project-action-controller'

interface ProjectActions {
  controller: ProjectActionController
  /** Without it the menu offers no renaming. */
  onRename?: (() => void) | undefined
  project: LocalProject
}

/**
 * Builds a plain list apart from the menu component, so other menus can use the same entries. It
 * is no hook, which is why the caller passes `t`.
 */
export function getProjectMenuActions({ controller, onRename, project, t }: ProjectActions & { t: Translate }): EntityAction[] {
  // A running deletion or export blocks all entries, not just its own, so that no second action
  // starts on a project in the meantime.
  const disabled = controller.deletePending || controller.exportPending
  const rename = onRename && { id: 'rename', label: t('common.actions.rename'), icon: Pencil, disabled, onSelect: onRename }
  return [
    ...(rename ? [rename] : []),
    {
      id: 'export',
      label: t('projects.actions.exportProject'),
      icon: FileOutput,
      disabled,
      // The menu doesn't wait for the export; its outcome reaches the user through the controller.
      onSelect: () => void controller.exportProject(project),
    },
    {
      id: 'reveal',
      label: fileManagerRevealLabel(t),
      icon: Folder,
      disabled: disabled || !localStore(),
      // Revealing a folder doesn't go through the controller, so its failure is caught here and
      // shown as a toast. Without a local store the entry is disabled, as a plain browser has no
      // file manager to ask.
      onSelect: () =>
        void revealLocalFile({ kind: 'project', entityId: project.id }).catch((error) =>
          appToast.errorFrom(error, t('localFiles.revealFailed')),
        ),
    },
    {
      id: 'delete',
      label: t('projects.actions.deleteProject'),
      icon: Trash2,
      disabled,
      destructive: true,
      // Deletes nothing yet: the deletion itself starts with `confirmDelete`, once the user agrees
      // in the dialog.
      onSelect: () => controller.requestDelete(project),
    },
  ]
}

export function ProjectActionMenu({
  controller,
  onRename,
  project,
  ...trigger
}: ProjectActions & Omit<EntityMoreMenuProps, 'actions' | 'label'>) {
  const { t } = useI18n()
  return (
    <EntityMoreMenu {...trigger} label={t('projects.actions.more')} actions={getProjectMenuActions({ controller, onRename, project, t })} />
  )
}

/** The questions and answers of a controller's actions. */
export function ProjectActionDialogs({ controller }: { controller: ProjectActionController }) {
  const { t } = useI18n()
  const { pendingDeleteProject, deletePending, confirmDelete, closeDeleteDialog, feedback, closeFeedback } = controller
  // Supplies the name for the question, while `pendingDeleteProject` alone decides whether it is
  // open. The name is read optionally because no project may have been chosen so far.
  const project = useLastPresent(pendingDeleteProject)
  // Decides which of two descriptions the question gets: the usual one, or the one saying that the
  // deletion can't be undone.
  const hasRecycleBin = useHasRecycleBin()
  return (
    <>
      <Confirmation
        open={pendingDeleteProject !== null}
        title={t('projects.deleteDialog.title')}
        description={`${project?.name} · ${t(hasRecycleBin ? 'projects.deleteDialog.description' : 'projects.deleteDialog.irreversible')}`}
        action={t('common.actions.delete')}
        variant="danger"
        busy={deletePending}
        onConfirm={() => void confirmDelete()}
        onClose={closeDeleteDialog}
      />
      <PackageFeedbackDialog feedback={feedback} onClose={closeFeedback} />
    </>
  )
}
