import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { Network } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { ProxySettings, ProxySettingsInput } from '#bridge/proxy-settings'
import { Button, Field, Input } from '../foundation/controls'
import { localizeUserError, readTechnicalErrorMessage } from '../foundation/errors'
import { type Translate, useI18n } from '../foundation/texts/i18n'
import { toIntlLocale } from '../foundation/texts/locale'
import { FeedbackLine } from './feedback-line'
import { SelectField } from './select-field'
import { CardHeading, SettingsCard } from './settings-card'

type ProxyEdits = Partial<Pick<ProxySettings, 'mode' | 'proxyRules' | 'proxyBypassRules'>>

const queryKey = ['network-proxy']
const SAVED_AT = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const

export function ProxySettingsCard() {
  const { t, locale } = useI18n()
  const cache = useQueryClient()
  const bridge = window.tovan?.settings
  const { data: settings, error: loadError } = useQuery({ queryKey, queryFn: () => bridge!.getProxy(), enabled: bridge !== undefined })
  // What is typed lies over the settings in force, so that a late answer takes nothing away.
  const [edits, setEdits] = useState<ProxyEdits>({})
  const { mode = 'system', proxyRules = '', proxyBypassRules = '' } = { ...settings, ...edits }
  const save = useMutation({
    mutationFn: (input: ProxySettingsInput) => bridge!.setProxy(input),
    async onSuccess(saved) {
      await cache.cancelQueries({ queryKey })
      cache.setQueryData(queryKey, saved)
      setEdits({})
    },
  })
  const failure = save.isIdle ? loadError : save.error

  function edit(change: ProxyEdits) {
    setEdits({ ...edits, ...change })
    if (!save.isPending) save.reset()
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    save.mutate(mode === 'system' ? { mode, proxyBypassRules } : { mode, proxyRules, proxyBypassRules })
  }

  const textField = (field: 'proxyRules' | 'proxyBypassRules', name: 'proxyRules' | 'bypassRules') => (
    <Field label={t(`settings.proxy.${name}`)}>
      <Input
        value={{ proxyRules, proxyBypassRules }[field]}
        placeholder={t(`settings.proxy.${name}Placeholder`)}
        spellCheck={false}
        onChange={({ target }) => edit({ [field]: target.value })}
      />
    </Field>
  )
  return (
    <SettingsCard>
      <CardHeading icon={<Network size={16} />} title={t('settings.proxy.title')} description={t('settings.proxy.subtitle')} />
      <form className="grid gap-4" onSubmit={submit}>
        <SelectField
          label={t('settings.proxy.mode')}
          value={mode}
          options={[
            { value: 'system', label: t('settings.proxy.modeSystem') },
            { value: 'fixed_servers', label: t('settings.proxy.modeFixed') },
          ]}
          onChange={(chosen) => edit({ mode: chosen })}
        />
        {mode === 'fixed_servers' && textField('proxyRules', 'proxyRules')}
        {textField('proxyBypassRules', 'bypassRules')}
        <div className="flex items-center gap-4">
          <Button type="submit" loading={save.isPending} disabled={!bridge}>
            {t('settings.proxy.save')}
          </Button>
          <p className="text-xs text-fg-muted">{t('settings.proxy.effect')}</p>
        </div>
      </form>
      {settings && (
        <footer className="flex flex-wrap gap-x-4 text-xs text-fg-muted">
          <p>{formatProxySource(settings, t)}</p>
          {settings.updatedAt && (
            <p>{`${t('projects.byok.updated')}: ${new Date(settings.updatedAt).toLocaleString(toIntlLocale(locale), SAVED_AT)}`}</p>
          )}
        </footer>
      )}
      {!bridge && <FeedbackLine failed text={t('settings.proxy.unavailable')} />}
      {failure && <FeedbackLine failed text={describeFailure(failure, t)} />}
      {save.isSuccess && <FeedbackLine text={t('settings.proxy.saved')} />}
    </SettingsCard>
  )
}

function formatProxySource({ source, sourceName }: ProxySettings, t: Translate): string {
  if (source === 'environment') return [t('settings.proxy.sourceEnvironment'), sourceName].filter(Boolean).join(' · ')
  return t(source === 'manual' ? 'settings.proxy.sourceManual' : 'settings.proxy.sourceSystem')
}

function describeFailure(failure: unknown, t: Translate): string {
  const message = readTechnicalErrorMessage(failure)
  if (message.startsWith('The proxy server needs')) return t('settings.proxy.ruleRefused')
  if (message.startsWith('A proxy login')) return t('settings.proxy.loginRefused')
  return localizeUserError(failure, t, 'common.errors.requestFailed')
}
