/*
 * Shows the local workspace folder with its path, scan status and counts, and offers to open,
 * change, rescan or copy it. Folder state comes from a shared context, which also supplies
 * choosing and rescanning; revealing the folder and copying its path are handled here. Failures of
 * an action appear as toasts, while a lasting error, an unavailable folder or a conflict is read
 * from the state and stays in the card.
 */
import { useMutation } from '@tanstack/react-query'
import { ArchiveRestore, Copy, FolderCog, FolderOpen, RefreshCw } from 'lucide-react'
import type { LocalWorkspaceState } from '#bridge/local-store/workspace-folder'
import { Button } from '../foundation/controls'
import { localizeUserError, readTechnicalErrorMessage } from '../foundation/errors'
import { useI18n } from '../foundation/texts/i18n'
import { interpolateMessage } from '../foundation/texts/interpolate-message'
import { toIntlLocale } from '../foundation/texts/locale'
import type { MessageKey } from '../foundation/texts/messages'
import { appToast } from '../foundation/toasts'
import { localStore } from '../library/local-store'
import { revealLocalFile } from '../library/reveal-local-file'
import { localWorkspaceErrorMessage } from '../library/workspace-folder/local-workspace-error-message'
import { showWorkspaceBackups } from '../library/workspace-folder/show-workspace-backups'
import { useLocalWorkspaceFolder } from '../library/workspace-folder/workspace-folder-context'
import { FeedbackLine, Notice } from './feedback-line'
import { CardHeading, SettingsCard } from './settings-card'

/**
 * Typed as a full record over the status union, so adding a status without a text fails to
 * compile.
 */
const STATUS_KEYS: Record<LocalWorkspaceState['status'], MessageKey> = {
  not_configured: 'projects.workspaceFolder.notConfigured',
  scanning: 'projects.workspaceFolder.scanning',
  ready: 'projects.workspaceFolder.ready',
  conflict: 'projects.workspaceFolder.conflictTitle',
  unavailable: 'projects.workspaceFolder.unavailable',
  error: 'projects.workspaceFolder.syncFailed',
}

export function LocalWorkspaceFolderControl() {
  const { t } = useI18n()
  const { state, busy, chooseFolder, rescanFolder } = useLocalWorkspaceFolder()
  // Without a state the card reads as not configured, with no path and no message, so the markup
  // needs no separate loading branch.
  const { rootPath = null, status = 'not_configured', message = null } = state ?? {}
  // There is no state before the first answer, and never in a plain browser.
  const pending = busy || !state || status === 'scanning'
  // Takes the fallback text first and returns the rejection handler, which lets choosing and
  // rescanning share it while each names its own failure.
  const tellFailure = (key: MessageKey) => (error: unknown) => appToast.errorFrom(error, localWorkspaceErrorMessage(error, t, key))

  // A mutation is used for its pending flag, which drives the button's loading look.
  const opening = useMutation({
    mutationFn: () => revealLocalFile({ kind: 'root' }),
    onError(error) {
      // Compared with the whole message, not a prefix, so any change to that wording at its source
      // would send this case to the general reveal failure.
      const isUnset = readTechnicalErrorMessage(error) === 'Workspace folder is not configured.'
      appToast.errorFrom(
        error,
        isUnset ? t('projects.workspaceFolder.notConfigured') : localizeUserError(error, t, 'localFiles.revealFailed'),
      )
    },
  })
  // The answer is falsy when no folder was chosen, and then no toast appears. The result is
  // handled in both directions, so the click handler can drop the promise.
  const choose = () =>
    chooseFolder().then(
      (chosen) => chosen && appToast.success(t('projects.workspaceFolder.selected')),
      tellFailure('projects.workspaceFolder.selectFailed'),
    )
  const copyPath = () =>
    navigator.clipboard.writeText(rootPath ?? '').then(
      () => appToast.success(t('settings.workspace.pathCopied')),
      () => appToast.error(t('settings.workspace.copyFailed')),
    )

  // The buttons are held back to different degrees. Rescanning is blocked while pending and during
  // a conflict, whereas choosing another folder is blocked only while pending and so remains a way
  // out of a conflict. Opening needs a path and no running folder action, so it still works while
  // the status is scanning. Copying the path and showing backups need only the path.
  return (
    <SettingsCard>
      <div className="flex items-start justify-between gap-4">
        <div className="grid min-w-0 gap-1">
          <CardHeading title={t('settings.workspace.path')} />
          <p className={rootPath ? 'font-mono wrap-anywhere select-text' : 'text-fg-secondary'}>
            {rootPath ?? t('projects.workspaceFolder.notConfigured')}
          </p>
        </div>
        {rootPath && (
          <Button
            size="lg"
            iconLeft={<RefreshCw />}
            disabled={pending || status === 'conflict'}
            onClick={() => void rescanFolder().catch(tellFailure('projects.workspaceFolder.scanFailed'))}
          >
            {t('projects.workspaceFolder.rescan')}
          </Button>
        )}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button
          variant="secondary"
          iconLeft={<FolderOpen />}
          loading={opening.isPending}
          disabled={!rootPath || busy}
          onClick={() => opening.mutate()}
        >
          {t('settings.workspace.openFolder')}
        </Button>
        <Button variant={rootPath ? 'secondary' : 'default'} iconLeft={<FolderCog />} disabled={pending} onClick={() => void choose()}>
          {t(rootPath ? 'projects.workspaceFolder.change' : 'projects.workspaceFolder.choose')}
        </Button>
        <Button variant="secondary" iconLeft={<Copy />} disabled={!rootPath} onClick={() => void copyPath()}>
          {t('settings.workspace.copyPath')}
        </Button>
        <Button variant="secondary" iconLeft={<ArchiveRestore />} disabled={!rootPath} onClick={() => void showWorkspaceBackups(t)}>
          {t('projects.workspaceUpgrade.showBackups')}
        </Button>
      </div>
      <dl className="grid grid-cols-[max-content_1fr] gap-x-8 gap-y-2 border-t border-border pt-4 [&>dt]:text-fg-secondary">
        <dt>{t('settings.workspace.status')}</dt>
        <dd aria-live="polite">{t(STATUS_KEYS[status])}</dd>
        {state?.rootPath && <ScanTerms {...state} />}
      </dl>
      {status === 'conflict' && <Notice>{t('settings.workspace.conflictHelp')}</Notice>}
      {(status === 'error' || status === 'unavailable') && message && (
        <FeedbackLine
          failed
          text={localWorkspaceErrorMessage(
            message,
            t,
            status === 'unavailable' ? 'projects.workspaceFolder.errors.unavailable' : 'projects.workspaceFolder.scanFailed',
          )}
        />
      )}
      {!localStore() && <Notice>{t('settings.workspace.desktopOnly')}</Notice>}
    </SettingsCard>
  )
}

/**
 * Rendered only once the state has a root path. It returns a fragment because its terms must sit
 * directly inside the parent's definition list to fall into the two-column grid.
 */
function ScanTerms({ lastScanAt, projectCount, worldCount }: LocalWorkspaceState) {
  const { t, locale } = useI18n()
  // A missing or unreadable scan time becomes NaN and is shown as never scanned. The check must
  // come before formatting, because Intl throws a RangeError for an invalid time. The counts are
  // left out until a scan time exists, so zeros are not mistaken for the result of a scan.
  const time = Date.parse(lastScanAt ?? '')
  const format = new Intl.DateTimeFormat(toIntlLocale(locale), { dateStyle: 'medium', timeStyle: 'short' })
  return (
    <>
      <dt>{t('settings.workspace.lastScan')}</dt>
      <dd>{Number.isNaN(time) ? t('settings.workspace.neverScanned') : format.format(time)}</dd>
      {lastScanAt && (
        <>
          <dt>{t('settings.workspace.contents')}</dt>
          <dd>{interpolateMessage(t('settings.workspace.counts'), { projects: projectCount, worlds: worldCount })}</dd>
        </>
      )}
    </>
  )
}
