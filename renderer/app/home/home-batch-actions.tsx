/*
 * Draws the actions for selected projects or worlds, and the question that comes before deleting
 * them. Neither component keeps the selection or deletes anything itself: counts and progress come
 * in as props, and presses go out through callbacks. The dialog is open as long as target names a
 * kind, so the caller leads from one question to the next by changing it.
 */
import { Package } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { Button } from '../../foundation/controls'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { CollectionBatchActions } from '../../library/collections/collection-batch-bar'
import { useHasRecycleBin } from '../../library/use-has-recycle-bin'
import { useLastPresent } from '../../library/use-last-present'
import type { BatchKind } from './use-home-batch'

interface HomeBatchSelectionActionsProps {
  kind: BatchKind
  summary: string
  selectedCount: number
  deleteLoading: boolean
  exportLoading: boolean
  allSelected: boolean
  onSelectAll: () => void
  onClear: () => void
  onDelete: () => void
  onExport: () => void
}

/**
 * Exporting and deleting keep out of each other's way: a running deletion disables the export
 * button, and a running export is passed to the bar as disabled. Props not named here go to the
 * bar unchanged.
 */
export function HomeBatchSelectionActions({
  kind,
  selectedCount,
  deleteLoading,
  exportLoading,
  onExport,
  ...actions
}: HomeBatchSelectionActionsProps) {
  const { t } = useI18n()
  // Stops deleting and exporting only. It isn't part of the bar's own disabled, so that everything
  // can still be selected starting from nothing.
  const nothing = selectedCount === 0
  return (
    <CollectionBatchActions {...actions} disabled={exportLoading} deleteDisabled={nothing} deleteLoading={deleteLoading}>
      <Button
        type="button"
        variant="ghost"
        iconLeft={<Package />}
        disabled={nothing || deleteLoading}
        loading={exportLoading}
        onClick={onExport}
      >
        {t(kind === 'projects' ? 'projects.selection.batchExport' : 'worlds.listSelection.batchExport')}
      </Button>
    </CollectionBatchActions>
  )
}

interface HomeBatchDeleteDialogProps {
  target: BatchKind | null
  selectedCount: number
  deleteLoading: boolean
  onOpenChange: (open: boolean) => void
  /**
   * Called for a press by keyboard, where event.detail is 0, and for a single click, where it is
   * 1, but not for the 2 of a double click.
   */
  onConfirm: () => void
}

export function HomeBatchDeleteDialog({ target, selectedCount, deleteLoading, onOpenChange, onConfirm }: HomeBatchDeleteDialogProps) {
  const { t } = useI18n()
  const hasRecycleBin = useHasRecycleBin()
  // Goes by the last kind, because target is already null during the fade-out, and a plain
  // comparison would then switch the texts from projects to worlds.
  const ofProjects = useLastPresent(target) === 'projects'
  // While the dialog fades out, nothing is selected any more.
  const count = useLastPresent(selectedCount || null) ?? 0
  // Counts for projects only. The text about worlds is the same with or without a recycle bin, and
  // keeps the danger colour.
  const projectWarning = hasRecycleBin ? 'projects.batchDelete.recoverable' : 'projects.batchDelete.irreversible'
  // Gets the focus when the kind changes and again when a deletion ends; in between the button is
  // disabled and couldn't take it.
  const cancel = useRef<HTMLButtonElement>(null)
  // The question about the worlds takes the place of the one about the projects, whose answer must not count for it.
  useEffect(() => {
    if (!deleteLoading) cancel.current?.focus()
  }, [ofProjects, deleteLoading])
  const confirmLabel = deleteLoading
    ? t(ofProjects ? 'projects.batchDelete.deleting' : 'worlds.listBatchDelete.deleting')
    : t(ofProjects ? 'projects.selection.batchDelete' : 'worlds.listSelection.batchDelete')
  // Confirming doesn't close the dialog by itself. The caller has to set target to null or to the
  // next kind.
  return (
    <AlertDialog open={target !== null} onOpenChange={onOpenChange}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t(ofProjects ? 'projects.batchDelete.title' : 'worlds.listBatchDelete.title')}</AlertDialogTitle>
          <AlertDialogDescription>
            {interpolateMessage(t(ofProjects ? 'projects.batchDelete.description' : 'worlds.listBatchDelete.description'), { count })}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <p className={ofProjects && hasRecycleBin ? 'text-fg-secondary' : 'text-fg-danger'}>
          {t(ofProjects ? projectWarning : 'worlds.listBatchDelete.referenceWarning')}
        </p>
        <AlertDialogFooter>
          <AlertDialogCancel ref={cancel} disabled={deleteLoading}>
            {t('common.actions.cancel')}
          </AlertDialogCancel>
          <AlertDialogAction
            disabled={deleteLoading}
            onClick={(event) => {
              // It stays open until everything is deleted.
              event.preventDefault()
              // The second press of a double click meets the next question.
              if (event.detail < 2) onConfirm()
            }}
          >
            {confirmLabel}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
