import { useQuery } from '@tanstack/react-query'
import { ChevronDown, ChevronUp, Copy } from 'lucide-react'
import { useId, useState } from 'react'
import type { AssistantConnectionsOverview } from '#bridge/assistant-connections'
import type { TovanApi } from '#bridge/contract'
import { Button, Skeleton } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { Notice } from '../feedback-line'
import { CardHeading, SettingsCard } from '../settings-card'
import { ActionFeedback } from './action-feedback'
import { AdvancedConnection } from './advanced-connection'
import { ConnectionList } from './connection-list'
import { ReadFailure } from './read-failure'
import { RemoteAssistantPanel } from './remote-assistant-panel'
import { assistantConnectionsQueryKey, type ConnectionActions, useConnectionActions } from './use-connection-actions'

const STEPS = ['copy', 'share', 'approve'] as const

/** How outside agents get at the studio's tools, and which of them may. */
export function AssistantConnectionPanel() {
  const { t } = useI18n()
  return window.tovan ? <Connections bridge={window.tovan} /> : <p className="text-fg-muted">{t('settings.mcp.unavailable')}</p>
}

function Connections({ bridge }: { bridge: TovanApi }) {
  const { t } = useI18n()
  const actions = useConnectionActions(bridge)
  const [advanced, setAdvanced] = useState(false)
  const advancedId = useId()
  const {
    data: overview,
    isError,
    refetch,
  } = useQuery({
    queryKey: assistantConnectionsQueryKey,
    queryFn: () => bridge.settings.getAssistantConnections(),
    refetchInterval: 3000,
    retry: 1,
  })
  if (!overview) {
    if (isError) return <ReadFailure text={t('common.errors.requestFailed')} onRetry={() => void refetch()} />
    return (
      <div className="grid gap-4">
        <Skeleton className="h-64" />
        <Skeleton className="h-24" />
      </div>
    )
  }
  return (
    <div className="grid gap-4">
      <RemoteAssistantPanel settings={bridge.settings} />
      <ConnectCard overview={overview} actions={actions} />
      <header className="mt-2 flex flex-wrap items-center justify-between gap-2">
        <h2 className="text-lg font-semibold">
          {t('settings.assistants.connections')} <span className="font-normal text-fg-muted">{overview.connections.length}</span>
        </h2>
        <Button
          variant="ghost"
          iconRight={advanced ? <ChevronUp /> : <ChevronDown />}
          aria-expanded={advanced}
          aria-controls={advancedId}
          onClick={() => setAdvanced(!advanced)}
        >
          {t(advanced ? 'settings.mcp.hideAdvanced' : 'settings.assistants.manual')}
        </Button>
      </header>
      <ActionFeedback actions={actions} at="list" />
      <ConnectionList connections={overview.connections} revoke={actions.revoke} />
      <div id={advancedId}>{advanced && <AdvancedConnection settings={bridge.settings} overview={overview} actions={actions} />}</div>
    </div>
  )
}

function ConnectCard({
  overview: { serverStatus, guideVersion, url },
  actions,
}: {
  overview: AssistantConnectionsOverview
  actions: ConnectionActions
}) {
  const { t } = useI18n()
  const isRunning = serverStatus === 'running'
  return (
    <SettingsCard>
      <p className="-mb-3 text-xs font-medium text-fg-brand">{t('settings.assistants.setupLabel')}</p>
      <CardHeading title={t('settings.assistants.connectTitle')} description={t('settings.assistants.description')} />
      <div className="grid justify-items-start gap-2">
        <Button
          size="lg"
          iconLeft={<Copy />}
          loading={actions.copyConnection.isPending}
          disabled={!isRunning || !guideVersion}
          onClick={() => actions.copyConnection.mutate()}
        >
          {t('settings.assistants.copyConnection')}
        </Button>
        <ActionFeedback actions={actions} at="connect" />
        <p className="text-xs text-fg-muted">{t('settings.assistants.webNotice')}</p>
      </div>
      <ol className="grid gap-3 md:grid-cols-3">
        {STEPS.map((step, index) => (
          <li key={step} className="grid content-start gap-1 rounded-lg bg-card2 p-3">
            <span className="font-mono text-xs text-fg-muted">0{index + 1}</span>
            <h4 className="font-medium">{t(`settings.assistants.steps.${step}.title`)}</h4>
            <p className="text-xs text-fg-secondary">{t(`settings.assistants.steps.${step}.description`)}</p>
          </li>
        ))}
      </ol>
      <div className="grid gap-1">
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <span className="text-fg-secondary">{t('settings.mcp.url')}</span>
          <code className="font-mono text-xs wrap-anywhere select-text">{url}</code>
          <Button variant="secondary" size="sm" disabled={!isRunning} onClick={() => actions.copy(url, 'address')}>
            {t('settings.mcp.copyUrl')}
          </Button>
          <ActionFeedback actions={actions} at="address" />
        </div>
        <p className="text-xs text-fg-muted">{t('settings.assistants.connectionHint')}</p>
      </div>
      {!isRunning && <Notice>{t(`settings.assistants.server.${serverStatus}`)}</Notice>}
      {!guideVersion && <Notice>{t('settings.assistants.guideUnavailable')}</Notice>}
    </SettingsCard>
  )
}
