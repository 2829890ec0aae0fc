/*
 * Offers up to two ways on after a library is lost: restoring the backup, if the state allows it
 * and has one, and starting a new library, which is there in every case. Both buttons only hand
 * the name of their action to runAction; the caller sends the request and keeps the state.
 */
import type { DatabaseRecoveryState } from '#bridge/database-recovery'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { formatBackupTime } from './format-backup'
import type { RecoveryAction } from './use-database-recovery'

interface LostLibraryOptionsProps {
  state: DatabaseRecoveryState
  /**
   * Disables both buttons, whereas running picks the one that shows progress.
   */
  busy: boolean
  running: RecoveryAction | null
  runAction: (action: RecoveryAction) => Promise<void>
}

/** The ways back to the user's work. Neither removes anything, so neither asks first. */
export function LostLibraryOptions({ state, busy, running, runAction }: LostLibraryOptionsProps) {
  const { t, locale } = useI18n()
  const { backup, workspaceFolder } = state
  // Needs the backup itself besides the permission, as its date is shown below. If it holds, the
  // button for a new library becomes secondary, so that restoring stands out.
  const offersRestore = state.canRestore && backup
  return (
    <div className="grid gap-4">
      {offersRestore && (
        <div className="grid justify-items-start gap-2">
          <p className="text-fg-secondary">
            {interpolateMessage(t('databaseRecovery.lost.backup'), { date: formatBackupTime(backup.createdAt, locale) })}
          </p>
          <Button loading={running === 'restore' || state.status === 'restoring'} disabled={busy} onClick={() => void runAction('restore')}>
            {t('databaseRecovery.actions.restore')}
          </Button>
        </div>
      )}
      <div className="grid justify-items-start gap-2">
        <p className="text-fg-secondary [overflow-wrap:anywhere]">
          {workspaceFolder
            ? interpolateMessage(t('databaseRecovery.lost.folder'), { folder: workspaceFolder })
            : t('databaseRecovery.lost.unknownFolder')}
        </p>
        <Button
          variant={offersRestore ? 'secondary' : undefined}
          loading={running === 'newLibrary'}
          disabled={busy}
          onClick={() => void runAction('newLibrary')}
        >
          {t('databaseRecovery.actions.newLibrary')}
        </Button>
      </div>
    </div>
  )
}
