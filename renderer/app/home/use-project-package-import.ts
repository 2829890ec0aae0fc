import { useEffect, useState } from 'react'
import type { ProjectImportModes, ProjectPackageInspection } from '#bridge/local-store/packages'
import { getProjectHistorySession } from '#interface-rules/canvas/project-history'
import { failureMessage } from '#schema/generation/technical-message'
import { localizeUserError } from '../../foundation/errors'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'
import type { PackageFeedback } from '../../library/projects/package-feedback-dialog'
import { projectImportFeedback } from '../../library/projects/project-package-feedback'
import { useImportProjectPackageMutation, useSelectProjectPackageMutation } from '../../library/projects/project-package-mutations'
import { discardStoredProjectPackageImportSelection } from '../../library/projects/project-packages'
import { getStoredProjectCanvasDocumentById } from '../../library/projects/stored-canvas-documents'
import { packageProblem } from '../../library/package-problem'

export type ProjectPackageSelection = ProjectPackageInspection & { selectionId: string }
export type ProjectPackageImportMode = 'duplicate' | 'merge' | 'replace'

export interface ProjectPackageImport {
  /** Waits for the user's decision, because what it holds is in the library already. */
  pending: ProjectPackageSelection | null
  importing: boolean
  /** How much of the package has arrived, from 0 to 1. */
  importedShare: number
  /** A file is being chosen or imported. */
  busy: boolean
  select: () => Promise<void>
  finish: (selection: ProjectPackageSelection, mode: ProjectPackageImportMode) => Promise<void>
  cancel: () => void
}

/** In the words of the main process, which has let go of the file: no other answer to the question would help. */
const OUTDATED = /selection is no longer available|Select the file again/

/** Only what conflicts follows the chosen mode. */
export function projectPackageImportOptions(
  { projectConflict, worldConflict }: ProjectPackageSelection,
  mode: ProjectPackageImportMode,
): ProjectImportModes {
  return {
    projectMode: mode === 'duplicate' && projectConflict ? 'duplicate' : 'replace',
    worldMode: worldConflict ? mode : 'replace',
  }
}

export function useProjectPackageImport(onImported: (feedback: PackageFeedback) => void): ProjectPackageImport {
  const { t } = useI18n()
  const selecting = useSelectProjectPackageMutation()
  const importing = useImportProjectPackageMutation()
  const [pending, setPending] = useState<ProjectPackageSelection | null>(null)
  const [importedShare, setImportedShare] = useState(0)

  // The main process keeps the file for as long as the question is open.
  useEffect(() => {
    if (!pending) return
    return () => discard(pending)
  }, [pending])

  function tellFailure(error: unknown) {
    const message = localizeUserError(error, t, 'projects.package.importFailed')
    const problem = packageProblem(error, t)
    appToast.errorFrom(error, message, problem.description === message ? {} : problem)
  }

  async function finish(selection: ProjectPackageSelection, mode: ProjectPackageImportMode) {
    setImportedShare(0)
    // The question shows the progress itself.
    const notice = pending === selection ? null : appToast.loading(formatImportShare(0, t))
    const onProgress = (share: number) => {
      setImportedShare(share)
      if (notice !== null) appToast.loading(formatImportShare(share, t), notice)
    }
    try {
      const options = projectPackageImportOptions(selection, mode)
      const isReplacing = selection.projectConflict && options.projectMode === 'replace'
      const replaced = isReplacing && (await getStoredProjectCanvasDocumentById(selection.sourceProjectId).catch(() => null))
      const imported = await importing.mutateAsync({ selectionId: selection.selectionId, options, onProgress })
      // Of several packages in a row, what the user had before the first is their own.
      if (replaced) getProjectHistorySession(imported.projectId).replaced ??= { document: replaced, by: 'package' }
      setPending(null)
      onImported(projectImportFeedback(imported, t))
    } catch (error) {
      if (OUTDATED.test(failureMessage(error))) {
        setPending(null)
        appToast.error(t('projects.package.importFailed'), { description: t('projects.package.importOutdated') })
        return
      }
      tellFailure(error)
      if (pending !== selection) discard(selection)
    } finally {
      if (notice !== null) appToast.dismiss(notice)
    }
  }

  async function select() {
    try {
      const selection = await selecting.mutateAsync()
      if (!selection) return
      if (selection.projectConflict || selection.worldConflict) setPending(selection)
      else await finish(selection, 'replace')
    } catch (error) {
      tellFailure(error)
    }
  }

  return {
    pending,
    importing: importing.isPending,
    importedShare,
    busy: selecting.isPending || importing.isPending,
    select,
    finish,
    cancel: () => !importing.isPending && setPending(null),
  }
}

/** Once all media files are there, storing a large project takes as long as a third of them, and nothing tells how far that is. */
export const formatImportShare = (share: number, t: Translate): string =>
  share < 1 ? interpolateMessage(t('common.package.importing'), { percent: Math.floor(share * 100) }) : t('common.package.importingRecords')

function discard({ selectionId }: ProjectPackageSelection): void {
  discardStoredProjectPackageImportSelection(selectionId).catch(() => {})
}
