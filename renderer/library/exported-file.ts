import { localizeUserError } from '../foundation/errors'
import type { Translate } from '../foundation/texts/i18n'
import { appToast, type ToastOptions } from '../foundation/toasts'
import { localStore } from './local-store'
import { fileManagerRevealLabel } from './reveal-local-file'

/** Long enough to look up from other work. */
const NOTICE_MS = 12_000

/** What the notice that a file was saved offers. A plain browser has put it among its downloads. */
export function offerSavedFile(filePath: string, t: Translate): ToastOptions {
  if (!localStore()) return {}
  return { duration: NOTICE_MS, action: { label: fileManagerRevealLabel(t), onClick: () => void revealExportedFile(filePath, t) } }
}

/** Shows a file that the studio has written for the user, in the file manager of the system. */
export const revealExportedFile = (filePath: string, t: Translate): Promise<void> =>
  ask(localStore()?.revealExportedFile(filePath), t, 'localFiles.revealFailed')

/** Opens it with the user's program for such files. */
export const openExportedFile = (filePath: string, t: Translate): Promise<void> =>
  ask(localStore()?.openExportedFile(filePath), t, 'localFiles.openFailed')

/** The file may have been moved or deleted since. */
async function ask(opening: Promise<void> | undefined, t: Translate, failed: 'localFiles.revealFailed' | 'localFiles.openFailed') {
  try {
    await opening
  } catch (error) {
    appToast.errorFrom(error, localizeUserError(error, t, failed))
  }
}
