import { type ReactNode, useState } from 'react'
import { Button } from '../controls/button'
import { useI18n } from '../texts/i18n'
import { useBeforeLeaving } from '../use-before-leaving'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from './alert-dialog'

interface UnsavedQuestion {
  /** Ends the form, or asks first when there is something to lose. */
  leave: () => void
  /** Belongs inside what the form is shown in. */
  question: ReactNode
}

/** For a form that only its own button saves. Whoever presses beside it or closes the window doesn't mean to lose what they typed. */
export function useUnsavedQuestion(isEdited: boolean, onLeave: () => void): UnsavedQuestion {
  const { t } = useI18n()
  const [isAsking, setAsking] = useState(false)
  // It was saved or closed meanwhile.
  if (isAsking && !isEdited) setAsking(false)
  useBeforeLeaving(() => {
    if (isEdited) setAsking(true)
    return isEdited
  })
  const question = (
    <AlertDialog open={isAsking} onOpenChange={setAsking}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{t('common.unsaved.title')}</AlertDialogTitle>
          <AlertDialogDescription>{t('common.unsaved.description')}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{t('common.unsaved.continue')}</AlertDialogCancel>
          <Button type="button" variant="danger" onClick={onLeave}>
            {t('common.unsaved.discard')}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
  return { leave: () => (isEdited ? setAsking(true) : onLeave()), question }
}
