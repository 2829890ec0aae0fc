import type { McpConnection } from '#bridge/assistant-connections'
import { Button } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { CardHeading, SettingsCard } from '../settings-card'
import { type ConnectionActions, useTimeText } from './use-connection-actions'

export function ConnectionList({ connections, revoke }: { connections: McpConnection[]; revoke: ConnectionActions['revoke'] }) {
  const { t } = useI18n()
  const timeText = useTimeText()
  if (connections.length === 0) {
    return (
      <SettingsCard className="border-dashed bg-transparent">
        <CardHeading title={t('settings.assistants.emptyTitle')} description={t('settings.assistants.noConnections')} />
      </SettingsCard>
    )
  }
  const describe = ({ kind, lastSeenAt, guideVersion: version, expiresAt }: McpConnection) => [
    lastSeenAt ? timeText('settings.assistants.lastSeen', lastSeenAt) : t('settings.assistants.authorizedOnly'),
    version ? interpolateMessage(t('settings.assistants.guideRead'), { version }) : t('settings.assistants.guideNotRead'),
    ...(kind === 'direct' && expiresAt ? [timeText('settings.assistants.accessExpires', expiresAt)] : []),
  ]
  return (
    <ul aria-label={t('settings.assistants.connections')} className="divide-y divide-border rounded-xl border border-border bg-card">
      {connections.map((connection) => {
        const { clientId, clientName, kind, lastSeenAt } = connection
        return (
          <li key={clientId} className="flex items-center gap-4 px-5 py-3">
            <div className="min-w-0 flex-1">
              <p className="truncate font-medium">
                {kind === 'direct' && !lastSeenAt ? t('settings.assistants.directConnection') : clientName}
              </p>
              <p className="text-xs text-fg-muted">{describe(connection).join(' · ')}</p>
            </div>
            {kind === 'legacy' ? (
              <span className="text-xs text-fg-muted">{t('settings.assistants.legacy')}</span>
            ) : (
              <Button variant="secondary" size="sm" disabled={revoke.isPending} onClick={() => revoke.mutate(clientId)}>
                {t('settings.assistants.revoke')}
              </Button>
            )}
          </li>
        )
      })}
    </ul>
  )
}
