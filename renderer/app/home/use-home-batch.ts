/*
 * Runs the deletion and export of a mixed selection. A deletion is asked for, confirmed and
 * carried out per kind, with deleteTarget as the state that leads from projects to worlds and back
 * to null. An export needs no question and goes through the projects, then the worlds, item by
 * item. The two lists come from the caller on each render, so the next question is about what is
 * selected by then.
 */
import { useState } from 'react'
import type { LocalProject } from '#schema/records/project'
import type { WorldSummary } from '#schema/records/world'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import { fileProblem, packageProblem } from '../../library/package-problem'
import { useDeleteProjectsMutation } from '../../library/projects/project-mutations'
import { useExportProjectPackageMutation } from '../../library/projects/project-package-mutations'
import { useArchiveWorldsMutation, useExportWorldPackageMutation, useIsExportingWorld } from '../../library/worlds/world-mutations'

export type BatchKind = 'projects' | 'worlds'

export interface HomeBatch {
  /** What the user is asked to confirm the deletion of; null while no question is open. */
  deleteTarget: BatchKind | null
  deleting: boolean
  exporting: boolean
  /** Projects come first; worlds that are selected, too, are a question of their own. */
  requestDelete: () => void
  cancelDelete: () => void
  confirmDelete: () => Promise<void>
  exportSelected: () => Promise<void>
}

/** Deletes and exports what is selected, one after another. */
export function useHomeBatch(projects: readonly LocalProject[], worlds: readonly WorldSummary[]): HomeBatch {
  const { t } = useI18n()
  const projectDeletion = useDeleteProjectsMutation()
  const worldDeletion = useArchiveWorldsMutation()
  const projectExport = useExportProjectPackageMutation()
  const worldExport = useExportWorldPackageMutation()
  const [deleteTarget, setDeleteTarget] = useState<BatchKind | null>(null)
  // Stays true through the whole run, also between two items, when no single export is pending.
  const [exportsSelected, setExporting] = useState(false)
  const exporting = useIsExportingWorld() || exportsSelected
  const deleting = projectDeletion.isPending || worldDeletion.isPending

  async function deleteProjects() {
    try {
      await projectDeletion.mutateAsync(projects)
      appToast.success(interpolateMessage(t('projects.batchDelete.deleted'), { count: projects.length }))
      // With two projects and one world selected, success leads to the question about the world,
      // which needs a confirmation of its own. On a failure the target stays, so the question
      // remains open and can be confirmed again.
      setDeleteTarget(worlds.length > 0 ? 'worlds' : null)
    } catch (error) {
      appToast.errorFrom(error, t('projects.batchDelete.failed'), fileProblem(error, t))
    }
  }

  async function deleteWorlds() {
    try {
      await worldDeletion.mutateAsync(worlds)
      appToast.success(interpolateMessage(t('worlds.listBatchDelete.deleted'), { count: worlds.length }))
      setDeleteTarget(null)
    } catch (error) {
      appToast.errorFrom(error, t('worlds.listBatchDelete.failed'), fileProblem(error, t))
    }
  }

  // Cancelling the second of three project exports gives 1, which is less than 3, so the run ends
  // without a message and without touching the worlds. With no projects selected, 0 is not less
  // than 0 and the worlds follow at once.
  async function exportSelected() {
    const exportProject = (project: LocalProject) => projectExport.mutateAsync({ project, options: { embedWorld: true } })
    // Null marks a failure that has been reported, as distinct from 0, which may just mean that
    // there was nothing to export.
    const exported = await exportEach(projects, exportProject).catch((error) => {
      appToast.errorFrom(error, t('projects.selection.exportFailed'), packageProblem(error, t))
      return null
    })
    // Whoever cancels one dialog doesn't want the next ones.
    if (exported === null || exported < projects.length) return
    if (exported > 0) appToast.success(interpolateMessage(t('projects.selection.exported'), { count: exported }))
    try {
      // Cancelling here still reports the worlds finished before it: two of three done gives a
      // message with 2.
      const count = await exportEach(worlds, ({ id }) => worldExport.mutateAsync(id))
      if (count > 0) appToast.success(interpolateMessage(t('worlds.listSelection.exported'), { count }))
    } catch (error) {
      appToast.errorFrom(error, t('worlds.listSelection.exportFailed'), packageProblem(error, t))
    }
  }

  return {
    deleteTarget,
    deleting,
    exporting,
    // Refused while an export is running, so nothing is deleted that is still being written.
    requestDelete: () => !exporting && setDeleteTarget(projects.length > 0 ? 'projects' : 'worlds'),
    // A running deletion keeps its question open until it has succeeded or failed.
    cancelDelete: () => !deleting && setDeleteTarget(null),
    async confirmDelete() {
      // The question is fading out.
      if (deleteTarget === null) return
      const selected = deleteTarget === 'projects' ? projects : worlds
      // They have been deleted elsewhere while the question was open.
      if (selected.length === 0) setDeleteTarget(null)
      else await (deleteTarget === 'projects' ? deleteProjects() : deleteWorlds())
    },
    // The name inside refers to the function above, not to this method, as a method's name is no
    // variable in its own body. That function reports failures instead of throwing them, so the
    // flag is also cleared after a failed export.
    async exportSelected() {
      setExporting(true)
      await exportSelected()
      setExporting(false)
    },
  }
}

/** Answers how many were exported before the user cancelled. */
async function exportEach<Item>(items: readonly Item[], exportItem: (item: Item) => Promise<unknown>): Promise<number> {
  // Items go strictly one after another. The index equals the number finished before the current
  // one: if the second of three answers with a falsy value, the result is 1. An error ends the
  // loop and reaches the caller without a count.
  for (const [index, item] of items.entries()) if (!(await exportItem(item))) return index
  return items.length
}
