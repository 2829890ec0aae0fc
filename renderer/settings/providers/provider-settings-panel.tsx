import { Check, Image, ShieldCheck, Type, Video } from 'lucide-react'
import { defaultGenerationMode } from '#schema/generation/generation-mode'
import { BYOK_CAPABILITIES, type ByokCapability, type LocalByokProviderId, ROUTABLE_PROVIDERS } from '#schema/generation/own-key-providers'
import { Badge, Button, classNames, Skeleton } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { useGenerationSettingsQuery } from '../../generation-controls'
import { FeedbackLine } from '../feedback-line'
import { SettingsCard } from '../settings-card'
import { describeProviderFailure } from './provider-failures'
import { ProviderEditor, ProviderMark } from './provider-editor'
import { type ProviderSettings, useProviderSettings } from './use-provider-settings'

const CAPABILITY_ICONS = { text: Type, image: Image, video: Video }

/** Where the user enters keys, and decides who makes texts, images and videos. */
export function ProviderSettingsPanel({ initialCapability = 'text' }: { initialCapability?: ByokCapability }) {
  const { t } = useI18n()
  const settings = useProviderSettings(initialCapability)
  const isCloudDefault = defaultGenerationMode(useGenerationSettingsQuery().data) === 'cloud'
  return (
    <section className="grid gap-4">
      <header className="flex flex-wrap items-center gap-2">
        <h2 className="text-lg font-semibold">{t('settings.providers.title')}</h2>
        <Badge>
          <ShieldCheck size={12} />
          {t('settings.providers.localSecurity')}
        </Badge>
        {isCloudDefault && <p className="w-full text-fg-secondary">{t('settings.providers.cloudIsDefault')}</p>}
      </header>
      <div className="grid grid-cols-3 gap-4">
        {BYOK_CAPABILITIES.map((capability) => (
          <CapabilityButton key={capability} capability={capability} settings={settings} />
        ))}
      </div>
      <div className="grid items-start gap-4 md:grid-cols-3">
        <div role="group" aria-label={t('settings.providers.list')} className="grid gap-1 rounded-xl border border-border bg-card p-2">
          {ROUTABLE_PROVIDERS[settings.form.capability].map((provider) => (
            <ProviderListButton key={provider} provider={provider} settings={settings} />
          ))}
        </div>
        <SettingsCard className="md:col-span-2">
          {!settings.available && <FeedbackLine failed text={t('settings.providers.feedback.unavailable')} />}
          {settings.loadError && <FeedbackLine {...describeProviderFailure(settings.loadError, t)} />}
          {settings.loading ? <Skeleton className="h-72" /> : <ProviderEditor key={settings.editKey} settings={settings} />}
        </SettingsCard>
      </div>
    </section>
  )
}

function CapabilityButton({ capability, settings }: { capability: ByokCapability; settings: ProviderSettings }) {
  const { t } = useI18n()
  const Icon = CAPABILITY_ICONS[capability]
  const active = capability === settings.form.capability
  return (
    <Button
      variant="none"
      aria-pressed={active}
      disabled={settings.running !== undefined}
      className={classNames(
        'flex min-w-0 cursor-pointer items-center justify-start gap-3 rounded-xl border p-3 text-left transition-colors',
        active ? 'border-brand-muted bg-card3' : 'border-border bg-card hover:bg-card2',
      )}
      onClick={() => settings.select(capability)}
    >
      <span
        className={classNames(
          'grid size-9 shrink-0 place-content-center rounded-md bg-fill-secondary',
          active ? 'text-accent' : 'text-fg-secondary',
        )}
      >
        <Icon size={18} />
      </span>
      <span className="grid min-w-0">
        <span className="font-medium">{t(`settings.providers.capabilities.${capability}`)}</span>
        <span className="truncate text-xs text-fg-secondary">{t(`settings.providers.provider.${settings.routing[capability]}.name`)}</span>
      </span>
    </Button>
  )
}

function ProviderListButton({ provider, settings }: { provider: LocalByokProviderId; settings: ProviderSettings }) {
  const { t } = useI18n()
  const selected = provider === settings.form.provider
  const status = settings.statusOf(provider)
  return (
    <Button
      variant="none"
      aria-pressed={selected}
      disabled={settings.running !== undefined}
      className={classNames(
        'flex h-10 min-w-0 cursor-pointer items-center gap-2.5 rounded-md px-3 text-left font-medium transition-colors',
        selected ? 'bg-card4 text-accent' : 'hover:bg-fill-hover',
      )}
      onClick={() => settings.select(settings.form.capability, provider)}
    >
      <ProviderMark provider={provider} />
      <span className="min-w-0 flex-1 truncate">{t(`settings.providers.provider.${provider}.name`)}</span>
      <span role="img" aria-label={t(`settings.providers.status.${status}`)} className="grid size-4 place-content-center text-fg-brand">
        {status === 'active' ? (
          <Check size={16} />
        ) : (
          <span className={classNames('size-2 rounded-full', status === 'configured' ? 'bg-status-online' : 'border border-fg-muted')} />
        )}
      </span>
    </Button>
  )
}
