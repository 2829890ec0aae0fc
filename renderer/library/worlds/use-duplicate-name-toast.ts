import { useCallback } from 'react'
import { isDuplicateNameError } from '#schema/entity-names'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'

/** For every failure of a change that gives a name. Tells whether it was a name that is taken, and then has told the user. */
export function useDuplicateNameToast(): (error: unknown) => boolean {
  const { t } = useI18n()
  return useCallback(
    (error) => {
      if (!isDuplicateNameError(error)) return false
      console.warn('[TovanStudio][name] duplicate name rejected', error)
      appToast.warning(t('common.validation.duplicateName'))
      return true
    },
    [t],
  )
}
