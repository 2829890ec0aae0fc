import { isDuplicateNameError } from '#schema/entity-names'
import { localizeUserError } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'
import type { MessageKey } from '../foundation/texts/messages'
import { appToast } from '../foundation/toasts'

/** Tells the user of a failed request. Of a name that is taken, the change that gave it has told already. */
export function useFailureToast(): (error: unknown, fallbackKey?: MessageKey) => void {
  const { t } = useI18n()
  return (error, fallbackKey = 'common.errors.requestFailed') => {
    if (!isDuplicateNameError(error)) appToast.errorFrom(error, localizeUserError(error, t, fallbackKey))
  }
}

export function logFailure(action: string, error: unknown): void {
  console.error(`[TovanStudio][worlds] ${action} failed`, error)
}
