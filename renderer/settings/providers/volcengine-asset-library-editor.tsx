import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { type FormEvent, useState } from 'react'
import type { ProviderSource } from '#schema/generation/provider-settings'
import { Badge, Button, Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { byokQueryKey } from '../../generation-controls'
import { type Feedback, FeedbackLine, Notice } from '../feedback-line'
import { CardHeading } from '../settings-card'
import { ClearAction } from './clear-action'
import { describeProviderFailure } from './provider-failures'
import { SecretField } from './secret-field'

const TEXTS = 'settings.providers.volcengineLibrary'
const SECRET_FIELDS = ['accessKeyId', 'secretAccessKey', 'sessionToken'] as const

/** Under "byok", so that it is read again when the Ark key is saved or cleared: the library's credentials go with that key. */
const queryKey = [...byokQueryKey, 'volcengine-library']

/** The project name follows the saved one until it is typed. */
const emptyForm: Record<(typeof SECRET_FIELDS)[number], string> & { projectName?: string } = {
  accessKeyId: '',
  secretAccessKey: '',
  sessionToken: '',
}

interface Props {
  arkConfigured: boolean
  arkConfigurationSource: ProviderSource['kind'] | undefined
}

export function VolcengineAssetLibraryEditor({ arkConfigured, arkConfigurationSource }: Props) {
  const { t } = useI18n()
  const cache = useQueryClient()
  const bridge = window.tovan?.volcengineAssets
  const library = useQuery({ queryKey, queryFn: () => bridge!.getLibrary(), enabled: bridge !== undefined })
  const [opened, setOpened] = useState(false)
  const [form, setForm] = useState(emptyForm)
  const [incomplete, setIncomplete] = useState(false)
  const { configured = false, accessStatus = 'untested' } = library.data ?? {}
  const projectName = form.projectName ?? library.data?.projectName ?? ''
  const canConfigure = arkConfigured && arkConfigurationSource !== 'env' && library.data !== undefined

  const operation = useMutation({
    gcTime: 0,
    async mutationFn(name: 'save' | 'test' | 'clear') {
      setIncomplete(false)
      if (name === 'test') await bridge!.testLibrary()
      if (name === 'clear') await bridge!.clearLibrary()
      if (name === 'save') {
        await bridge!.configureLibrary({ ...form, sessionToken: form.sessionToken || undefined, projectName: projectName || undefined })
        setForm(emptyForm)
        setOpened(false)
      }
      await cache.invalidateQueries({ queryKey })
    },
  })
  const running = operation.isPending ? operation.variables : undefined

  function save(event: FormEvent) {
    event.preventDefault()
    if (form.accessKeyId.trim() && form.secretAccessKey.trim()) operation.mutate('save')
    else setIncomplete(true)
  }

  function feedback(): Feedback | undefined {
    const failure = operation.error ?? library.error
    if (running) return undefined
    if (incomplete) return { failed: true, text: t(`${TEXTS}.credentialsRequired`) }
    if (failure) return describeProviderFailure(failure, t)
    if (operation.variables === 'clear') return { text: t(`${TEXTS}.cleared`) }
    return accessStatus === 'untested'
      ? undefined
      : { failed: accessStatus !== 'available', text: t(`${TEXTS}.testStatus.${accessStatus}`) }
  }
  const outcome = feedback()

  return (
    <section aria-label={t(`${TEXTS}.title`)} className="grid gap-4 border-t border-border pt-5">
      <CardHeading
        title={t(`${TEXTS}.title`)}
        description={t(`${TEXTS}.description`)}
        badge={<Badge tone={configured ? 'brand' : 'neutral'}>{t(configured ? `${TEXTS}.configured` : `${TEXTS}.optional`)}</Badge>}
      />
      {library.data?.hasUploadService === false && <Notice>{t(`${TEXTS}.uploadServiceMissing`)}</Notice>}
      {!arkConfigured && <p className="text-xs text-fg-muted">{t(`${TEXTS}.configureArkFirst`)}</p>}
      {arkConfigured && arkConfigurationSource === 'env' && <p className="text-xs text-fg-muted">{t(`${TEXTS}.environmentArkHint`)}</p>}
      {opened && canConfigure ? (
        <form className="grid gap-4 sm:grid-cols-2" onSubmit={save}>
          <p className="text-xs text-fg-muted sm:col-span-2">{t(`${TEXTS}.securityHint`)}</p>
          {SECRET_FIELDS.map((field) => (
            <SecretField
              key={field}
              label={t(`${TEXTS}.fields.${field}`)}
              autoFocus={field === 'accessKeyId'}
              value={form[field]}
              onChange={(value) => setForm({ ...form, [field]: value })}
            />
          ))}
          <Field label={t(`${TEXTS}.fields.projectName`)}>
            <Input value={projectName} spellCheck={false} onChange={({ target }) => setForm({ ...form, projectName: target.value })} />
          </Field>
          <div className="flex gap-2 sm:col-span-2">
            <Button type="submit" variant="secondary" loading={running === 'save'}>
              {t(`${TEXTS}.actions.save`)}
            </Button>
            <Button type="button" variant="ghost" onClick={() => setOpened(false)}>
              {t('common.actions.cancel')}
            </Button>
          </div>
        </form>
      ) : (
        <div className="flex flex-wrap gap-2">
          <Button variant="secondary" disabled={!canConfigure || running !== undefined} onClick={() => setOpened(true)}>
            {t(configured ? `${TEXTS}.actions.update` : `${TEXTS}.actions.configure`)}
          </Button>
          {configured && (
            <>
              <Button
                variant="outline"
                loading={running === 'test'}
                disabled={running !== undefined}
                onClick={() => operation.mutate('test')}
              >
                {t(`${TEXTS}.actions.test`)}
              </Button>
              <ClearAction
                label={t(`${TEXTS}.actions.clear`)}
                title={t(`${TEXTS}.clearTitle`)}
                description={t(`${TEXTS}.clearDescription`)}
                loading={running === 'clear'}
                disabled={running !== undefined}
                onClear={() => operation.mutate('clear')}
              />
            </>
          )}
        </div>
      )}
      {outcome && <FeedbackLine {...outcome} />}
    </section>
  )
}
