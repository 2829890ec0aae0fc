import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { AssistantConnectionsOverview, AssistantHost } from '#bridge/assistant-connections'
import type { TovanApi } from '#bridge/contract'
import { Button, Skeleton } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { SelectField } from '../select-field'
import { CardHeading, SettingsCard } from '../settings-card'
import { ActionFeedback } from './action-feedback'
import { assistantDocs } from './assistant-docs'
import { ReadFailure } from './read-failure'
import { type ConnectionActions, useTimeText } from './use-connection-actions'

interface AdvancedProps {
  overview: AssistantConnectionsOverview
  actions: ConnectionActions
}

export function AdvancedConnection({ settings, overview, actions }: AdvancedProps & Pick<TovanApi, 'settings'>) {
  const { t } = useI18n()
  return (
    <div className="grid gap-4">
      <QuickInstall overview={overview} actions={actions} />
      <ManualConnection settings={settings} actions={actions} />
      <div className="grid gap-1 text-xs text-fg-muted">
        <p>{t(overview.persistentAuthorization ? 'settings.assistants.persistent' : 'settings.assistants.sessionOnly')}</p>
        <p>{t('settings.assistants.byok')}</p>
      </div>
    </div>
  )
}

function QuickInstall({ overview, actions }: AdvancedProps) {
  const { install, openDocs } = actions
  const { t } = useI18n()
  const timeText = useTimeText()
  const [chosen, setChosen] = useState<AssistantHost>()
  const available = overview.installations.filter((installation) => installation.available)
  const selected = available.find(({ host }) => host === chosen) ?? available[0]
  if (!selected) return null
  const { host, installedAt, digest, endpoint, version = '' } = selected
  const whenInstalled = digest === overview.guideDigest && endpoint === overview.url ? 'reinstall' : 'update'
  const docs = assistantDocs[host]
  return (
    <SettingsCard>
      <CardHeading title={t('settings.assistants.quickInstall')} description={t('settings.assistants.quickInstallDescription')} />
      <div className="flex flex-wrap items-end gap-2">
        <SelectField
          label={t('settings.assistants.hostLabel')}
          className="w-56"
          value={host}
          options={available.map(({ host: value }) => ({ value, label: t(`settings.assistants.host.${value}`) }))}
          disabled={install.isPending}
          onChange={setChosen}
        />
        <Button
          variant="secondary"
          loading={install.isPending}
          disabled={overview.serverStatus !== 'running' || !overview.guideVersion}
          onClick={() => install.mutate(host)}
        >
          {t(`settings.assistants.${installedAt ? whenInstalled : 'connect'}`)}
        </Button>
        {docs && (
          <Button variant="ghost" onClick={() => openDocs(docs)}>
            {t('settings.assistants.installHelp')}
          </Button>
        )}
      </div>
      <ActionFeedback actions={actions} at="install" />
      {installedAt !== undefined && (
        <p className="text-xs text-fg-muted">{timeText('settings.assistants.lastInstalled', installedAt, { version })}</p>
      )}
    </SettingsCard>
  )
}

function ManualConnection({ settings, actions }: Pick<TovanApi, 'settings'> & Pick<AdvancedProps, 'actions'>) {
  const { t } = useI18n()
  // The answer holds the static token, which is never drawn and is dropped when the block closes.
  const { data: info, isError, refetch } = useQuery({ queryKey: ['settings', 'mcp-manual'], queryFn: () => settings.getMcp(), gcTime: 0 })
  return (
    <SettingsCard>
      <p className="text-fg-secondary">{t('settings.assistants.manualDescription')}</p>
      {!info &&
        (isError ? <ReadFailure text={t('common.errors.requestFailed')} onRetry={() => void refetch()} /> : <Skeleton className="h-20" />)}
      {info && (
        <>
          <div className="flex flex-wrap items-center gap-2">
            <code className="mr-1 font-mono text-xs wrap-anywhere select-text">{info.url}</code>
            <Button variant="secondary" size="sm" onClick={() => actions.copy(info.url, 'manual')}>
              {t('settings.mcp.copyUrl')}
            </Button>
            <Button variant="secondary" size="sm" onClick={() => actions.copy(info.authorizationHeader, 'manual')}>
              {t('settings.assistants.copyLegacy')}
            </Button>
          </div>
          <ActionFeedback actions={actions} at="manual" />
          <div className="grid gap-1 text-xs text-fg-muted">
            <p>{t('settings.assistants.legacyNotice')}</p>
            <code className="font-mono wrap-anywhere select-text">{info.tokenSourceName}</code>
          </div>
        </>
      )}
    </SettingsCard>
  )
}
