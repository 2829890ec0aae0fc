/*
 * Gathers what can be done with worlds in the library: a menu for a given world, a deletion that
 * asks first, and the import of a package. The menu's delete entry only remembers the world, and
 * confirmDelete then runs the mutation. An import goes from openImport through the choice of a
 * mode to importPackage. Export and import share the onPackageDone callback for their feedback.
 */
import { FileOutput, Folder, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { ImportedWorldPackage, PackageImportMode } from '#bridge/local-store/packages'
import type { WorldSummary } from '#schema/records/world'
import type { EntityAction } from '../../foundation/page-chrome'
import { type Translate, useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../../library/local-store'
import type { PackageFeedback } from '../../library/projects/package-feedback-dialog'
import { describeImport } from '../../library/projects/project-package-feedback'
import { fileManagerRevealLabel, revealLocalFile } from '../../library/reveal-local-file'
import { useArchiveWorldMutation, useImportWorldPackageMutation, useIsExportingWorld } from '../../library/worlds/world-mutations'
import { fileProblem, packageProblem } from '../../library/package-problem'
import { useWorldExport } from '../../library/worlds/use-world-export'

export interface WorldActions {
  menu: (world: WorldSummary, requestRename: () => void) => EntityAction[]
  pendingDelete: WorldSummary | null
  deleting: boolean
  confirmDelete: () => Promise<void>
  closeDelete: () => void
  /** The user chooses what happens to a world that is there already, then the file. */
  importDialogOpen: boolean
  importing: boolean
  openImport: () => void
  closeImport: () => void
  importPackage: (mode: PackageImportMode) => Promise<void>
}

/** What the menu of a world does, and the import of one. */
export function useWorldActions(onPackageDone: (feedback: PackageFeedback) => void): WorldActions {
  const { t } = useI18n()
  const deletion = useArchiveWorldMutation()
  const exportWorld = useWorldExport(onPackageDone)
  const packageImport = useImportWorldPackageMutation()
  const [pendingDelete, setPendingDelete] = useState<WorldSummary | null>(null)
  const [importDialogOpen, setImportDialogOpen] = useState(false)
  // One flag for the menus of all worlds: during an export or a deletion, rename, export and
  // delete are disabled together. Reveal ignores it and depends on the local store alone.
  const disabled = useIsExportingWorld() || deletion.isPending

  // Handles its own failure, so the menu can drop the promise without leaving a rejection
  // unhandled.
  const reveal = ({ id }: WorldSummary) =>
    revealLocalFile({ kind: 'world', entityId: id }).catch((error) => appToast.errorFrom(error, t('localFiles.revealFailed')))

  return {
    menu: (world, requestRename) => [
      { id: 'rename', label: t('common.actions.rename'), icon: Pencil, disabled, onSelect: requestRename },
      { id: 'export', label: t('worlds.actions.exportWorld'), icon: FileOutput, disabled, onSelect: () => void exportWorld(world.id) },
      { id: 'reveal', label: fileManagerRevealLabel(t), icon: Folder, disabled: !localStore(), onSelect: () => void reveal(world) },
      {
        id: 'delete',
        label: t('worlds.actions.deleteWorld'),
        icon: Trash2,
        disabled,
        destructive: true,
        // Deletes nothing yet. Setting the world is what opens the dialog, whose confirmation uses
        // the id kept here.
        onSelect: () => setPendingDelete(world),
      },
    ],
    pendingDelete,
    deleting: deletion.isPending,
    async confirmDelete() {
      if (!pendingDelete) return
      try {
        await deletion.mutateAsync(pendingDelete.id)
      } catch (error) {
        appToast.errorFrom(error, t('worlds.deleteDialog.failed'), fileProblem(error, t))
      }
      // Reached after a failure too: the dialog closes either way, and the toast alone tells what
      // went wrong.
      setPendingDelete(null)
    },
    // Refused while the deletion runs, so the dialog stays up until confirmDelete closes it.
    closeDelete: () => !deletion.isPending && setPendingDelete(null),
    importDialogOpen,
    importing: packageImport.isPending,
    openImport: () => setImportDialogOpen(true),
    closeImport: () => !packageImport.isPending && setImportDialogOpen(false),
    async importPackage(mode) {
      // The question closes before the import starts, so progress and failure have to show outside
      // it. Another attempt begins with openImport.
      setImportDialogOpen(false)
      try {
        const imported = await packageImport.mutateAsync({ mode })
        // Without a result there is nothing to report, so the import ends silently.
        if (imported) onPackageDone(worldImportFeedback(imported, t))
      } catch (error) {
        appToast.errorFrom(error, t('worlds.package.importFailed'), packageProblem(error, t))
      }
    },
  }
}

function worldImportFeedback(imported: ImportedWorldPackage, t: Translate): PackageFeedback {
  // One missing hash is enough for the partial title; an empty list gives the complete one. The
  // hashes go along in the feedback as well.
  const { worldName, missingBlobHashes } = imported
  return {
    title: t(missingBlobHashes.length > 0 ? 'worlds.package.importPartialTitle' : 'worlds.package.importCompleteTitle'),
    description: describeImport(worldName, imported, t),
    missingBlobHashes,
  }
}
