import { localizeUserError } from '../../foundation/errors'
import type { Translate } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { localStore } from '../local-store'

/** Opens what was backed up when the user chose between the folder's version and the studio's. */
export async function showWorkspaceBackups(t: Translate): Promise<void> {
  await localStore()
    ?.revealLocalWorkspaceRecovery()
    .catch((error: unknown) => appToast.errorFrom(error, localizeUserError(error, t, 'localFiles.revealFailed')))
}
