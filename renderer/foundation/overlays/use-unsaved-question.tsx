import { type ReactNode, useState } from 'react'
import { useI18n } from '../texts/i18n'
import { useBeforeLeaving } from '../use-before-leaving'
import { Confirmation } from './confirmation'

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
    <Confirmation
      open={isAsking}
      title={t('common.unsaved.title')}
      description={t('common.unsaved.description')}
      action={t('common.unsaved.discard')}
      cancel={t('common.unsaved.continue')}
      variant="danger"
      busy={false}
      onConfirm={onLeave}
      onClose={() => setAsking(false)}
    />
  )
  return { leave: () => (isEdited ? setAsking(true) : onLeave()), question }
}
