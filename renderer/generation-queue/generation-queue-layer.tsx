import { useContext, useEffect } from 'react'
import { Confirmation } from '../foundation/overlays/confirmation'
import { useI18n } from '../foundation/texts/i18n'
import { useCloudGenerationAccountQuery, useGenerationSettingsQuery } from '../generation-controls'
import { AuthContext } from '../library/account/account-context'
import { requestCreditRecharge } from '../library/account/credit-recharge-request'
import { useOptionalLocalWorkspaceFolder } from '../library/workspace-folder/workspace-folder-context'
import { takesChanges } from '../library/workspace-folder/workspace-folder-session'
import { useCanvasEditor } from '../workbench/editor/editor-context'
import { followGenerationQueue } from './generation-runner'
import { insufficientCreditsDialogOpen, needsCloudAccount, queueSurroundings } from './queue-state'

export function GenerationQueueLayer() {
  const editor = useCanvasEditor()
  const folder = useOptionalLocalWorkspaceFolder()
  const { data: settings, isLoading } = useGenerationSettingsQuery()
  const { data: cloudAccount } = useCloudGenerationAccountQuery({ enabled: needsCloudAccount.useValue() })
  const account = useContext(AuthContext)?.state
  const accountId = account?.status === 'authenticated' ? account.user.id : undefined
  const canRun = !isLoading && (!folder || takesChanges(folder))

  useEffect(
    () => queueSurroundings.set(editor, { canRun, settings, cloudAccount, accountId }),
    [editor, canRun, settings, cloudAccount, accountId],
  )
  useEffect(() => followGenerationQueue(editor), [editor])
  return <InsufficientCreditsDialog />
}

function InsufficientCreditsDialog() {
  const { t } = useI18n()
  const editor = useCanvasEditor()
  const close = () => insufficientCreditsDialogOpen.set(editor, false)
  return (
    <Confirmation
      open={insufficientCreditsDialogOpen.useValue()}
      title={t('canvas.prompt.errors.insufficientCredits')}
      description={t('canvas.prompt.errors.insufficientCreditsDescription')}
      action={t('account.credits.recharge.goToPayment')}
      variant="default"
      busy={false}
      onClose={close}
      onConfirm={() => {
        close()
        requestCreditRecharge()
      }}
    />
  )
}
