/*
 * Puts a confirmation dialog between a clear button and the removal it stands for. The caller owns
 * the texts, the pending state and the removal itself; this component only decides when the
 * removal may start.
 */
import { Trash2 } from 'lucide-react'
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
  AlertDialogTrigger,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'

interface ClearActionProps {
  /**
   * Used on the button that opens the dialog and again on the one that confirms, so it should name
   * the action itself.
   */
  label: string
  title: string
  description: string
  loading: boolean
  disabled: boolean
  /**
   * Runs only on confirmation; cancelling calls nothing. Its result is not awaited here, so
   * progress has to come back through the loading prop.
   */
  onClear: () => void
}

/** Removes credentials, after asking. */
export function ClearAction({ label, title, description, loading, disabled, onClear }: ClearActionProps) {
  const { t } = useI18n()
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>
        <Button type="button" variant="ghost" className="ml-auto" iconLeft={<Trash2 />} loading={loading} disabled={disabled}>
          {label}
        </Button>
      </AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription>{description}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{t('common.actions.cancel')}</AlertDialogCancel>
          <AlertDialogAction onClick={onClear}>{label}</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
