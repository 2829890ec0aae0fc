import { Folder } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { appToast } from '../../foundation/toasts'
import { localWorkspaceErrorMessage } from '../../library/workspace-folder/local-workspace-error-message'
import { useLocalWorkspaceFolder } from '../../library/workspace-folder/workspace-folder-context'

/** What an account has in the cloud comes into the workspace folder, and until there is one, the library looks as if it had nothing. */
export function FolderInvitation() {
  const { t } = useI18n()
  const { state, busy, chooseFolder } = useLocalWorkspaceFolder()
  if (state?.status !== 'not_configured') return null
  const choose = () =>
    void chooseFolder().catch((error) =>
      appToast.errorFrom(error, localWorkspaceErrorMessage(error, t, 'projects.workspaceFolder.selectFailed')),
    )
  return (
    <section
      aria-label={t('projects.workspaceFolder.chooseLocalFolder')}
      className="home-notice flex items-center justify-between gap-4 rounded-lg bg-card2 p-4"
    >
      <p>{t('projects.workspaceFolder.neededForAccount')}</p>
      <Button loading={busy} iconLeft={<Folder />} onClick={choose}>
        {t('projects.workspaceFolder.chooseLocalFolder')}
      </Button>
    </section>
  )
}
