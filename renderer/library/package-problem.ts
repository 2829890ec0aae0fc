import { describeFileFailure, readTechnicalErrorMessage } from '../foundation/errors'
import type { Translate } from '../foundation/texts/i18n'
import type { ToastOptions } from '../foundation/toasts'

/** In the words of the main process and of the browser's store. */
const UNREADABLE = /\b(invalid|unsupported) (\S+ )*package\b|compressed \.world|not valid JSON/i

/** What the notice of a failed import or export adds: whether another file, another place or more room would do. */
export function packageProblem(error: unknown, t: Translate): ToastOptions {
  if (UNREADABLE.test(readTechnicalErrorMessage(error))) return { description: t('common.package.unreadable') }
  return fileProblem(error, t)
}

/** What any notice adds when a file or folder of the user's was in the way, such as a film that a player holds open. */
export function fileProblem(error: unknown, t: Translate): ToastOptions {
  const description = describeFileFailure(error, t)
  return description ? { description } : {}
}
