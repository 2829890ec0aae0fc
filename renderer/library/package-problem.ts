import { readTechnicalErrorMessage } from '../foundation/errors'
import type { Translate } from '../foundation/texts/i18n'
import type { ToastOptions } from '../foundation/toasts'

/** In the words of the main process and of the browser's store. */
const UNREADABLE = /\b(invalid|unsupported) (\S+ )*package\b|compressed \.world|not valid JSON/i

/** What the notice of a failed import adds: whether another file would do. */
export const packageProblem = (error: unknown, t: Translate): ToastOptions =>
  UNREADABLE.test(readTechnicalErrorMessage(error)) ? { description: t('common.package.unreadable') } : {}
