import { OWN_KEY_PROVIDERS } from '#schema/generation/own-key-providers'
import { Button, Field, Input } from '../../foundation/controls'
import { useI18n } from '../../foundation/texts/i18n'
import { interpolateMessage } from '../../foundation/texts/interpolate-message'
import { ModelSelector } from '../../generation-controls'
import { SelectField } from '../select-field'
import type { ProviderFieldConfig } from './provider-configs'
import type { ProviderEdits, ProviderForm } from './provider-form-values'
import { SecretField } from './secret-field'

export interface ProviderFieldProps {
  form: ProviderForm
  disabled: boolean
  onChange: (change: ProviderEdits) => void
}

const MODEL_DESCRIPTIONS = { textModel: 'script', imageModel: 'image', videoModel: 'video' } as const

export function ProviderFieldControl({ field, form, disabled, onChange }: ProviderFieldProps & { field: ProviderFieldConfig }) {
  const { t } = useI18n()
  const { id } = field
  const { provider, summary } = form
  const label = t(`settings.providers.fields.${id}`)
  const value = form.values[id]
  const change = (text: string) => onChange({ [id]: text })
  const options = field.options?.map((option) => ({
    value: option.value,
    label: option.labelKey ? t(option.labelKey) : (option.label ?? option.value),
  }))

  if (id === 'apiKey') {
    const placeholder = summary?.configured ? t('settings.providers.fields.savedKeyPlaceholder') : undefined
    return <SecretField label={label} value={value} placeholder={placeholder} className="sm:col-span-2" onChange={change} />
  }
  if (id === 'textModel' || id === 'imageModel' || id === 'videoModel') {
    const identity = {
      provider: provider === 'kie' ? 'custom' : provider,
      description: t(`canvas.modelSelector.descriptions.${MODEL_DESCRIPTIONS[id]}`),
    } as const
    return (
      <Field label={label}>
        <ModelSelector
          mode={options && id !== 'textModel' ? 'select' : 'input'}
          density="field"
          variant="default"
          ariaLabel={label}
          value={value}
          options={(options ?? [{ value, label: value }]).map((option) => ({
            ...option,
            ...identity,
            modelId: option.label ?? option.value,
          }))}
          disabled={disabled}
          onValueChange={change}
        />
      </Field>
    )
  }
  if (options) return <SelectField label={label} value={value} options={options} disabled={disabled} onChange={change} />

  const isAddress = id === 'baseUrl'
  const kieHint = isAddress && provider === 'kie' && value === '' && (
    <>
      {interpolateMessage(t('settings.providers.fields.kieAddressHint'), { url: OWN_KEY_PROVIDERS.kie.defaults.baseUrl })}{' '}
      <Button
        type="button"
        variant="none"
        className="cursor-pointer text-fg-brand underline"
        onClick={() => onChange({ mediaProtocol: 'kie' })}
      >
        {t('settings.providers.actions.useKie')}
      </Button>
    </>
  )
  const hint = id === 'contextWindow' ? t('settings.providers.fields.contextWindowHint') : kieHint
  return (
    <Field label={label} hint={hint} className={isAddress ? 'sm:col-span-2' : undefined}>
      <Input
        type={id === 'maxOutputTokens' || id === 'contextWindow' ? 'number' : 'text'}
        autoComplete="off"
        spellCheck={false}
        value={value}
        placeholder={isAddress ? t('settings.providers.fields.baseUrlPlaceholder') : undefined}
        onChange={({ target }) => change(target.value)}
      />
    </Field>
  )
}
