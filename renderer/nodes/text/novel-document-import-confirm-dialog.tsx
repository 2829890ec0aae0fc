/*
 * Renders a controlled confirmation dialog. The caller holds the open flag and passes it in, and
 * the dialog reports back through callbacks: opening and closing go to onOpenChange, and the
 * action button runs onConfirm. It keeps no state and replaces no text itself.
 */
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

interface NovelDocumentImportConfirmDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  onConfirm: () => void
}

/** Asks before a document takes the place of what is written. */
export function NovelDocumentImportConfirmDialog({ open, onOpenChange, onConfirm }: NovelDocumentImportConfirmDialogProps) {
  const { t } = useI18n()
  // React events bubble along the component tree, even out of a portal. Without the stop below, a
  // press inside the dialog would reach pointer handlers of the components around it.
  return (
    <AlertDialog open={open} onOpenChange={onOpenChange}>
      <AlertDialogContent onPointerDown={(event) => event.stopPropagation()}>
        <AlertDialogHeader>
          <AlertDialogTitle>{t('canvas.nodeCards.textImport.replaceTitle')}</AlertDialogTitle>
          <AlertDialogDescription>{t('canvas.nodeCards.textImport.replaceDescription')}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{t('common.actions.cancel')}</AlertDialogCancel>
          <AlertDialogAction onClick={onConfirm}>{t('canvas.nodeCards.textImport.replaceAction')}</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
