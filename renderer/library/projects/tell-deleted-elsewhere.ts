import type { Translate } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { appToast } from '../../foundation/toasts'

/** Of what the user had open. It stays until it is closed, since they may be away, or writing something else. */
export function tellDeletedElsewhere(t: Translate, name: string): void {
  appToast.info(interpolateMessage(t('projects.deletedElsewhere'), { name }), {
    duration: Number.POSITIVE_INFINITY,
    cancel: { label: t('common.actions.close'), onClick: () => {} },
  })
}
