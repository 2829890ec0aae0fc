import type { DesktopUpdateState, UpdateCode } from '#bridge/updates'
import { clamp } from '#schema/record-reading'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import type { MessageKey } from '../../foundation/texts/messages'
import { CardHeading } from '../settings-card'
import { useDesktopUpdate } from './desktop-update-provider'
import { isReadyToInstall } from './desktop-update-session'

/** After these the user may still get the downloaded installer to run. */
const MANUAL_INSTALL_CODES: readonly (UpdateCode | null | undefined)[] = [
  'UPDATE_INSTALL_PERMISSION_DENIED',
  'UPDATE_SILENT_INSTALL_FAILED',
  'UPDATE_INVALID_INSTALL_LOCATION',
  'UPDATE_UNKNOWN',
]

type State = DesktopUpdateState | null

const isInstalling = (state: State) => state?.status === 'preparing-install' || state?.status === 'install-pending-verification'
const isAvailable = (state: State) => Boolean(state?.availableVersion && state.availableVersion !== state.currentVersion)

/** Where the update stands, with the one action that fits. The settings and the rail both show it. */
export function DesktopUpdateDetails() {
  const { t } = useI18n()
  const update = useDesktopUpdate()
  const { state, actionError, busy } = update
  const [ready, installing, available] = [isReadyToInstall(state), isInstalling(state), isAvailable(state)]
  const action = !state?.installationSupported ? 'check' : ready || installing ? 'install' : available ? 'download' : 'check'
  const current = state?.currentVersion ?? '—'
  const values = {
    current,
    version: state?.availableVersion ?? current,
    percent: Math.round(clamp(state?.progressPercent ?? 0, 0, 100)),
    count: state?.blockedGenerationTaskCount ?? 0,
  }
  const text = (key: MessageKey) => interpolateMessage(t(key), values)
  return (
    <div className="grid gap-1">
      <CardHeading title={t(ready ? 'desktopUpdate.dialog.readyTitle' : 'settings.generation.clientUpdate')} />
      {available && <p className="tabular-nums">{text('desktopUpdate.notice.version')}</p>}
      <p role={actionError || state?.errorCode ? 'status' : undefined} className="text-fg-secondary">
        {text(actionError ?? descriptionKey(state))}
      </p>
      {available && !ready && !installing && <p className="text-xs text-fg-muted">{t('desktopUpdate.notice.backgroundHint')}</p>}
      <div className="mt-3 flex flex-wrap gap-2">
        {state?.status === 'downloading' ? (
          <Button variant="secondary" onClick={() => void update.cancelDownload()}>
            {t('desktopUpdate.actions.cancelDownload')}
          </Button>
        ) : (
          <Button
            variant={action === 'check' ? 'secondary' : 'default'}
            loading={busy || installing || update.checking}
            disabled={state?.status === 'unsupported'}
            onClick={() => void update[action]()}
          >
            {t(actionKey(action, state))}
          </Button>
        )}
        {MANUAL_INSTALL_CODES.includes(state?.errorCode) && (
          <Button variant="secondary" disabled={busy} onClick={() => void update.openInstaller()}>
            {t('desktopUpdate.actions.openInstaller')}
          </Button>
        )}
      </div>
    </div>
  )
}

function descriptionKey(state: State): MessageKey {
  if (state?.status === 'install-blocked') return 'desktopUpdate.dialog.blockedDescription'
  if (state?.errorCode) return `desktopUpdate.errors.${state.errorCode}`
  if (isInstalling(state)) return 'desktopUpdate.notice.installing'
  if (state?.status === 'downloading') return 'desktopUpdate.notice.downloading'
  if (isReadyToInstall(state)) return 'desktopUpdate.dialog.readyDescription'
  if (state?.developmentMode) return 'settings.generation.clientUpdateDevelopmentMode'
  return isAvailable(state) ? 'settings.generation.clientUpdateAvailable' : 'settings.generation.clientUpdateDescription'
}

function actionKey(action: 'check' | 'download' | 'install', state: State): MessageKey {
  if (action === 'install') return 'desktopUpdate.actions.restartInstall'
  if (state?.status === 'error') return 'desktopUpdate.actions.retry'
  return action === 'download' ? 'desktopUpdate.actions.downloadUpdate' : 'settings.generation.checkUpdate'
}
