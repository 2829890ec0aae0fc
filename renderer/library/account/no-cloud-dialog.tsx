/*
 * Shows a dialog that explains the missing cloud service and offers the user's own keys instead.
 * It opens on the same dialogOpen that asks for a sign-in, so a request to sign in leads here.
 */
import { KeyRound } from 'lucide-react'
import { Button } from '../../foundation/controls'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { useAuth } from './account-context'
import { useCloudConfigured } from './use-cloud-configured'

/** Stands in the place of the sign-in dialog where there is no cloud to sign in to. */
export function NoCloudDialog({ onUseOwnKeys }: { onUseOwnKeys: () => void }) {
  const { t } = useI18n()
  const { dialogOpen, closeDialog } = useAuth()
  // Also null while the answer is unknown, since only a clear false counts. The hooks above have
  // run by then, so their order holds in every render.
  if (useCloudConfigured()) return null
  // Closes first, because the open state lives in useAuth and a click alone doesn't change it.
  function leadToOwnKeys() {
    closeDialog()
    onUseOwnKeys()
  }
  return (
    <Dialog open={dialogOpen} onOpenChange={closeDialog}>
      <DialogContent className="max-w-md" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('auth.noCloud.title')}</DialogTitle>
          <DialogDescription>{t('auth.noCloud.description')}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button variant="secondary" onClick={closeDialog}>
            {t('common.actions.close')}
          </Button>
          <Button iconLeft={<KeyRound />} onClick={leadToOwnKeys}>
            {t('auth.noCloud.useOwnKeys')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
