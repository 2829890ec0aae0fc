/*
 * Lists what is known about the program and its backup, opens the backup folder and offers the
 * steps that need a confirmation. Facts and offers come from the one state object, so a new answer
 * from the main process changes both. Each press ends in runAction; the folder opens at once,
 * while restoring and switching to development data first pass through the dialog of
 * ConfirmedAction.
 */
import type { ReactNode } from 'react'
import type { DatabaseRecoveryState } from '#bridge/database-recovery'
import { Button } from '../../foundation/controls'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from '../../foundation/overlays'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { formatBackupSize, formatBackupTime } from './format-backup'
import type { RecoveryAction } from './use-database-recovery'

interface RecoveryDetailsProps {
  state: DatabaseRecoveryState
  busy: boolean
  /**
   * Null while no action of this page is under way. The restore button also shows progress when
   * the status is 'restoring', because the main process may be at it without a press here.
   */
  running: RecoveryAction | null
  runAction: (action: RecoveryAction) => Promise<void>
}

export function RecoveryDetails({ state, busy, running, runAction }: RecoveryDetailsProps) {
  const { t, locale } = useI18n()
  const { backup } = state
  // Pairs of the last part of a text key and its value. The names stay literal through `as const`,
  // so a key such as databaseRecovery.backup.size can be built from them. A pair whose value is
  // null or undefined gets no row: without a backup, the four about it drop out.
  const facts = [
    ['currentAppVersion', state.currentAppVersion],
    ['currentTargetSchema', state.currentTargetMigrationVersion],
    ['createdAt', backup && formatBackupTime(backup.createdAt, locale)],
    ['backupSourceVersion', backup?.migrationAppVersion],
    ['backupTargetSchema', backup?.targetMigrationVersion],
    ['size', backup && formatBackupSize(backup.sizeBytes)],
    ['errorCode', state.errorCode],
  ] as const
  // For a lost library the screen itself offers it.
  const offersRestore = !state.isLost && state.canRestore && backup
  // Facts and folder button stay in every state. The block below them goes once the backup is
  // restored, or when neither of its two offers holds, so that its description never stands there
  // alone.
  return (
    <div className="grid gap-4 border-t border-border pt-4">
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-6 gap-y-1.5 text-xs select-text">
        {facts.map(
          ([name, value]) =>
            value && (
              <div key={name} className="col-span-2 grid grid-cols-subgrid">
                <dt className="text-fg-muted">{t(`databaseRecovery.backup.${name}`)}</dt>
                <dd className="break-all tabular-nums">{value}</dd>
              </div>
            ),
        )}
      </dl>
      <Button variant="secondary" className="justify-self-start" disabled={busy} onClick={() => void runAction('folder')}>
        {t('databaseRecovery.actions.openFolder')}
      </Button>
      {state.status !== 'restored' && (offersRestore || state.canUseIsolatedDevelopmentData) && (
        <div className="grid justify-items-start gap-2">
          <p className="text-xs text-fg-muted">{t('databaseRecovery.advancedDescription')}</p>
          {state.canUseIsolatedDevelopmentData && (
            <ConfirmedAction
              label={t('databaseRecovery.actions.useIsolatedDevelopmentData')}
              loading={running === 'development'}
              disabled={busy}
              title={t('databaseRecovery.developmentConfirm.title')}
              description={t('databaseRecovery.developmentConfirm.description')}
              cancel={t('databaseRecovery.developmentConfirm.cancel')}
              confirm={t('databaseRecovery.developmentConfirm.restart')}
              onConfirm={() => void runAction('development')}
            />
          )}
          {offersRestore && (
            <ConfirmedAction
              label={t('databaseRecovery.actions.restore')}
              loading={running === 'restore' || state.status === 'restoring'}
              disabled={busy}
              title={t('databaseRecovery.confirm.title')}
              description={interpolateMessage(t('databaseRecovery.confirm.description'), { version: backup.migrationAppVersion })}
              cancel={t('databaseRecovery.confirm.cancel')}
              confirm={t('databaseRecovery.confirm.restore')}
              onConfirm={() => void runAction('restore')}
            />
          )}
        </div>
      )}
    </div>
  )
}

interface ConfirmedActionProps {
  label: string
  loading: boolean
  /**
   * Holds for the button that opens the dialog and for the one that confirms. A dialog that was
   * already open when another action began therefore can't start a second one.
   */
  disabled: boolean
  title: string
  description: ReactNode
  cancel: string
  confirm: string
  /**
   * Runs on confirming only; cancelling calls nothing.
   */
  onConfirm: () => void
}

/**
 * Knows nothing of the action: texts and callback come from the caller, so one component serves
 * both. The dialog gets no open state from here, and the button inside the trigger is what opens
 * it.
 */
function ConfirmedAction({ label, loading, disabled, title, description, cancel, confirm, onConfirm }: ConfirmedActionProps) {
  return (
    <AlertDialog>
      <AlertDialogTrigger asChild>
        <Button variant="secondary" loading={loading} disabled={disabled}>
          {label}
        </Button>
      </AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          <AlertDialogDescription>{description}</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{cancel}</AlertDialogCancel>
          <AlertDialogAction disabled={disabled} onClick={onConfirm}>
            {confirm}
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
