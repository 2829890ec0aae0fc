import { Button } from '../controls/button'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from './alert-dialog'
import { useI18n } from '../texts/i18n'

interface ConfirmationProps {
  open: boolean
  title: string
  description: string
  action: string
  /** "Cancel" unless told. */
  cancel?: string
  variant: 'default' | 'danger'
  busy: boolean
  onConfirm: () => void
  onClose: () => void
}

/** A question that stays while its action runs. The owner closes it when that has succeeded. */
export function Confirmation({ open, title, description, action, cancel, variant, busy, onConfirm, onClose }: ConfirmationProps) {
  const { t } = useI18n()
  return (
    <AlertDialog open={open} onOpenChange={(wanted) => !wanted && !busy && onClose()}>
      {/* Its clicks would rise to the card that asks. */}
      <AlertDialogContent onClick={(event) => event.stopPropagation()}>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription>{description}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={busy}>{cancel ?? t('common.actions.cancel')}</AlertDialogCancel>
          <Button type="button" variant={variant} loading={busy} onClick={onConfirm}>
            {action}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
